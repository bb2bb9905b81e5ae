// Products of a matrix and a vector in single precision, with wide matrices in slices. The linker gives the archive's name to
// this function, so that its LAPACK calls it too, and names the archive's own __real_...

#include "blas/shared_kernels.hpp"
#include "platform/core/reference/column_slices.hpp"

extern "C" {
nuq::family::gemv_f<float> __real_sgemv_, __wrap_sgemv_;

// The arguments lie where the archive's function looks for them: as a rule the call is a jump.
void __wrap_sgemv_(const char* trans, const nuq::index_t* m, const nuq::index_t* n, const float* alpha, const float* a,
                   const nuq::index_t* lda, const float* x, const nuq::index_t* incx, const float* beta, float* y,
                   const nuq::index_t* incy, int length) {
  if (*n <= nuq::most_columns_at_once) return __real_sgemv_(trans, m, n, alpha, a, lda, x, incx, beta, y, incy, length);
  nuq::multiply_by_slices([](auto... given) { __real_sgemv_(given..., 1); }, trans, m, n, alpha, a, lda, x, incx, beta, y,
                          incy);
}
}
