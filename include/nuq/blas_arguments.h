/* Argument lists of the BLAS routines, in the classic order, all by address. T is the element type, R the real type of its
 * parts, I the integer. The declarations for callers, the definitions and the 32-bit-integer twins are all made from these. */
#ifndef NUQ_BLAS_ARGUMENTS_H
#define NUQ_BLAS_ARGUMENTS_H

#define NUQ_ARGS_asum(T, R, I) const I *n, const T *x, const I *incx
#define NUQ_ARGS_nrm2(T, R, I) const I *n, const T *x, const I *incx
#define NUQ_ARGS_iamax(T, R, I) const I *n, const T *x, const I *incx
#define NUQ_ARGS_iamin(T, R, I) const I *n, const T *x, const I *incx
#define NUQ_ARGS_scal(T, R, I) const I *n, const T *alpha, T *x, const I *incx
#define NUQ_ARGS_real_scal(T, R, I) const I *n, const R *alpha, T *x, const I *incx
#define NUQ_ARGS_dot(T, R, I) const I *n, const T *x, const I *incx, const T *y, const I *incy
#define NUQ_ARGS_sdsdot(T, R, I) const I *n, const T *sb, const T *x, const I *incx, const T *y, const I *incy
#define NUQ_ARGS_dotc(T, R, I) T *result, const I *n, const T *x, const I *incx, const T *y, const I *incy
#define NUQ_ARGS_dotu(T, R, I) T *result, const I *n, const T *x, const I *incx, const T *y, const I *incy
#define NUQ_ARGS_copy(T, R, I) const I *n, const T *x, const I *incx, T *y, const I *incy
#define NUQ_ARGS_swap(T, R, I) const I *n, T *x, const I *incx, T *y, const I *incy
#define NUQ_ARGS_axpy(T, R, I) const I *n, const T *alpha, const T *x, const I *incx, T *y, const I *incy
#define NUQ_ARGS_axpby(T, R, I) const I *n, const T *alpha, const T *x, const I *incx, const T *beta, T *y, const I *incy
#define NUQ_ARGS_rot(T, R, I) const I *n, T *x, const I *incx, T *y, const I *incy, const R *c, const T *s
#define NUQ_ARGS_real_rot(T, R, I) const I *n, T *x, const I *incx, T *y, const I *incy, const R *c, const R *s
#define NUQ_ARGS_rotm(T, R, I) const I *n, T *x, const I *incx, T *y, const I *incy, const T *param
/* Lengths, increments and counts of the groups are 32-bit integers when `narrow` isn't 0, 64-bit ones otherwise. */
#define NUQ_ARGS_axpy_batch(T, R, I)                                                                             \
  const void *n_array, const T *alpha_array, const T *const *x_array, const void *incx_array, T *const *y_array, \
      const void *incy_array, const void *group_count, const void *group_size_array, int narrow
#define NUQ_ARGS_axpy_batch_strided(T, R, I)                                                                      \
  const I *n, const T *alpha, const T *x, const I *incx, const I *stridex, T *y, const I *incy, const I *stridey, \
      const I *batch_size

#define NUQ_ARGS_ger(T, R, I) \
  const I *m, const I *n, const T *alpha, const T *x, const I *incx, const T *y, const I *incy, T *a, const I *lda
#define NUQ_ARGS_gemmger(T, R, I)                                                                                        \
  const char *transa, const char *transb, const I *m, const I *n, const T *alpha, const T *x, const I *incx, const T *y, \
      const I *incy, const T *beta, T *c, const I *ldc
#define NUQ_ARGS_gemv(T, R, I)                                                                                    \
  const char *trans, const I *m, const I *n, const T *alpha, const T *a, const I *lda, const T *x, const I *incx, \
      const T *beta, T *y, const I *incy
#define NUQ_ARGS_symv(T, R, I)                                                                                            \
  const char *uplo, const I *n, const T *alpha, const T *a, const I *lda, const T *x, const I *incx, const T *beta, T *y, \
      const I *incy
#define NUQ_ARGS_syr(T, R, I) const char *uplo, const I *n, const T *alpha, const T *x, const I *incx, T *a, const I *lda
#define NUQ_ARGS_her(T, R, I) const char *uplo, const I *n, const R *alpha, const T *x, const I *incx, T *a, const I *lda
#define NUQ_ARGS_syr2(T, R, I) \
  const char *uplo, const I *n, const T *alpha, const T *x, const I *incx, const T *y, const I *incy, T *a, const I *lda
#define NUQ_ARGS_trmv(T, R, I) \
  const char *uplo, const char *trans, const char *diag, const I *n, const T *a, const I *lda, T *x, const I *incx
#define NUQ_ARGS_trsv(T, R, I) NUQ_ARGS_trmv(T, R, I)

