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

/* Pairs option codes with the products that take them, for three kinds of storage: full, band, and
   symmetric or Hermitian, each with and without a tail. Options and precision are const void*, so
   a pointer to a letter or to a code fits without a cast. No code equals the ASCII value of an
   option letter (n is 110, t 116, c 99, u 117, l 108, capitals are below 91), so the two can be
   told apart. A typical use is a residual: with b in y, alpha = -1 and beta = 1 leave b - op(A) *
   (x + tail), where most digits cancel. */
enum {
  /* x has n elements and y has m; with the two transposed codes it is the other way round. */
  NUQ_XBLAS_NO_TRANS = 111,
  NUQ_XBLAS_TRANS = 112,
  /* The same as NUQ_XBLAS_TRANS for real matrices, which have nothing to conjugate. */
  NUQ_XBLAS_CONJ_TRANS = 113,
  /* The triangle that holds the matrix; by the BLAS convention the other one isn't read, since
     symmetry gives its values. */
  NUQ_XBLAS_UPPER = 121,
  NUQ_XBLAS_LOWER = 122
};

/* Gives the functions C names and default visibility, so they stay exported from a library built
   with hidden visibility. NUQ_FUNCTIONS_END has to follow in the same header. */
NUQ_FUNCTIONS_BEGIN

/* Full matrices. */
void nuq_xblas_blas_sgemv_x(const void* trans, const int64_t* m, const int64_t* n, const float* alpha, const float* a,
                            const int64_t* lda, const float* x, const int64_t* incx, const float* beta, float* y,
                            const int64_t* incy, const void* precision);
/* What the longer sums are for: the row 1e16, 1, -1e16 times a vector of ones gives 0 in plain
   double, as 1e16 + 1 rounds back to 1e16, but 1 here. The result is rounded to double only when
   it goes to y. */
void nuq_xblas_blas_dgemv_x(const void* trans, const int64_t* m, const int64_t* n, const double* alpha, const double* a,
                            const int64_t* lda, const double* x, const int64_t* incx, const double* beta, double* y,
                            const int64_t* incy, const void* precision);
/* alpha and beta are complex as well, so each pointer must lead to two floats. */
void nuq_xblas_blas_cgemv_x(const void* trans, const int64_t* m, const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* a,
                            const int64_t* lda, const nuq_cfloat* x, const int64_t* incx, const nuq_cfloat* beta, nuq_cfloat* y,
                            const int64_t* incy, const void* precision);
void nuq_xblas_blas_zgemv_x(const void* trans, const int64_t* m, const int64_t* n, const nuq_cdouble* alpha,
                            const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* x, const int64_t* incx,
                            const nuq_cdouble* beta, nuq_cdouble* y, const int64_t* incy, const void* precision);

/* x and tail share incx, so the tail has to be laid out just like x, with the same gaps and the
   same direction. */
void nuq_xblas_blas_sgemv2_x(const void* trans, const int64_t* m, const int64_t* n, const float* alpha, const float* a,
                             const int64_t* lda, const float* x, const float* tail, const int64_t* incx, const float* beta,
                             float* y, const int64_t* incy, const void* precision);
/* The tail can't simply be added to x beforehand: 1 + 1e-17 is 1 again in double. Kept apart, the
   1e-17 still reaches the sum, and matters where it meets a large element of A or where the rest
   cancels. */
void nuq_xblas_blas_dgemv2_x(const void* trans, const int64_t* m, const int64_t* n, const double* alpha, const double* a,
                             const int64_t* lda, const double* x, const double* tail, const int64_t* incx, const double* beta,
                             double* y, const int64_t* incy, const void* precision);
/* The tail is complex too: real and imaginary parts were rounded separately, so each has its own
   remainder. */
void nuq_xblas_blas_cgemv2_x(const void* trans, const int64_t* m, const int64_t* n, const nuq_cfloat* alpha,
                             const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* x, const nuq_cfloat* tail,
                             const int64_t* incx, const nuq_cfloat* beta, nuq_cfloat* y, const int64_t* incy,
                             const void* precision);
