/* Argument lists of the LAPACK routines, in LAPACK's order, all by address. T is the element type, R the real type of its
 * parts, I the integer. The declarations for callers, the definitions, the 32-bit-integer twins and the core layer's
 * unthreaded routines are all made from these. */
#ifndef NUQ_LAPACK_ARGUMENTS_H
#define NUQ_LAPACK_ARGUMENTS_H

#define NUQ_ARGS_getrf(T, R, I) const I *m, const I *n, T *a, const I *lda, I *ipiv, I *info
#define NUQ_ARGS_getrfnpi(T, R, I) const I *m, const I *n, const I *nelim, T *a, const I *lda, I *info
#define NUQ_ARGS_gbtrf(T, R, I) \
  const I *m, const I *n, const I *kl, const I *ku, T *ab, const I *ldab, I *ipiv, I *info
#define NUQ_ARGS_getrf_ib(T, R, I) NUQ_ARGS_getrf(T, R, I), const int *thread, const I *offset
#define NUQ_ARGS_getrf_ib_omp(T, R, I) int threads, NUQ_ARGS_getrf_ib(T, R, I)
#define NUQ_ARGS_geqrf(T, R, I) const I *m, const I *n, T *a, const I *lda, T *tau, T *work, const I *lwork, I *info
#define NUQ_ARGS_gelqf(T, R, I) NUQ_ARGS_geqrf(T, R, I)
#define NUQ_ARGS_geqrf_pf(T, R, I)                                                                               \
  const I *m, const I *n, T *a, const I *lda, T *tau, T *t, const I *ldt, T *work, const R *threshold, I *info
#define NUQ_ARGS_geqrf_pfnr(T, R, I) const I *m, const I *n, T *a, const I *lda, T *tau, T *work, const I *lwork
#define NUQ_ARGS_gelqf_pf(T, R, I)                                                                               \
  const I *m, const I *n, T *a, const I *lda, T *tau, T *t, const I *ldt, T *work, const I *lwork, I *info
#define NUQ_ARGS_geqlf_pf(T, R, I) NUQ_ARGS_gelqf_pf(T, R, I)
/* Q of a factorization, generated and applied. */
#define NUQ_ARGS_ungqr(T, R, I) \
  const I *m, const I *n, const I *k, T *a, const I *lda, const T *tau, T *work, const I *lwork, I *info
#define NUQ_ARGS_ungql(T, R, I) NUQ_ARGS_ungqr(T, R, I)
#define NUQ_ARGS_ungrq(T, R, I) NUQ_ARGS_ungqr(T, R, I)
#define NUQ_ARGS_unglq(T, R, I) NUQ_ARGS_ungqr(T, R, I)
#define NUQ_ARGS_unmqr(T, R, I)                                                                                           \
  const char *side, const char *trans, const I *m, const I *n, const I *k, const T *a, const I *lda, const T *tau, T *c, \
      const I *ldc, T *work, const I *lwork, I *info
#define NUQ_ARGS_unmql(T, R, I) NUQ_ARGS_unmqr(T, R, I)
#define NUQ_ARGS_unmrq(T, R, I) NUQ_ARGS_unmqr(T, R, I)
#define NUQ_ARGS_unmlq(T, R, I) NUQ_ARGS_unmqr(T, R, I)
/* Tall and narrow matrices. t has at least 5 elements, even where its size is asked for. */
#define NUQ_ARGS_getsqr(T, R, I) \
  const I *m, const I *n, T *a, const I *lda, T *t, const I *tsize, T *work, const I *lwork, I *info
#define NUQ_ARGS_gemtsqr(T, R, I)                                                                                        \
  const char *side, const char *trans, const I *m, const I *n, const I *k, const T *a, const I *lda, const T *t,        \
      const I *tsize, T *c, const I *ldc, T *work, const I *lwork, I *info
#define NUQ_ARGS_potrf(T, R, I) const char *uplo, const I *n, T *a, const I *lda, I *info
#define NUQ_ARGS_pptrf(T, R, I) const char *uplo, const I *n, T *ap, I *info
#define NUQ_ARGS_pptrs(T, R, I) const char *uplo, const I *n, const I *nrhs, const T *ap, T *b, const I *ldb, I *info
#define NUQ_ARGS_trtri(T, R, I) const char *uplo, const char *diag, const I *n, T *a, const I *lda, I *info
/* The rectangle that begins at row i and column j of a packed triangle, from and to the matrix a or its transpose. */
#define NUQ_ARGS_tppack(T, R, I)                                                                                          \
  const char *uplo, const char *trans, const I *n, T *ap, const I *i, const I *j, const I *rows, const I *columns, const T *a, \
      const I *lda, I *info
