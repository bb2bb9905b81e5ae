#include "blas/drivers.hpp"
#include "blas/exports.hpp"
#include "blas/kernels.hpp"

// For callers who know that their matrices are small, or do their own threading: the kernel itself under an exported name. The
// lengths of the letters are the kernel's too, so they go on as they came.
namespace nuq {
namespace {

constexpr driver::family<nuq_blas_xsgemm, nuq_blas_xdgemm, nuq_blas_xcgemm, nuq_blas_xzgemm> gemm_kernel;
constexpr driver::family<nuq_blas_xcgemm3m, nuq_blas_xzgemm3m> gemm3m_kernel;
constexpr driver::family<nuq_blas_xstrsm, nuq_blas_xdtrsm, nuq_blas_xctrsm, nuq_blas_xztrsm> trsm_kernel;
constexpr driver::family<nuq_blas_nuq_sgemm_jit, nuq_blas_nuq_dgemm_jit, nuq_blas_nuq_cgemm_jit, nuq_blas_nuq_zgemm_jit>
    generated_gemm_kernel;

template <class T>
void gemm_direct(NUQ_ARGS_gemm_and_lengths(T, real_of<T>, index_t)) {
  gemm_kernel(NUQ_PASS_gemm_and_lengths);
}

template <class T>
void gemm3m_direct(NUQ_ARGS_gemm_and_lengths(T, real_of<T>, index_t)) {
  gemm3m_kernel(NUQ_PASS_gemm_and_lengths);
}

template <class T>
void trsm_direct(NUQ_ARGS_trsm_and_lengths(T, real_of<T>, index_t)) {
  trsm_kernel(NUQ_PASS_trsm_and_lengths);
}

// Generated code pays while the operands stay in the first-level cache.
template <class T>
bool suits_generated_code(index_t m, index_t n, index_t k) {
  constexpr index_t most_elements = 32768 / sizeof(T), most_products = 1048576 / sizeof(T);
  // Complex rows and columns have threaded kernels of their own.
  if (is_complex<T> && (m == 1 || n == 1) && (k > 32 || (m == 1 && n > 32))) return false;
  return m * std::max(n, k) <= most_elements && m * n * k <= most_products;
}

template <class T>
void gemm_direct_jit(NUQ_ARGS_gemm_and_lengths(T, real_of<T>, index_t)) {
  if (!suits_generated_code<T>(*m, *n, *k)) return driver::gemm(NUQ_PASS_gemm);
  generated_gemm_kernel(NUQ_PASS_gemm_and_lengths);
}

}  // namespace
}  // namespace nuq

NUQ_EXPORT_SDCZ(void, , gemm_direct, gemm_and_lengths, gemm_direct)
NUQ_EXPORT_CZ(void, , gemm3m_direct, gemm_and_lengths, gemm3m_direct)
NUQ_EXPORT_SDCZ(void, , trsm_direct, trsm_and_lengths, trsm_direct)
NUQ_EXPORT_SDCZ(void, nuq_, gemm_direct_jit, gemm_and_lengths, gemm_direct_jit)
