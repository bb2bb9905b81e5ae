/* Argument lists of the LAPACK routines, in LAPACK's order, all by address. T is the element type, R the real type of its
 * parts, I the integer. The declarations for callers, the definitions, the 32-bit-integer twins and the core layer's
 * unthreaded routines are all made from these. */
#ifndef NUQ_LAPACK_ARGUMENTS_H
#define NUQ_LAPACK_ARGUMENTS_H

#define NUQ_ARGS_getrf(T, R, I) const I *m, const I *n, T *a, const I *lda, I *ipiv, I *info
#define NUQ_ARGS_geqrf(T, R, I) const I *m, const I *n, T *a, const I *lda, T *tau, T *work, const I *lwork, I *info
#define NUQ_ARGS_gelqf(T, R, I) NUQ_ARGS_geqrf(T, R, I)
#define NUQ_ARGS_geqrf_pf(T, R, I)                                                                               \
  const I *m, const I *n, T *a, const I *lda, T *tau, T *t, const I *ldt, T *work, const R *threshold, I *info
#define NUQ_ARGS_geqrf_pfnr(T, R, I) const I *m, const I *n, T *a, const I *lda, T *tau, T *work, const I *lwork
#define NUQ_ARGS_gelqf_pf(T, R, I)                                                                               \
  const I *m, const I *n, T *a, const I *lda, T *tau, T *t, const I *ldt, T *work, const I *lwork, I *info
#define NUQ_ARGS_geqlf_pf(T, R, I) NUQ_ARGS_gelqf_pf(T, R, I)
#define NUQ_ARGS_potrf(T, R, I) const char *uplo, const I *n, T *a, const I *lda, I *info

#define NUQ_ARGS_laswp(T, R, I) \
  const I *n, T *a, const I *lda, const I *k1, const I *k2, const I *ipiv, const I *incx
#define NUQ_ARGS_lacpy(T, R, I) \
  const char *uplo, const I *m, const I *n, const T *a, const I *lda, T *b, const I *ldb
#define NUQ_ARGS_laset(T, R, I) \
  const char *uplo, const I *m, const I *n, const T *alpha, const T *beta, T *a, const I *lda
#define NUQ_ARGS_lacgv(T, R, I) const I *n, T *x, const I *incx
#define NUQ_ARGS_laev2(T, R, I) const T *a, const T *b, const T *c, R *rt1, R *rt2, R *cs1, T *sn1

#endif