#define NUQ_ARGS_tpunpack(T, R, I)                                                                                        \
  const char *uplo, const char *trans, const I *n, const T *ap, const I *i, const I *j, const I *rows, const I *columns, T *a, \
      const I *lda, I *info

#define NUQ_ARGS_laswp(T, R, I) const I *n, T *a, const I *lda, const I *k1, const I *k2, const I *ipiv, const I *incx
#define NUQ_ARGS_lacpy(T, R, I) const char *uplo, const I *m, const I *n, const T *a, const I *lda, T *b, const I *ldb
#define NUQ_ARGS_laset(T, R, I) const char *uplo, const I *m, const I *n, const T *alpha, const T *beta, T *a, const I *lda
#define NUQ_ARGS_lacgv(T, R, I) const I *n, T *x, const I *incx
#define NUQ_ARGS_laev2(T, R, I) const T *a, const T *b, const T *c, R *rt1, R *rt2, R *cs1, T *sn1

/* Solutions from a factorization. */
#define NUQ_ARGS_gttrs(T, R, I)                                                                                          \
  const char *trans, const I *n, const I *nrhs, const T *dl, const T *d, const T *du, const T *du2, const I *ipiv, T *b, \
      const I *ldb, I *info
#define NUQ_ARGS_gbtrs(T, R, I)                                                                                            \
  const char *trans, const I *n, const I *kl, const I *ku, const I *nrhs, const T *ab, const I *ldab, const I *ipiv, T *b, \
      const I *ldb, I *info
#define NUQ_ARGS_pbtrs(T, R, I) \
  const char *uplo, const I *n, const I *kd, const I *nrhs, const T *ab, const I *ldab, T *b, const I *ldb, I *info
#define NUQ_ARGS_pttrs(T, R, I) const I *n, const I *nrhs, const T *d, const T *e, T *b, const I *ldb, I *info
#define NUQ_ARGS_complex_pttrs(T, R, I) \
  const char *uplo, const I *n, const I *nrhs, const R *d, const T *e, T *b, const I *ldb, I *info
#define NUQ_ARGS_sptrs(T, R, I) \
  const char *uplo, const I *n, const I *nrhs, const T *ap, const I *ipiv, T *b, const I *ldb, I *info
#define NUQ_ARGS_hptrs(T, R, I) NUQ_ARGS_sptrs(T, R, I)
#define NUQ_ARGS_sytrs(T, R, I) \
  const char *uplo, const I *n, const I *nrhs, const T *a, const I *lda, const I *ipiv, T *b, const I *ldb, I *info
#define NUQ_ARGS_hetrs(T, R, I) NUQ_ARGS_sytrs(T, R, I)
#define NUQ_ARGS_tbtrs(T, R, I)                                                                                              \
  const char *uplo, const char *trans, const char *diag, const I *n, const I *kd, const I *nrhs, const T *ab, const I *ldab, \
      T *b, const I *ldb, I *info
#define NUQ_ARGS_tptrs(T, R, I) \
  const char *uplo, const char *trans, const char *diag, const I *n, const I *nrhs, const T *ap, T *b, const I *ldb, I *info
#define NUQ_ARGS_dttrsb(T, R, I) \
  const char *trans, const I *n, const I *nrhs, const T *dl, const T *d, const T *du, T *b, const I *ldb, I *info
/* Upper triangular systems, one for each column of x: (A - w(r) I) x(r) = scale(r) b(r). */
#define NUQ_ARGS_latrsm_uxny(T, R, I)                                                                                \
  const char *trans, const I *n, const I *k, const T *a, const I *lda, T *x, const I *ldx, R *scale, const R *cnorm, \
      const T *w, const R *smin, const R *tscal

/* Reductions to tridiagonal form; hetd3 works column by column. latrd reduces nb columns and leaves in w what the update of the
 * others needs. */
#define NUQ_ARGS_hetrd(T, R, I) \
  const char *uplo, const I *n, T *a, const I *lda, R *d, R *e, T *tau, T *work, const I *lwork, I *info
#define NUQ_ARGS_hetd3(T, R, I) const char *uplo, const I *n, T *a, const I *lda, R *d, R *e, T *tau, I *info
#define NUQ_ARGS_latrd(T, R, I) \
  const char *uplo, const I *n, const I *nb, T *a, const I *lda, R *e, T *tau, T *w, const I *ldw
