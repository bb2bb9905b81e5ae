/* Argument lists of the BLAS routines, in the classic order, all by address. T is the element type, R the real type of its
 * parts, I the integer. The declarations for callers, the definitions and the 32-bit-integer twins are all made from these. */
#ifndef NUQ_BLAS_ARGUMENTS_H
#define NUQ_BLAS_ARGUMENTS_H

/* Each macro turns three type names into the parameter list of a routine, without the parentheses,
   return type or function name, which the place of use supplies. Because the text is bare, one
   list can stand for another or be lengthened: trsv reuses trmv, and the lists with letter lengths
   append to existing ones. A change to a list therefore reaches its aliases and extensions too.
   `const` marks what a routine reads, and a pointer without it marks what it writes. The order is
   a binary contract: most arguments are plain addresses, so a swap of two with the same type
   compiles without complaint. */
#define NUQ_ARGS_asum(T, R, I) const I *n, const T *x, const I *incx
#define NUQ_ARGS_nrm2(T, R, I) const I *n, const T *x, const I *incx
#define NUQ_ARGS_iamax(T, R, I) const I *n, const T *x, const I *incx
#define NUQ_ARGS_iamin(T, R, I) const I *n, const T *x, const I *incx
#define NUQ_ARGS_scal(T, R, I) const I *n, const T *alpha, T *x, const I *incx
/* With a complex T the factor is still a single real number. For T of two doubles, alpha points at
   8 bytes, not 16, so it must not be read as a T. */
#define NUQ_ARGS_real_scal(T, R, I) const I *n, const R *alpha, T *x, const I *incx
#define NUQ_ARGS_dot(T, R, I) const I *n, const T *x, const I *incx, const T *y, const I *incy
/* sb is a scalar added to the dot product, not a vector, so it has no increment. */
#define NUQ_ARGS_sdsdot(T, R, I) const I *n, const T *sb, const T *x, const I *incx, const T *y, const I *incy
/* The product leaves through `result`, ahead of the usual arguments, whereas the dot list has no
   such place and leaves the value to the function's return. */
#define NUQ_ARGS_dotc(T, R, I) T *result, const I *n, const T *x, const I *incx, const T *y, const I *incy
#define NUQ_ARGS_dotu(T, R, I) T *result, const I *n, const T *x, const I *incx, const T *y, const I *incy
#define NUQ_ARGS_copy(T, R, I) const I *n, const T *x, const I *incx, T *y, const I *incy
#define NUQ_ARGS_swap(T, R, I) const I *n, T *x, const I *incx, T *y, const I *incy
#define NUQ_ARGS_axpy(T, R, I) const I *n, const T *alpha, const T *x, const I *incx, T *y, const I *incy
#define NUQ_ARGS_axpby(T, R, I) const I *n, const T *alpha, const T *x, const I *incx, const T *beta, T *y, const I *incy
/* c is real even when s is complex. In the next list both are real, so with complex T the two
   differ in how many bytes s covers. */
#define NUQ_ARGS_rot(T, R, I) const I *n, T *x, const I *incx, T *y, const I *incy, const R *c, const T *s
#define NUQ_ARGS_real_rot(T, R, I) const I *n, T *x, const I *incx, T *y, const I *incy, const R *c, const R *s
/* param holds five elements: a flag, then the 2 by 2 matrix column by column. The flag decides
   which entries are read and which are implied: -1 reads all four, 0 takes the diagonal as ones,
   and -2 means the identity. */
#define NUQ_ARGS_rotm(T, R, I) const I *n, T *x, const I *incx, T *y, const I *incy, const T *param
/* Lengths, increments and counts of the groups are 32-bit integers when `narrow` isn't 0, 64-bit ones otherwise. */
#define NUQ_ARGS_axpy_batch(T, R, I)                                                                             \
  const void *n_array, const T *alpha_array, const T *const *x_array, const void *incx_array, T *const *y_array, \
      const void *incy_array, const void *group_count, const void *group_size_array, int narrow
/* Problem i starts i strides after the first. With stridex 100, the third x begins at element 200.
   One n, alpha and increment serve the whole batch. */
