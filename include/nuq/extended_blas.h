/* Matrix-vector products for results that would lose too many digits in the type's own precision:
 *   y := alpha * op(A) * (x + tail) + beta * y
 * Their sums have twice the digits of double and are rounded once. Routines with a 2 in their name take the tail: what x lost
 * when it was rounded itself.
 *
 * Everything goes by address, matrices are column-major. The options are letters, as in the rest of the BLAS, or the codes
 * below. `precision` is the least that the sums must have: it may be any code, since they always have the most. */
#ifndef NUQ_EXTENDED_BLAS_H
#define NUQ_EXTENDED_BLAS_H

#include <nuq/export.h>
#include <nuq/types.h>

enum {
  NUQ_XBLAS_NO_TRANS = 111,
  NUQ_XBLAS_TRANS = 112,
  NUQ_XBLAS_CONJ_TRANS = 113,
  NUQ_XBLAS_UPPER = 121,
  NUQ_XBLAS_LOWER = 122
};

#define NUQ_XBLAS_FROM_X(T, ...)                                                                                              \
  const T *alpha, const T *a, const int64_t *lda, __VA_ARGS__, const int64_t *incx, const T *beta, T *y, const int64_t *incy, \
      const void *precision
#define NUQ_XBLAS_DECLARE_PAIR(name, T, ...)                                                \
  NUQ_VISIBLE void nuq_xblas_blas_##name##_x(__VA_ARGS__, NUQ_XBLAS_FROM_X(T, const T* x)); \
  NUQ_VISIBLE void nuq_xblas_blas_##name##2_x(__VA_ARGS__, NUQ_XBLAS_FROM_X(T, const T* x, const T* tail));
#define NUQ_XBLAS_DECLARE(t, T)                                                                                \
  NUQ_XBLAS_DECLARE_PAIR(t##gemv, T, const void* trans, const int64_t* m, const int64_t* n)                    \
  NUQ_XBLAS_DECLARE_PAIR(t##gbmv, T, const void* trans, const int64_t* m, const int64_t* n, const int64_t* kl, \
                         const int64_t* ku)                                                                    \
  NUQ_XBLAS_DECLARE_PAIR(t##symv, T, const void* uplo, const int64_t* n)

NUQ_EXTERN_C_BEGIN
NUQ_XBLAS_DECLARE(s, float)
NUQ_XBLAS_DECLARE(d, double)
NUQ_XBLAS_DECLARE(c, nuq_cfloat)
NUQ_XBLAS_DECLARE(z, nuq_cdouble)
NUQ_XBLAS_DECLARE_PAIR(chemv, nuq_cfloat, const void* uplo, const int64_t* n)
NUQ_XBLAS_DECLARE_PAIR(zhemv, nuq_cdouble, const void* uplo, const int64_t* n)
NUQ_EXTERN_C_END

#undef NUQ_XBLAS_DECLARE
#undef NUQ_XBLAS_DECLARE_PAIR
#undef NUQ_XBLAS_FROM_X

#endif
