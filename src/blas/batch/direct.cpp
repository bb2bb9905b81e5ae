#include "blas/drivers.hpp"
#include "blas/exports.hpp"
#include "blas/kernels/stubs.hpp"

// For callers who know that their matrices are small, or do their own threading: the kernel itself under an exported name. The
// lengths of the letters are the kernel's too, so they go on as they came.
namespace nuq {
namespace {

constexpr driver::family<nuq_blas_nuq_sgemm_jit, nuq_blas_nuq_dgemm_jit, nuq_blas_nuq_cgemm_jit, nuq_blas_nuq_zgemm_jit>
    generated_gemm_kernel;

// Generated code pays while the operands stay in the first-level cache.
template <class T>
bool suits_generated_code(index_t m, index_t n, index_t k) {
  constexpr index_t most_elements = 32768 / sizeof(T), most_products = 1048576 / sizeof(T);
  // Complex rows and columns have threaded kernels of their own.
  if (is_complex<T> && (m == 1 || n == 1) && (k > 32 || (m == 1 && n > 32))) return false;
  return m * std::max(n, k) <= most_elements && m * n * k <= most_products;
}

template <class T>
void gemm_direct_jit(const char* transa, const char* transb, const index_t* m, const index_t* n, const index_t* k,
                     const T* alpha, const T* a, const index_t* lda, const T* b, const index_t* ldb, const T* beta, T* c,
                     const index_t* ldc, int transa_length, int transb_length) {
  if (!suits_generated_code<T>(*m, *n, *k)) {
    return driver::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  }
  generated_gemm_kernel(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, transa_length, transb_length);
}

}  // namespace
}  // namespace nuq

NUQ_EXPORT_SDCZ(nuq_, gemm_direct_jit, gemm_direct_jit)

NUQ_EXPORT_AS(nuq_blas_sgemm_direct, nuq_blas_xsgemm)
NUQ_EXPORT_AS(nuq_blas_dgemm_direct, nuq_blas_xdgemm)
NUQ_EXPORT_AS(nuq_blas_cgemm_direct, nuq_blas_xcgemm)
NUQ_EXPORT_AS(nuq_blas_zgemm_direct, nuq_blas_xzgemm)
NUQ_EXPORT_AS(nuq_blas_cgemm3m_direct, nuq_blas_xcgemm3m)
NUQ_EXPORT_AS(nuq_blas_zgemm3m_direct, nuq_blas_xzgemm3m)
NUQ_EXPORT_AS(nuq_blas_strsm_direct, nuq_blas_xstrsm)
NUQ_EXPORT_AS(nuq_blas_dtrsm_direct, nuq_blas_xdtrsm)
NUQ_EXPORT_AS(nuq_blas_ctrsm_direct, nuq_blas_xctrsm)
NUQ_EXPORT_AS(nuq_blas_ztrsm_direct, nuq_blas_xztrsm)