void nuq_xblas_blas_zgemv2_x(const void* trans, const int64_t* m, const int64_t* n, const nuq_cdouble* alpha,
                             const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* x, const nuq_cdouble* tail,
                             const int64_t* incx, const nuq_cdouble* beta, nuq_cdouble* y, const int64_t* incy,
                             const void* precision);

/* Bands: kl diagonals below the main one, ku above. */
void nuq_xblas_blas_sgbmv_x(const void* trans, const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku,
                            const float* alpha, const float* a, const int64_t* lda, const float* x, const int64_t* incx,
                            const float* beta, float* y, const int64_t* incy, const void* precision);
/* By the BLAS layout each column of a holds one column of the band, with the main diagonal in row
   ku. Counted from 0, element (i, j) is a[ku + i - j + j * lda], and lda must be at least kl + ku
   + 1. With kl = 1, ku = 2 and lda = 4, element (3, 2) is a[11]. */
void nuq_xblas_blas_dgbmv_x(const void* trans, const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku,
                            const double* alpha, const double* a, const int64_t* lda, const double* x, const int64_t* incx,
                            const double* beta, double* y, const int64_t* incy, const void* precision);
/* kl and ku describe A as it is stored, also where trans asks for its transpose; they aren't to be
   swapped for that. */
void nuq_xblas_blas_cgbmv_x(const void* trans, const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku,
                            const nuq_cfloat* alpha, const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* x,
                            const int64_t* incx, const nuq_cfloat* beta, nuq_cfloat* y, const int64_t* incy,
                            const void* precision);
void nuq_xblas_blas_zgbmv_x(const void* trans, const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku,
                            const nuq_cdouble* alpha, const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* x,
                            const int64_t* incx, const nuq_cdouble* beta, nuq_cdouble* y, const int64_t* incy,
                            const void* precision);

void nuq_xblas_blas_sgbmv2_x(const void* trans, const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku,
                             const float* alpha, const float* a, const int64_t* lda, const float* x, const float* tail,
                             const int64_t* incx, const float* beta, float* y, const int64_t* incy, const void* precision);
/* m can't be told from the band: it limits the rows that exist, so the corners of a which lie
   outside the matrix are not part of the product. */
void nuq_xblas_blas_dgbmv2_x(const void* trans, const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku,
                             const double* alpha, const double* a, const int64_t* lda, const double* x, const double* tail,
                             const int64_t* incx, const double* beta, double* y, const int64_t* incy, const void* precision);
/* The tail belongs to x, not to the matrix: it has as many elements as op(A) has columns, n
   without transposition and m with it. */
void nuq_xblas_blas_cgbmv2_x(const void* trans, const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku,
                             const nuq_cfloat* alpha, const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* x,
                             const nuq_cfloat* tail, const int64_t* incx, const nuq_cfloat* beta, nuq_cfloat* y,
                             const int64_t* incy, const void* precision);
void nuq_xblas_blas_zgbmv2_x(const void* trans, const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku,
                             const nuq_cdouble* alpha, const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* x,
                             const nuq_cdouble* tail, const int64_t* incx, const nuq_cdouble* beta, nuq_cdouble* y,
                             const int64_t* incy, const void* precision);

/* Symmetric and Hermitian matrices. */
void nuq_xblas_blas_ssymv_x(const void* uplo, const int64_t* n, const float* alpha, const float* a, const int64_t* lda,
                            const float* x, const int64_t* incx, const float* beta, float* y, const int64_t* incy,
                            const void* precision);
/* There is no trans, since A equals its transpose, and a single n, since A is square: x and y both
   have n elements. lda must be at least n, although only one triangle is stored in a. */
void nuq_xblas_blas_dsymv_x(const void* uplo, const int64_t* n, const double* alpha, const double* a, const int64_t* lda,
                            const double* x, const int64_t* incx, const double* beta, double* y, const int64_t* incy,
                            const void* precision);