#define NUQ_ARGS_axpy_batch_strided(T, R, I)                                                                      \
  const I *n, const T *alpha, const T *x, const I *incx, const I *stridex, T *y, const I *incy, const I *stridey, \
      const I *batch_size

#define NUQ_ARGS_ger(T, R, I) \
  const I *m, const I *n, const T *alpha, const T *x, const I *incx, const T *y, const I *incy, T *a, const I *lda
/* This is the gemm list without k, with vectors and their increments in place of the two matrices
   and their leading dimensions. */
#define NUQ_ARGS_gemmger(T, R, I)                                                                                        \
  const char *transa, const char *transb, const I *m, const I *n, const T *alpha, const T *x, const I *incx, const T *y, \
      const I *incy, const T *beta, T *c, const I *ldc
/* m and n describe A as stored, so trans decides the vector lengths. With m = 3 and n = 2, 'N'
   reads 2 elements of x and updates 3 of y, while 'T' reads 3 and updates 2. */
#define NUQ_ARGS_gemv(T, R, I)                                                                                    \
  const char *trans, const I *m, const I *n, const T *alpha, const T *a, const I *lda, const T *x, const I *incx, \
      const T *beta, T *y, const I *incy
#define NUQ_ARGS_symv(T, R, I)                                                                                            \
  const char *uplo, const I *n, const T *alpha, const T *a, const I *lda, const T *x, const I *incx, const T *beta, T *y, \
      const I *incy
#define NUQ_ARGS_syr(T, R, I) const char *uplo, const I *n, const T *alpha, const T *x, const I *incx, T *a, const I *lda
/* alpha is real because alpha * x * x^H is Hermitian only then; a complex factor would put
   imaginary parts on the diagonal. */
#define NUQ_ARGS_her(T, R, I) const char *uplo, const I *n, const R *alpha, const T *x, const I *incx, T *a, const I *lda
#define NUQ_ARGS_syr2(T, R, I) \
  const char *uplo, const I *n, const T *alpha, const T *x, const I *incx, const T *y, const I *incy, T *a, const I *lda
/* x is both input and output, hence no y and no beta. With diag 'U' the diagonal counts as ones
   and its stored values are not used. */
#define NUQ_ARGS_trmv(T, R, I) \
  const char *uplo, const char *trans, const char *diag, const I *n, const T *a, const I *lda, T *x, const I *incx
/* x enters as the right-hand side and is overwritten by the solution. */
#define NUQ_ARGS_trsv(T, R, I) NUQ_ARGS_trmv(T, R, I)

/* m, n and k are the sizes after transposition: op(A) is m by k and op(B) is k by n. With m = 2, k
   = 4 and transa 'T', A is stored as 4 by 2, so lda must be at least 4, not 2. */
#define NUQ_ARGS_gemm(T, R, I)                                                                                          \
  const char *transa, const char *transb, const I *m, const I *n, const I *k, const T *alpha, const T *a, const I *lda, \
      const T *b, const I *ldb, const T *beta, T *c, const I *ldc
#define NUQ_ARGS_gemm3m(T, R, I) NUQ_ARGS_gemm(T, R, I)
/* Only A has real elements here, so lda counts R elements while ldb and ldc count T elements. */
#define NUQ_ARGS_mixed_gemm(T, R, I)                                                                                    \
  const char *transa, const char *transb, const I *m, const I *n, const I *k, const T *alpha, const R *a, const I *lda, \
      const T *b, const I *ldb, const T *beta, T *c, const I *ldc
/* There is no m, since C is n by n and only the triangle named by uplo is updated. */
#define NUQ_ARGS_gemmt(T, R, I)                                                                                               \
  const char *uplo, const char *transa, const char *transb, const I *n, const I *k, const T *alpha, const T *a, const I *lda, \
      const T *b, const I *ldb, const T *beta, T *c, const I *ldc
/* side fixes the order of A: m for 'L', n for 'R'. lda must be at least that order. */
#define NUQ_ARGS_symm(T, R, I)                                                                                      \
  const char *side, const char *uplo, const I *m, const I *n, const T *alpha, const T *a, const I *lda, const T *b, \
      const I *ldb, const T *beta, T *c, const I *ldc
