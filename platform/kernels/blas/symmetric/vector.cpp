// Products of a Hermitian or of a packed matrix with a vector. The unthreaded BLAS reads these column by column, and each time
// all of y.

#include "blas/kernels/stubs.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/blas/symmetric/triangle.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// Whether the vectors are contiguous and nothing is to be refused.
bool is_plain(const char* uplo, index_t n, index_t incx, index_t incy) {
  return (same_letter(uplo, 'U') || same_letter(uplo, 'L')) && n > 0 && incx == 1 && incy == 1;
}

// y := beta * y + alpha * A * x. The scalars are copies, since a caller's may stand in y.
template <class T>
void multiply(const symmetric_columns<const T>& a, T alpha, const T* x, T beta, T* y) {
  if (beta == T{})
    std::fill_n(y, a.n, T{});
  else if (beta != T{1})
    std::transform(y, y + a.n, y, [=](T value) { return times(beta, value); });
  if (alpha != T{}) add_product(a, alpha, x, y);
}

template <auto* library, class T>
void full(const char* uplo, const index_t* n, const T* alpha, const T* a, const index_t* lda, const T* x, const index_t* incx,
          const T* beta, T* y, const index_t* incy, int) {
  if (!is_plain(uplo, *n, *incx, *incy) || *lda < *n) return library(uplo, n, alpha, a, lda, x, incx, beta, y, incy, 1);
  multiply({same_letter(uplo, 'U'), *n, {0, *n}, a, *lda}, *alpha, x, *beta, y);
}

template <auto* library, class T>
void packed(const char* uplo, const index_t* n, const T* alpha, const T* a, const T* x, const index_t* incx, const T* beta,
            T* y, const index_t* incy, int) {
  if (!is_plain(uplo, *n, *incx, *incy)) return library(uplo, n, alpha, a, x, incx, beta, y, incy, 1);
  multiply(packed_triangle(same_letter(uplo, 'U'), *n, a), *alpha, x, *beta, y);
}

const kernel_rows rows = {
    NUQ_KERNEL(nuq_blas_chemv, (full<nuq_ref_chemv, cfloat>)),   NUQ_KERNEL(nuq_blas_zhemv, (full<nuq_ref_zhemv, cdouble>)),
    NUQ_KERNEL(nuq_blas_chpmv, (packed<nuq_ref_chpmv, cfloat>)), NUQ_KERNEL(nuq_blas_zhpmv, (packed<nuq_ref_zhpmv, cdouble>)),
    NUQ_KERNEL(nuq_blas_sspmv, (packed<nuq_ref_sspmv, float>)),  NUQ_KERNEL(nuq_blas_dspmv, (packed<nuq_ref_dspmv, double>)),
};

}  // namespace
}  // namespace nuq