#define NUQ_ARGS_hptrd(T, R, I) const char *uplo, const I *n, T *ap, R *d, R *e, T *tau, I *info
/* The first nb rows and columns on the way to bidiagonal form, and in x and y what the update of the others needs. */
#define NUQ_ARGS_labrd(T, R, I)                                                                                         \
  const I *m, const I *n, const I *nb, T *a, const I *lda, R *d, R *e, T *tauq, T *taup, T *x, const I *ldx, T *y, const I *ldy
/* Band matrices with kd diagonals below or above the main one. ab has at least 2 * kd rows, of which the lower triangle uses the
 * first. In an upper one, hbrdbn wants the diagonal in row 2 * kd. hbrdbm also makes Q (vect "V"), or multiplies q by it ("U");
 * it wants upper triangles as LAPACK does. */
#define NUQ_ARGS_hbrdbn(T, R, I) \
  const char *uplo, const I *n, const I *kd, T *ab, const I *ldab, R *d, R *e, T *work, const I *lwork, I *info
#define NUQ_ARGS_hbrdbm(T, R, I)                                                                                               \
  const char *vect, const char *uplo, const I *n, const I *kd, T *ab, const I *ldab, R *d, R *e, T *q, const I *ldq, T *work, \
      const I *lwork, I *info
/* a times the reflectors I - tau v v^H whose vectors, of nb elements at most, begin in columns 1, 2, ... of a. That of column c
 * stands in rows c, c + 1, ... of column (c - 1) mod nb + 1 of v, its first element too. Blocks of nb reflectors are applied from
 * the last to the first, those of a block in their order. */
#define NUQ_ARGS_laeh2(T, R, I) \
  const I *m, const I *n, const I *nb, const T *tau, const T *v, const I *ldv, T *a, const I *lda, T *work

/* An m x n matrix in full storage, zero outside its kl diagonals below and ku above the main one, to upper bidiagonal form
 * B = Q^H A P. Afterwards work has the diagonal in its first n elements and the one above behind them. vect "Q", "P", "B": q and
 * pt are multiplied by Q and P^H (layout > 0: q Q and P^H pt), or by Q^H and P (Q^H q and pt P). The other dimension of q is m, or
 * ncc when m > n. c isn't used. With complex elements and more than one thread, reflectors I - tau v v^H are left instead: from the
 * left in the columns of a, from the right as conjugates in its rows. The tau of the first in each column and row stand in the
 * last 2 max(m, n) elements of work, the others in front of their vectors. */
#define NUQ_ARGS_gbbrdm(T, R, I)                                                                                              \
  const char *vect, const I *layout, const I *m, const I *n, const I *ncc, const I *kl, const I *ku, T *a, const I *lda, T *q, \
      const I *ldq, T *pt, const I *ldpt, T *c, const I *ldc, T *work, const I *lwork, I *info
/* Applies the reflectors of kg sweeps: those from the left, job "C", or from the right. The first ones have l1 elements, the next
 * ones lb. t has a square of order nslot for each thread, one below the other; w as many elements as nslot rows or columns of x. */
#define NUQ_ARGS_lasinc(T, R, I)                                                                                               \
  const char *job, const I *layout, const I *nv, const I *kg, const I *l1, const I *lb, const T *a, const I *lda, const T *tau, \
      const I *nx, T *x, const I *ldx, const I *nslot, T *t, const I *ldt, T *w, const I *ldw

/* A pair of matrices, the second one upper triangular: to Hessenberg and triangular form, then to eigenvalues alpha / beta. */
#define NUQ_ARGS_gghrd(T, R, I)                                                                                              \
  const char *compq, const char *compz, const I *n, const I *ilo, const I *ihi, T *a, const I *lda, T *b, const I *ldb, T *q, \
      const I *ldq, T *z, const I *ldz, I *info
#define NUQ_ARGS_hgeqz(T, R, I)                                                                                               \
  const char *job, const char *compq, const char *compz, const I *n, const I *ilo, const I *ihi, T *h, const I *ldh, T *t,    \
      const I *ldt, T *alpha, T *beta, T *q, const I *ldq, T *z, const I *ldz, T *work, const I *lwork, R *rwork, I *info
/* The rotations that both leave to Q and Z: nbat sequences, of which number k turns columns jfirst to jlast. Column k of the four
 * arrays, each n x nbat, has its cosines and sines. gghrd_applycr goes from the last columns to the first, and the rotation of
 * columns i - 1 and i stands in row i; hgeqz_applycr from the first to the last, and there it stands in row i - 1. Before that,
 * column jlast of Z is multiplied by zscale. nbat is 0 afterwards, and all of zscale 1. */
