/* LAPACK routines for callers with 32-bit integers. They do what those of lapack.h do. */
#ifndef NUQ_LAPACK_LP64_H
#define NUQ_LAPACK_LP64_H

#include <nuq/export.h>
#include <nuq/types.h>

/* The LAPACK calling convention with 32-bit integers: sizes, strides and scalars go by pointer,
   matrices lie by columns with lda elements from one column to the next, and results overwrite
   their input. The pivots that a getrf routine writes to ipiv are what the laswp routine of the
   same element type takes to permute further rows alike. Where there is an info, it must be read
   before the factors are used. */
NUQ_FUNCTIONS_BEGIN

void nuq_lapack_lp64_sgetrf(const int32_t* m, const int32_t* n, float* a, const int32_t* lda, int32_t* ipiv, int32_t* info);
/* The pivots count from 1 and number the smaller of m and n. A positive info names a zero pivot:
   the factors are complete, but solving with them would divide by zero. */
void nuq_lapack_lp64_dgetrf(const int32_t* m, const int32_t* n, double* a, const int32_t* lda, int32_t* ipiv, int32_t* info);
void nuq_lapack_lp64_cgetrf(const int32_t* m, const int32_t* n, nuq_cfloat* a, const int32_t* lda, int32_t* ipiv,
                            int32_t* info);
void nuq_lapack_lp64_zgetrf(const int32_t* m, const int32_t* n, nuq_cdouble* a, const int32_t* lda, int32_t* ipiv,
                            int32_t* info);

/* Swaps follow one another and are no permutation list: with k1 = 1, k2 = 2 and ipiv = {3, 3},
   rows a, b, c become c, b, a and then c, a, b. A negative incx runs them backwards, which undoes
   them. */
void nuq_lapack_lp64_slaswp(const int32_t* n, float* a, const int32_t* lda, const int32_t* k1, const int32_t* k2,
                            const int32_t* ipiv, const int32_t* incx);
void nuq_lapack_lp64_dlaswp(const int32_t* n, double* a, const int32_t* lda, const int32_t* k1, const int32_t* k2,
                            const int32_t* ipiv, const int32_t* incx);
void nuq_lapack_lp64_claswp(const int32_t* n, nuq_cfloat* a, const int32_t* lda, const int32_t* k1, const int32_t* k2,
                            const int32_t* ipiv, const int32_t* incx);
void nuq_lapack_lp64_zlaswp(const int32_t* n, nuq_cdouble* a, const int32_t* lda, const int32_t* k1, const int32_t* k2,
                            const int32_t* ipiv, const int32_t* incx);

/* Only the triangle that uplo names is read and overwritten. A positive info is the order of the
   leading minor that isn't positive, where the factorization stopped. */
void nuq_lapack_lp64_spotrf(const char* uplo, const int32_t* n, float* a, const int32_t* lda, int32_t* info);
void nuq_lapack_lp64_dpotrf(const char* uplo, const int32_t* n, double* a, const int32_t* lda, int32_t* info);

/* On the calling thread: Cholesky factorizations, conjugates of a vector, eigenvalues and one eigenvector of a 2 x 2 matrix,
 * A := alpha * x * x' + A. The last argument of syr is the length of its letter: 1. */
void nuq_lapack_lp64_xspotrf(const char* uplo, const int32_t* n, float* a, const int32_t* lda, int32_t* info);
void nuq_lapack_lp64_xdpotrf(const char* uplo, const int32_t* n, double* a, const int32_t* lda, int32_t* info);
void nuq_lapack_lp64_cpotf2(const char* uplo, const int32_t* n, nuq_cfloat* a, const int32_t* lda, int32_t* info);
void nuq_lapack_lp64_zpotf2(const char* uplo, const int32_t* n, nuq_cdouble* a, const int32_t* lda, int32_t* info);
/* Works in place; with incx = lda, x can be a row of a matrix. */
void nuq_lapack_lp64_clacgv(const int32_t* n, nuq_cfloat* x, const int32_t* incx);
void nuq_lapack_lp64_zlacgv(const int32_t* n, nuq_cdouble* x, const int32_t* incx);

/* The matrix has rows (a, b) and (conjugate(b), c). rt1 is the eigenvalue of larger magnitude, and
   (cs1, sn1) its unit vector: a = c = 2 and b = 1 give 3, 1 and (0.707, 0.707). */
void nuq_lapack_lp64_claev2(const nuq_cfloat* a, const nuq_cfloat* b, const nuq_cfloat* c, float* rt1, float* rt2, float* cs1,
                            nuq_cfloat* sn1);
void nuq_lapack_lp64_zlaev2(const nuq_cdouble* a, const nuq_cdouble* b, const nuq_cdouble* c, double* rt1, double* rt2,
                            double* cs1, nuq_cdouble* sn1);

/* x' is the plain transpose here, so A is symmetric, not Hermitian. */
void nuq_lapack_lp64_csyr(const char* uplo, const int32_t* n, const nuq_cfloat* alpha, const nuq_cfloat* x, const int32_t* incx,
                          nuq_cfloat* a, const int32_t* lda, int uplo_length);
void nuq_lapack_lp64_zsyr(const char* uplo, const int32_t* n, const nuq_cdouble* alpha, const nuq_cdouble* x,
                          const int32_t* incx, nuq_cdouble* a, const int32_t* lda, int uplo_length);

NUQ_FUNCTIONS_END

#endif