/* Symmetric, not Hermitian: the element mirrored from (i, j) is taken as it is. With 2 + i stored
   above the diagonal, 2 + i also counts below it. */
void nuq_xblas_blas_csymv_x(const void* uplo, const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* a,
                            const int64_t* lda, const nuq_cfloat* x, const int64_t* incx, const nuq_cfloat* beta, nuq_cfloat* y,
                            const int64_t* incy, const void* precision);
void nuq_xblas_blas_zsymv_x(const void* uplo, const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* a,
                            const int64_t* lda, const nuq_cdouble* x, const int64_t* incx, const nuq_cdouble* beta,
                            nuq_cdouble* y, const int64_t* incy, const void* precision);
/* Here the mirrored element is conjugated: 2 + i above the diagonal counts as 2 - i below it. A
   mix-up with csymv_x compiles without a warning, since both have the same arguments. By the BLAS
   convention the imaginary parts of the diagonal count as 0. */
void nuq_xblas_blas_chemv_x(const void* uplo, const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* a,
                            const int64_t* lda, const nuq_cfloat* x, const int64_t* incx, const nuq_cfloat* beta, nuq_cfloat* y,
                            const int64_t* incy, const void* precision);
/* alpha and beta are complex here, unlike the real alpha of zher: y is a plain vector, so nothing
   has to stay Hermitian. */
void nuq_xblas_blas_zhemv_x(const void* uplo, const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* a,
                            const int64_t* lda, const nuq_cdouble* x, const int64_t* incx, const nuq_cdouble* beta,
                            nuq_cdouble* y, const int64_t* incy, const void* precision);

void nuq_xblas_blas_ssymv2_x(const void* uplo, const int64_t* n, const float* alpha, const float* a, const int64_t* lda,
                             const float* x, const float* tail, const int64_t* incx, const float* beta, float* y,
                             const int64_t* incy, const void* precision);
/* For a residual in iterative refinement, x holds the rounded solution and tail what its last
   update lost. Where there is no remainder, dsymv_x gives the product without an array of zeros. */
void nuq_xblas_blas_dsymv2_x(const void* uplo, const int64_t* n, const double* alpha, const double* a, const int64_t* lda,
                             const double* x, const double* tail, const int64_t* incx, const double* beta, double* y,
                             const int64_t* incy, const void* precision);
/* uplo says where A is stored and changes nothing in the product: the same symmetric matrix gives
   the same y from either triangle. */
void nuq_xblas_blas_csymv2_x(const void* uplo, const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* a,
                             const int64_t* lda, const nuq_cfloat* x, const nuq_cfloat* tail, const int64_t* incx,
                             const nuq_cfloat* beta, nuq_cfloat* y, const int64_t* incy, const void* precision);
void nuq_xblas_blas_zsymv2_x(const void* uplo, const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* a,
                             const int64_t* lda, const nuq_cdouble* x, const nuq_cdouble* tail, const int64_t* incx,
                             const nuq_cdouble* beta, nuq_cdouble* y, const int64_t* incy, const void* precision);
/* Conjugation concerns the mirrored elements of A only; x and tail enter as they are. */
void nuq_xblas_blas_chemv2_x(const void* uplo, const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* a,
                             const int64_t* lda, const nuq_cfloat* x, const nuq_cfloat* tail, const int64_t* incx,
                             const nuq_cfloat* beta, nuq_cfloat* y, const int64_t* incy, const void* precision);
void nuq_xblas_blas_zhemv2_x(const void* uplo, const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* a,
                             const int64_t* lda, const nuq_cdouble* x, const nuq_cdouble* tail, const int64_t* incx,
                             const nuq_cdouble* beta, nuq_cdouble* y, const int64_t* incy, const void* precision);

/* Ends what NUQ_FUNCTIONS_BEGIN opened. New routines have to stand above it, or C++ callers would
   look for mangled names. */
NUQ_FUNCTIONS_END

#endif