#define NUQ_ARGS_hemm(T, R, I) NUQ_ARGS_symm(T, R, I)
#define NUQ_ARGS_syrk(T, R, I)                                                                                                \
  const char *uplo, const char *trans, const I *n, const I *k, const T *alpha, const T *a, const I *lda, const T *beta, T *c, \
      const I *ldc
/* Both scalars are real, which keeps C Hermitian. Compare her2k, where alpha may be complex
   because its second term uses the conjugate, but beta must still be real. */
#define NUQ_ARGS_herk(T, R, I)                                                                                                \
  const char *uplo, const char *trans, const I *n, const I *k, const R *alpha, const T *a, const I *lda, const R *beta, T *c, \
      const I *ldc
#define NUQ_ARGS_syr2k(T, R, I)                                                                                      \
  const char *uplo, const char *trans, const I *n, const I *k, const T *alpha, const T *a, const I *lda, const T *b, \
      const I *ldb, const T *beta, T *c, const I *ldc
#define NUQ_ARGS_her2k(T, R, I)                                                                                      \
  const char *uplo, const char *trans, const I *n, const I *k, const T *alpha, const T *a, const I *lda, const T *b, \
      const I *ldb, const R *beta, T *c, const I *ldc
/* The result replaces B, so there is no C. A is of order m for side 'L' and n for 'R'. */
#define NUQ_ARGS_trmm(T, R, I)                                                                                      \
  const char *side, const char *uplo, const char *transa, const char *diag, const I *m, const I *n, const T *alpha, \
      const T *a, const I *lda, T *b, const I *ldb
#define NUQ_ARGS_trsm(T, R, I) NUQ_ARGS_trmm(T, R, I)
/* ap comes without a leading dimension, so the position of its elements has to follow from the
   other arguments. */
#define NUQ_ARGS_ptrmm(T, R, I)                                                                                     \
  const char *side, const char *uplo, const char *transa, const char *diag, const I *m, const I *n, const T *alpha, \
      const T *ap, T *b, const I *ldb

/* Letters, sizes and scalars stand in arrays, one element a group; matrices in arrays of addresses, one a problem, group after
 * group. The integers are 32 bits wide when `narrow` isn't 0, 64 bits otherwise. */
#define NUQ_ARGS_gemm_batch(T, R, I)                                                                                        \
  const char *transa_array, const char *transb_array, const void *m_array, const void *n_array, const void *k_array,        \
      const T *alpha_array, const T *const *a_array, const void *lda_array, const T *const *b_array, const void *ldb_array, \
      const T *beta_array, T *const *c_array, const void *ldc_array, const void *group_count, const void *group_size_array, \
      int narrow
/* For group sizes 2 and 3, m_array has two entries and b_array five; the second group starts at
   b_array[2]. The integer arrays are untyped because `narrow` sets their width at run time. A
   wrong flag misreads them: on a little-endian machine the 32-bit pair 3, 4 read as one 64-bit
   number gives 17179869187. */
#define NUQ_ARGS_trsm_batch(T, R, I)                                                                                     \
  const char *side_array, const char *uplo_array, const char *transa_array, const char *diag_array, const void *m_array, \
      const void *n_array, const T *alpha_array, const T *const *a_array, const void *lda_array, T *const *b_array,      \
      const void *ldb_array, const void *group_count, const void *group_size_array, int narrow
/* Strides count elements. */
#define NUQ_ARGS_gemm_batch_strided(T, R, I)                                                                             \
  const char *transa, const char *transb, const I *m, const I *n, const I *k, const T *alpha, const T *a, const I *lda,  \
      const I *stridea, const T *b, const I *ldb, const I *strideb, const T *beta, T *c, const I *ldc, const I *stridec, \
      const I *batch_size

/* Compact layout: everything by value, but the scalars of complex routines. S is the scalar's type. */
#define NUQ_ARGS_gepack_compact(T, R, I) \
  int layout, I rows, I columns, const R *const *a, I lda, R *packed, I ld_packed, int format, I count
/* The reverse of packing: `const` moves from the matrices to the packed buffer. Elements are typed
   R in both directions, for complex matrices too. */
