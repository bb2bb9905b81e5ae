// Complex matrix-vector products. Those of the BLAS underneath read past the end of some matrices.

#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

template <class T>
void gemv(const char* trans, const index_t* m, const index_t* n, const T* alpha, const T* a, const index_t* lda, const T* x,
          const index_t* incx, const T* beta, T* y, const index_t* incy, int) {
  if (*m < 1 || *n < 1 || (*alpha == T{} && *beta == T{1})) return;
  const index_t one = 1;
  const bool as_stored = same_letter(trans, 'N');
  const index_t length = as_stored ? *m : *n;
  const index_t x_length = as_stored ? *n : *m;
  const index_t y_step = std::abs(*incy);
  if (*beta == T{}) {
    for (index_t i = 0; i < length; ++i) y[i * y_step] = T{};
  } else {
    reference::scal(&length, beta, y, &y_step);
  }
  if (*alpha == T{}) return;
  const T* x_first = *incx < 0 ? x - (x_length - 1) * *incx : x;
  T* y_first = *incy < 0 ? y - (length - 1) * *incy : y;
  const bool conjugated = same_letter(trans, 'C');
  for (index_t j = 0; j < *n; ++j) {
    const T* stored = a + j * *lda;
    if (as_stored) {
      const T factor = *alpha * x_first[j * *incx];
      reference::axpy(m, &factor, stored, &one, y, incy);
    } else {
      y_first[j * *incy] +=
          *alpha * (conjugated ? reference::dotc(m, stored, &one, x, incx) : reference::dotu(m, stored, &one, x, incx));
    }
  }
}

const kernel_rows rows = {
    NUQ_KERNEL(nuq_blas_xcgemv, gemv<cfloat>),
    NUQ_KERNEL(nuq_blas_xzgemv, gemv<cdouble>),
};

}  // namespace
}  // namespace nuq
