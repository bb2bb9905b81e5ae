/* BLAS routines for callers with 32-bit integers. They do what those of blas.h do, and run as they do. */
#ifndef NUQ_BLAS_LP64_H
#define NUQ_BLAS_LP64_H

#include <nuq/export.h>
#include <nuq/types.h>

/* Declares vector, matrix-vector and matrix-matrix routines with Fortran calling habits: scalars
   go by address like arrays, and a matrix is a bare pointer with its leading dimension. Counts,
   increments and leading dimensions are read as int32_t, so the caller's variables must have
   exactly that width. The letter s, d, c or z in a name gives the elements: float, double,
   nuq_cfloat or nuq_cdouble. No handle ties the calls together; each works on the arrays that it
   gets, and const marks those that it only reads. */
NUQ_FUNCTIONS_BEGIN

/* Vectors. */
void nuq_blas_lp64_saxpy(const int32_t* n, const float* alpha, const float* x, const int32_t* incx, float* y,
                         const int32_t* incy);
/* y := alpha * x + y. Increments count elements, not bytes. By the BLAS convention a negative one
   walks its vector from the far end: n = 3 and incx = -2 take x[4], x[2], x[0], so x still points
   to the lowest address. */
void nuq_blas_lp64_daxpy(const int32_t* n, const double* alpha, const double* x, const int32_t* incx, double* y,
                         const int32_t* incy);
/* alpha points to a whole complex number; for a real factor its imaginary part has to be set to 0. */
void nuq_blas_lp64_caxpy(const int32_t* n, const nuq_cfloat* alpha, const nuq_cfloat* x, const int32_t* incx, nuq_cfloat* y,
                         const int32_t* incy);
void nuq_blas_lp64_zaxpy(const int32_t* n, const nuq_cdouble* alpha, const nuq_cdouble* x, const int32_t* incx, nuq_cdouble* y,
                         const int32_t* incy);

void nuq_blas_lp64_scopy(const int32_t* n, const float* x, const int32_t* incx, float* y, const int32_t* incy);
/* Each vector has its own increment, so a row of a column-major matrix can go to a packed vector
   with incx = lda and incy = 1. */
void nuq_blas_lp64_dcopy(const int32_t* n, const double* x, const int32_t* incx, double* y, const int32_t* incy);
void nuq_blas_lp64_ccopy(const int32_t* n, const nuq_cfloat* x, const int32_t* incx, nuq_cfloat* y, const int32_t* incy);
void nuq_blas_lp64_zcopy(const int32_t* n, const nuq_cdouble* x, const int32_t* incx, nuq_cdouble* y, const int32_t* incy);
void nuq_blas_lp64_sswap(const int32_t* n, float* x, const int32_t* incx, float* y, const int32_t* incy);
/* With both increments equal to lda this exchanges two rows of a column-major matrix in place. */
void nuq_blas_lp64_dswap(const int32_t* n, double* x, const int32_t* incx, double* y, const int32_t* incy);
void nuq_blas_lp64_cswap(const int32_t* n, nuq_cfloat* x, const int32_t* incx, nuq_cfloat* y, const int32_t* incy);
void nuq_blas_lp64_zswap(const int32_t* n, nuq_cdouble* x, const int32_t* incx, nuq_cdouble* y, const int32_t* incy);
void nuq_blas_lp64_sscal(const int32_t* n, const float* alpha, float* x, const int32_t* incx);
void nuq_blas_lp64_dscal(const int32_t* n, const double* alpha, double* x, const int32_t* incx);
void nuq_blas_lp64_cscal(const int32_t* n, const nuq_cfloat* alpha, nuq_cfloat* x, const int32_t* incx);
void nuq_blas_lp64_zscal(const int32_t* n, const nuq_cdouble* alpha, nuq_cdouble* x, const int32_t* incx);
/* Real factor, complex vector: both parts of an element are multiplied by the same float, so alpha
   = 2 turns 3 + 4i into 6 + 8i. */
void nuq_blas_lp64_csscal(const int32_t* n, const float* alpha, nuq_cfloat* x, const int32_t* incx);
void nuq_blas_lp64_zdscal(const int32_t* n, const double* alpha, nuq_cdouble* x, const int32_t* incx);

/* x becomes c * x + s * y, and y becomes c * y - conj(s) * x, both from the old values. c is real
   and s complex; lengths are kept only where c * c + |s|^2 = 1. With c = 0 and s = 1, x gets y and
   y gets -x. */
void nuq_blas_lp64_crot(const int32_t* n, nuq_cfloat* x, const int32_t* incx, nuq_cfloat* y, const int32_t* incy,
                        const float* c, const nuq_cfloat* s);