#define NUQ_ARGS_gghrd_applycr(T, R, I)                                                                                   \
  I *nbat, const I *n, const I *wantq, T *q, const I *ldq, const I *wantz, T *z, const I *ldz, const I *jfirst,           \
      const I *jlast, R *cq, R *cz, T *sq, T *sz, T *zscale
#define NUQ_ARGS_hgeqz_applycr(T, R, I) NUQ_ARGS_gghrd_applycr(T, R, I)

/* Norms. */
#define NUQ_ARGS_lange(T, R, I) const char *norm, const I *m, const I *n, const T *a, const I *lda, R *work
#define NUQ_ARGS_lansy(T, R, I) const char *norm, const char *uplo, const I *n, const T *a, const I *lda, R *work
#define NUQ_ARGS_lanhe(T, R, I) NUQ_ARGS_lansy(T, R, I)

/* At most nb columns of a factorization with diagonal pivots; kb is how many. */
#define NUQ_ARGS_lasyf(T, R, I)                                                                                            \
  const char *uplo, const I *n, const I *nb, I *kb, T *a, const I *lda, I *ipiv, T *w, const I *ldw, I *info
#define NUQ_ARGS_lahef(T, R, I) NUQ_ARGS_lasyf(T, R, I)
/* The same for a packed triangle. w has nb * (threads + 2) columns; uplo "T" asks for the threads, which info tells. */
#define NUQ_ARGS_laspf(T, R, I) \
  const char *uplo, const I *n, const I *nb, I *kb, T *ap, I *ipiv, T *w, const I *ldw, I *info
#define NUQ_ARGS_lahpf(T, R, I) NUQ_ARGS_laspf(T, R, I)

/* Eigenvalues and eigenvectors of a tridiagonal matrix, from those of its halves. */
#define NUQ_ARGS_laed0(T, R, I)                                                                                             \
  const I *icompq, const I *qsiz, const I *n, T *d, T *e, T *q, const I *ldq, T *qstore, const I *ldqs, T *work, I *iwork, \
      I *info
#define NUQ_ARGS_complex_laed0(T, R, I)                                                                                  \
  const I *qsiz, const I *n, R *d, R *e, T *q, const I *ldq, T *qstore, const I *ldqs, R *rwork, I *iwork, I *info
#define NUQ_ARGS_laed2(T, R, I)                                                                                             \
  I *k, const I *n, const I *n1, T *d, T *q, const I *ldq, I *indxq, T *rho, T *z, T *dlamda, T *w, T *q2, I *indx, I *indxc, \
      I *indxp, I *coltyp, I *info
#define NUQ_ARGS_laed3(T, R, I)                                                                                              \
  const I *k, const I *n, const I *n1, T *d, T *q, const I *ldq, const T *rho, T *dlamda, const T *q2, const I *indx,       \
      const I *ctot, T *w, T *s, I *info

/* Eigenvectors of a tridiagonal matrix for given eigenvalues. */
#define NUQ_ARGS_stein(T, R, I)                                                                                              \
  const I *n, const T *d, const T *e, const I *m, const T *w, const I *iblock, const I *isplit, T *z, const I *ldz, T *work, \
      I *iwork, I *ifail, I *info
/* k sequences of rotations, one after the other: cosines and sines stand side by side in 2k columns. */
#define NUQ_ARGS_lasr3(T, R, I)                                                                                               \
  const char *side, const char *pivot, const char *direct, const I *m, const I *n, const I *k, const T *cs, const I *ldcs, T *a, \
      const I *lda, T *work, const I *lwork, I *info

#define NUQ_ARGS_spffrt2(T, R, I) T *ap, const I *n, const I *nfact, T *work, T *work2
#define NUQ_ARGS_spffrtx(T, R, I) NUQ_ARGS_spffrt2(T, R, I)

/* Many small matrices in the compact layout of nuq/blas.h, everything by value. Work arrays and tau hold real numbers too. */
#define NUQ_ARGS_getrfnp_compact(T, R, I) int layout, I m, I n, R *a, I lda, I *info, int format, I count
#define NUQ_ARGS_getrinp_compact(T, R, I) int layout, I n, R *a, I lda, R *work, I lwork, I *info, int format, I count
#define NUQ_ARGS_potrf_compact(T, R, I) int layout, int uplo, I n, R *a, I lda, I *info, int format, I count
#define NUQ_ARGS_geqrf_compact(T, R, I) \
  int layout, I m, I n, R *a, I lda, R *tau, R *work, I lwork, I *info, int format, I count

#endif