#define NUQ_ARGS_geunpack_compact(T, R, I) \
  int layout, I rows, I columns, R *const *a, I lda, const R *packed, I ld_packed, int format, I count
/* S is used without a `const` or a star of its own, so a caller of the macro may pass a value type
   or a whole pointer type. */
#define NUQ_ARGS_gemm_compact(S, R, I)                                                                                   \
  int layout, int transa, int transb, I m, I n, I k, S alpha, const R *a, I lda, const R *b, I ldb, S beta, R *c, I ldc, \
      int format, I count
#define NUQ_ARGS_trsm_compact(S, R, I) \
  int layout, int side, int uplo, int transa, int diag, I m, I n, S alpha, const R *a, I lda, R *b, I ldb, int format, I count
/* Passing `const T *` as S turns `S alpha` into `const T * alpha`, so only the scalars become
   addresses; the matrices stay arrays of R. */
#define NUQ_ARGS_complex_gemm_compact(T, R, I) NUQ_ARGS_gemm_compact(const T *, R, I)
#define NUQ_ARGS_complex_trsm_compact(T, R, I) NUQ_ARGS_trsm_compact(const T *, R, I)

/* Low precision. Elements of A and B are of the types A and B; bfloat16 numbers go as 16-bit integers. `offsetc` says what the
 * offsets co belong to: F one for all of C, R one for each column, C one for each row. */
#define NUQ_ARGS_integer_gemm(A, B, I)                                                                                 \
  const char *transa, const char *transb, const char *offsetc, const I *m, const I *n, const I *k, const float *alpha, \
      const A *a, const I *lda, const A *ao, const B *b, const I *ldb, const A *bo, const float *beta, int32_t *c,     \
      const I *ldc, const int32_t *co
/* Only A and B are in low precision. The scalars and C are float, and no offsets are taken. */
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

/* Operands packed for many products. `identifier` is A or B; the packed operand holds alpha * op(X). */
#define NUQ_ARGS_gemm_pack(T, R, I)                                                                               \
  const char *identifier, const char *trans, const I *m, const I *n, const I *k, const T *alpha, const T *source, \
      const I *ld, void *packed
/* T and R go unused: source is untyped, as A and B may differ in element type. No alpha is taken,
   so unlike gemm_pack this cannot fold the scale into the packed operand. */
#define NUQ_ARGS_low_precision_pack(T, R, I)                                                                            \
  const char *identifier, const char *trans, const I *m, const I *n, const I *k, const void *source, const I *ld, \
      void *packed
/* The length of the identifier comes last and by value, while the sizes go by address. */
#define NUQ_ARGS_pack_get_size(T, R, I) \
  const char *identifier, const I *m, const I *n, const I *k, int identifier_length
/* There is no alpha, because packing has already multiplied it in; beta still applies to C here. */
#define NUQ_ARGS_gemm_compute(T, R, I)                                                                                 \
  const char *transa, const char *transb, const I *m, const I *n, const I *k, const T *a, const I *lda, const T *b,    \
      const I *ldb, const T *beta, T *c, const I *ldc

/* The kernels take the length of each letter too. */
#define NUQ_ARGS_gemm_and_lengths(T, R, I) NUQ_ARGS_gemm(T, R, I), int transa_length, int transb_length
/* Lengths follow all other arguments, by value and in the order of their letters, as Fortran
   compilers commonly pass them. */
#define NUQ_ARGS_trsm_and_lengths(T, R, I) \
  NUQ_ARGS_trsm(T, R, I), int side_length, int uplo_length, int transa_length, int diag_length

/* Three of the 32-bit-integer twins take the length of their letter too. */
#define NUQ_ARGS_gemv_and_length(T, R, I) NUQ_ARGS_gemv(T, R, I), int
/* The trailing int has no name: it holds the length's place in the call, and a function body
   cannot read it. */
#define NUQ_ARGS_syr_and_length(T, R, I) NUQ_ARGS_syr(T, R, I), int
#define NUQ_ARGS_her_and_length(T, R, I) NUQ_ARGS_her(T, R, I), int

#endif