void nuq_blas_lp64_zrot(const int32_t* n, nuq_cdouble* x, const int32_t* incx, nuq_cdouble* y, const int32_t* incy,
                        const double* c, const nuq_cdouble* s);

/* Real dot products come back by value, unlike the complex ones below. */
float nuq_blas_lp64_sdot(const int32_t* n, const float* x, const int32_t* incx, const float* y, const int32_t* incy);
double nuq_blas_lp64_ddot(const int32_t* n, const double* x, const int32_t* incx, const double* y, const int32_t* incy);

/* Fortran compilers differ in how a function returns a complex number; here it goes through the
   first argument, so the others stand one place later than in sdot. Neither vector is conjugated:
   i times i adds -1, not 1. */
void nuq_blas_lp64_cdotu(nuq_cfloat* result, const int32_t* n, const nuq_cfloat* x, const int32_t* incx, const nuq_cfloat* y,
                         const int32_t* incy);
void nuq_blas_lp64_zdotu(nuq_cdouble* result, const int32_t* n, const nuq_cdouble* x, const int32_t* incx, const nuq_cdouble* y,
                         const int32_t* incy);

/* The place of the largest absolute value, counted from 1 as in the BLAS: 2, -7, 5 give 2. It
   counts elements, not steps in memory, so that value is x[(2 - 1) * incx]. With n below 1 the
   result is 0, which callers must catch before they subtract 1. */
int32_t nuq_blas_lp64_isamax(const int32_t* n, const float* x, const int32_t* incx);
int32_t nuq_blas_lp64_idamax(const int32_t* n, const double* x, const int32_t* incx);
/* Complex elements are compared by |re| + |im|, not by modulus: 3 + 4i counts as 7 and beats 6,
   although its modulus is 5. */
int32_t nuq_blas_lp64_icamax(const int32_t* n, const nuq_cfloat* x, const int32_t* incx);
int32_t nuq_blas_lp64_izamax(const int32_t* n, const nuq_cdouble* x, const int32_t* incx);

/* Matrix and vectors. The last argument of gemv, syr and her is the length of their letter: 1. */
void nuq_blas_lp64_sger(const int32_t* m, const int32_t* n, const float* alpha, const float* x, const int32_t* incx,
                        const float* y, const int32_t* incy, float* a, const int32_t* lda);
/* Adds alpha * x * y^T to a, with m elements in x and n in y. Element (i, j), counted from 0, is
   a[i + j * lda]: with lda = 5, (1, 2) is a[11]. lda must be at least m. */
void nuq_blas_lp64_dger(const int32_t* m, const int32_t* n, const double* alpha, const double* x, const int32_t* incx,
                        const double* y, const int32_t* incy, double* a, const int32_t* lda);
/* y goes in without conjugation: alpha = 1, x = 1 and y = i add i, not -i. */
void nuq_blas_lp64_cgeru(const int32_t* m, const int32_t* n, const nuq_cfloat* alpha, const nuq_cfloat* x, const int32_t* incx,
                         const nuq_cfloat* y, const int32_t* incy, nuq_cfloat* a, const int32_t* lda);
void nuq_blas_lp64_zgeru(const int32_t* m, const int32_t* n, const nuq_cdouble* alpha, const nuq_cdouble* x,
                         const int32_t* incx, const nuq_cdouble* y, const int32_t* incy, nuq_cdouble* a, const int32_t* lda);

void nuq_blas_lp64_sgemv(const char* trans, const int32_t* m, const int32_t* n, const float* alpha, const float* a,
                         const int32_t* lda, const float* x, const int32_t* incx, const float* beta, float* y,
                         const int32_t* incy, int trans_length);
/* y := alpha * op(A) * x + beta * y. m and n are the size of A as it is stored, so with N x has n
   elements and y has m, with T or C the other way round. By the BLAS rule y needn't be set before
   when beta is 0. */
void nuq_blas_lp64_dgemv(const char* trans, const int32_t* m, const int32_t* n, const double* alpha, const double* a,
                         const int32_t* lda, const double* x, const int32_t* incx, const double* beta, double* y,
                         const int32_t* incy, int trans_length);
/* For complex matrices T and C differ: C conjugates too. trans_length goes by value, unlike the
   integers before it. */
void nuq_blas_lp64_cgemv(const char* trans, const int32_t* m, const int32_t* n, const nuq_cfloat* alpha, const nuq_cfloat* a,
                         const int32_t* lda, const nuq_cfloat* x, const int32_t* incx, const nuq_cfloat* beta, nuq_cfloat* y,
                         const int32_t* incy, int trans_length);
