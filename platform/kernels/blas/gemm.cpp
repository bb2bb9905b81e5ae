// The plain product under its many names, and the product of which a triangle is wanted.

#include "blas/kernels/stubs.hpp"
#include "platform/kernels/blas/products.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

template <class T>
void gemm_kernel(const char* transa, const char* transb, const index_t* m, const index_t* n, const index_t* k, const T* alpha,
                 const T* a, const index_t* lda, const T* b, const index_t* ldb, const T* beta, T* c, const index_t* ldc, int,
                 int) {
  // A tiny product takes no longer than to hand on thirteen arguments.
  [[clang::always_inline]] gemm(*transa, *transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);
}

template <class T>
void gemmt_kernel(const char* uplo, const char* transa, const char* transb, const index_t* n, const index_t* k, const T* alpha,
                  const T* a, const index_t* lda, const T* b, const index_t* ldb, const T* beta, T* c, const index_t* ldc, int,
                  int, int) {
  if (*n < 1 || (*beta == T{1} && (*k < 1 || *alpha == T{}))) return;
  const product<T> update{*k, *alpha, {a, *lda, *transa}, {b, *ldb, *transb}, *beta, c, *ldc};
  update.triangle_at(triangle_of(uplo), 0, 0, *n);
}

#define K(name, T, family) \
  NUQ_KERNEL(nuq_blas_x##name##gemm, gemm_kernel<T>), NUQ_KERNEL(nuq_blas_x##name##gemmt, gemmt_kernel<T>),
const kernel_rows rows = {NUQ_SDCZ(, , )};
#undef K

// Names that some processor branches have for certain shapes.
const kernel_rows other_names = {
    NUQ_KERNEL(nuq_blas_xsgemm_bdz, gemm_kernel<float>),         NUQ_KERNEL(nuq_blas_xdgemm_bdz, gemm_kernel<double>),
    NUQ_KERNEL(nuq_blas_xzgemm_bdz, gemm_kernel<cdouble>),       NUQ_KERNEL(nuq_blas_xsgemm_hi_thr_bdz, gemm_kernel<float>),
    NUQ_KERNEL(nuq_blas_xdgemm_hi_thr_bdz, gemm_kernel<double>), NUQ_KERNEL(nuq_blas_xzgemm_hi_thr_bdz, gemm_kernel<cdouble>),
    NUQ_KERNEL(nuq_blas_xsgemm0_brc, gemm_kernel<float>),        NUQ_KERNEL(nuq_blas_xdgemm0_brc, gemm_kernel<double>),
    NUQ_KERNEL(nuq_blas_xdgemm1_1_brc, gemm_kernel<double>),
};

}  // namespace
}  // namespace nuq