#define NUQ_ARGS_gemm(T, R, I)                                                                                          \
  const char *transa, const char *transb, const I *m, const I *n, const I *k, const T *alpha, const T *a, const I *lda, \
      const T *b, const I *ldb, const T *beta, T *c, const I *ldc
#define NUQ_ARGS_gemm3m(T, R, I) NUQ_ARGS_gemm(T, R, I)
#define NUQ_ARGS_mixed_gemm(T, R, I)                                                                                    \
  const char *transa, const char *transb, const I *m, const I *n, const I *k, const T *alpha, const R *a, const I *lda, \
      const T *b, const I *ldb, const T *beta, T *c, const I *ldc
#define NUQ_ARGS_gemmt(T, R, I)                                                                                               \
  const char *uplo, const char *transa, const char *transb, const I *n, const I *k, const T *alpha, const T *a, const I *lda, \
      const T *b, const I *ldb, const T *beta, T *c, const I *ldc
#define NUQ_ARGS_symm(T, R, I)                                                                                      \
  const char *side, const char *uplo, const I *m, const I *n, const T *alpha, const T *a, const I *lda, const T *b, \
      const I *ldb, const T *beta, T *c, const I *ldc
#define NUQ_ARGS_hemm(T, R, I) NUQ_ARGS_symm(T, R, I)
#define NUQ_ARGS_syrk(T, R, I)                                                                                                \
  const char *uplo, const char *trans, const I *n, const I *k, const T *alpha, const T *a, const I *lda, const T *beta, T *c, \
      const I *ldc
#define NUQ_ARGS_herk(T, R, I)                                                                                                \
  const char *uplo, const char *trans, const I *n, const I *k, const R *alpha, const T *a, const I *lda, const R *beta, T *c, \
      const I *ldc
#define NUQ_ARGS_syr2k(T, R, I)                                                                                      \
  const char *uplo, const char *trans, const I *n, const I *k, const T *alpha, const T *a, const I *lda, const T *b, \
      const I *ldb, const T *beta, T *c, const I *ldc
#define NUQ_ARGS_her2k(T, R, I)                                                                                      \
  const char *uplo, const char *trans, const I *n, const I *k, const T *alpha, const T *a, const I *lda, const T *b, \
      const I *ldb, const R *beta, T *c, const I *ldc
#define NUQ_ARGS_trmm(T, R, I)                                                                                      \
  const char *side, const char *uplo, const char *transa, const char *diag, const I *m, const I *n, const T *alpha, \
      const T *a, const I *lda, T *b, const I *ldb
#define NUQ_ARGS_trsm(T, R, I) NUQ_ARGS_trmm(T, R, I)
#define NUQ_ARGS_ptrmm(T, R, I)                                                                                     \
  const char *side, const char *uplo, const char *transa, const char *diag, const I *m, const I *n, const T *alpha, \
      const T *ap, T *b, const I *ldb

/* Low precision. Elements of A and B are of the types A and B; bfloat16 numbers go as 16-bit integers. `offsetc` says what the
 * offsets co belong to: F one for all of C, R one for each column, C one for each row. */
#define NUQ_ARGS_integer_gemm(A, B, I)                                                                                 \
  const char *transa, const char *transb, const char *offsetc, const I *m, const I *n, const I *k, const float *alpha, \
      const A *a, const I *lda, const A *ao, const B *b, const I *ldb, const A *bo, const float *beta, int32_t *c,     \
      const I *ldc, const int32_t *co
#define NUQ_ARGS_bfloat16_gemm(A, B, I)                                                                                     \
  const char *transa, const char *transb, const I *m, const I *n, const I *k, const float *alpha, const A *a, const I *lda, \
      const B *b, const I *ldb, const float *beta, float *c, const I *ldc
#define NUQ_ARGS_bfloat16_gemv(A, B, I)                                                                               \
  const char *trans, const I *m, const I *n, const float *alpha, const A *a, const I *lda, const B *x, const I *incx, \
      const float *beta, float *y, const I *incy
/* y has m elements, x n. The matrix is unsigned and x signed when the operands are `swapped`, else the other way round. */
#define NUQ_ARGS_integer_gemv(A, B, I)                                                                                         \
  const char *trans, const char *offsetc, const I *m, const I *n, const float *alpha, const void *a, const I *lda,             \
      const A *ao, const void *x, const I *incx, const A *bo, const float *beta, int32_t *y, const I *incy, const int32_t *co, \
      I swapped

/* Three of the 32-bit-integer twins take the length of their letter too. */
#define NUQ_ARGS_gemv_and_length(T, R, I) NUQ_ARGS_gemv(T, R, I), int
#define NUQ_ARGS_syr_and_length(T, R, I) NUQ_ARGS_syr(T, R, I), int
#define NUQ_ARGS_her_and_length(T, R, I) NUQ_ARGS_her(T, R, I), int

#endif