void nuq_blas_lp64_zgemv(const char* trans, const int32_t* m, const int32_t* n, const nuq_cdouble* alpha, const nuq_cdouble* a,
                         const int32_t* lda, const nuq_cdouble* x, const int32_t* incx, const nuq_cdouble* beta, nuq_cdouble* y,
                         const int32_t* incy, int trans_length);

void nuq_blas_lp64_ssyr(const char* uplo, const int32_t* n, const float* alpha, const float* x, const int32_t* incx, float* a,
                        const int32_t* lda, int uplo_length);
/* Adds alpha * x * x^T to the triangle that uplo names. The other one stays as it was, so whoever
   needs the full matrix has to mirror it afterwards. */
void nuq_blas_lp64_dsyr(const char* uplo, const int32_t* n, const double* alpha, const double* x, const int32_t* incx,
                        double* a, const int32_t* lda, int uplo_length);

/* alpha is real, since alpha * x * x^H would not be Hermitian otherwise. A diagonal element grows
   by alpha * |x_i|^2: alpha = 2 and x_i = 3 + 4i add 50. */
void nuq_blas_lp64_cher(const char* uplo, const int32_t* n, const float* alpha, const nuq_cfloat* x, const int32_t* incx,
                        nuq_cfloat* a, const int32_t* lda, int uplo_length);
void nuq_blas_lp64_zher(const char* uplo, const int32_t* n, const double* alpha, const nuq_cdouble* x, const int32_t* incx,
                        nuq_cdouble* a, const int32_t* lda, int uplo_length);

/* Matrices. */
void nuq_blas_lp64_sgemm(const char* transa, const char* transb, const int32_t* m, const int32_t* n, const int32_t* k,
                         const float* alpha, const float* a, const int32_t* lda, const float* b, const int32_t* ldb,
                         const float* beta, float* c, const int32_t* ldc);
/* C := alpha * op(A) * op(B) + beta * C, where op(A) is m by k and op(B) k by n. The least lda
   depends on transa: with m = 2 and k = 5 it is 2 for N, but 5 for T. No lengths of the letters
   follow here, unlike in gemv. */
void nuq_blas_lp64_dgemm(const char* transa, const char* transb, const int32_t* m, const int32_t* n, const int32_t* k,
                         const double* alpha, const double* a, const int32_t* lda, const double* b, const int32_t* ldb,
                         const double* beta, double* c, const int32_t* ldc);
/* c must not overlap a or b, which are still being read while it is written. */
void nuq_blas_lp64_cgemm(const char* transa, const char* transb, const int32_t* m, const int32_t* n, const int32_t* k,
                         const nuq_cfloat* alpha, const nuq_cfloat* a, const int32_t* lda, const nuq_cfloat* b,
                         const int32_t* ldb, const nuq_cfloat* beta, nuq_cfloat* c, const int32_t* ldc);
void nuq_blas_lp64_zgemm(const char* transa, const char* transb, const int32_t* m, const int32_t* n, const int32_t* k,
                         const nuq_cdouble* alpha, const nuq_cdouble* a, const int32_t* lda, const nuq_cdouble* b,
                         const int32_t* ldb, const nuq_cdouble* beta, nuq_cdouble* c, const int32_t* ldc);

void nuq_blas_lp64_strsm(const char* side, const char* uplo, const char* transa, const char* diag, const int32_t* m,
                         const int32_t* n, const float* alpha, const float* a, const int32_t* lda, float* b,
                         const int32_t* ldb);
/* Solves op(A) * X = alpha * B for side L, X * op(A) = alpha * B for R, and writes X over b. A has
   order m for L and n for R. Only the triangle named by uplo is read, and with diag = U its
   diagonal counts as 1 unread. By the BLAS convention a zero on the diagonal isn't reported, so
   the caller has to rule it out. */
void nuq_blas_lp64_dtrsm(const char* side, const char* uplo, const char* transa, const char* diag, const int32_t* m,
                         const int32_t* n, const double* alpha, const double* a, const int32_t* lda, double* b,
                         const int32_t* ldb);
void nuq_blas_lp64_ctrsm(const char* side, const char* uplo, const char* transa, const char* diag, const int32_t* m,
                         const int32_t* n, const nuq_cfloat* alpha, const nuq_cfloat* a, const int32_t* lda, nuq_cfloat* b,
                         const int32_t* ldb);
void nuq_blas_lp64_ztrsm(const char* side, const char* uplo, const char* transa, const char* diag, const int32_t* m,
                         const int32_t* n, const nuq_cdouble* alpha, const nuq_cdouble* a, const int32_t* lda, nuq_cdouble* b,
                         const int32_t* ldb);

/* Closes extern "C" and then restores the visibility, in the reverse order of NUQ_FUNCTIONS_BEGIN.
   Without it both would spill into whatever includes the header. */
NUQ_FUNCTIONS_END

#endif
