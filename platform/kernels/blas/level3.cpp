// Unthreaded level-3 products, as the BLAS underneath has them.

#include "blas/kernels/stubs.hpp"
#include "platform/core/reference/blas.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// Up to order 100 the library's real products still read A and B when alpha is 0, and 0 * NaN would reach C.
template <class T, family::gemm_f<T>* product>
void gemm(const char* transa, const char* transb, const index_t* m, const index_t* n, const index_t* k, const T* alpha, const T* a,
          const index_t* lda, const T* b, const index_t* ldb, const T* beta, T* c, const index_t* ldc, int, int) {
  const index_t depth = *alpha == T{} ? 0 : *k;
  product(transa, transb, m, n, &depth, alpha, a, lda, b, ldb, beta, c, ldc, 1, 1);
}

const kernel_rows rows = {
    NUQ_KERNEL(nuq_blas_xsgemm, gemm<float, nuq_ref_sgemm>),
    NUQ_KERNEL(nuq_blas_xdgemm, gemm<double, nuq_ref_dgemm>),
    NUQ_KERNEL(nuq_blas_xcgemm, nuq_ref_cgemm),
    NUQ_KERNEL(nuq_blas_xzgemm, nuq_ref_zgemm),
};

}  // namespace
}  // namespace nuq
