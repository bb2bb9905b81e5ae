/*
 * Spells the parameter lists of the exported routines and enumerates their names, so that whoever
 * passes the macros X and S gets one expansion for each routine. NUQ_SPBLAS_ROUTINES goes through
 * the two integer widths, and below it come the storages and then the operations. The storage
 * travels down as a bare token, which is pasted both into the routine's name and into the names of
 * the macros that give its arrays. A new storage therefore needs its STORED and BLOCK macros, and
 * a SIMPLY one if it is to have routines without a descriptor.
 */
#pragma once

// What the exported routines take, and all their names: those of an element type are defined and tested together.

// The arrays of each storage. A bsr matrix consists of square blocks of order lb; m and k count its blocks.
#define NUQ_SPBLAS_STORED_csr(T, I) const T *values, const I *indices, const I *starts, const I *ends
// An alias without parameters: it becomes the name of the csr macro, which then takes the
// parentheses that follow as its arguments.
#define NUQ_SPBLAS_STORED_csc NUQ_SPBLAS_STORED_csr
#define NUQ_SPBLAS_STORED_bsr NUQ_SPBLAS_STORED_csr
#define NUQ_SPBLAS_STORED_coo(T, I) const T *values, const I *rows, const I *columns, const I *nonzeros
#define NUQ_SPBLAS_STORED_dia(T, I) const T *values, const I *ld, const I *distances, const I *diagonals
#define NUQ_SPBLAS_STORED_sky(T, I) const T *values, const I *pointers
// One array of pointers serves for starts and ends here, and it stands before the indices, not
// behind them as above.
#define NUQ_SPBLAS_SIMPLY_csr(T, I) const T *values, const I *pointers, const I *indices
#define NUQ_SPBLAS_SIMPLY_csc NUQ_SPBLAS_SIMPLY_csr
#define NUQ_SPBLAS_SIMPLY_bsr NUQ_SPBLAS_SIMPLY_csr
#define NUQ_SPBLAS_SIMPLY_coo NUQ_SPBLAS_STORED_coo
#define NUQ_SPBLAS_SIMPLY_dia NUQ_SPBLAS_STORED_dia
#define NUQ_SPBLAS_BLOCK_csr(I)
#define NUQ_SPBLAS_BLOCK_csc(I)
#define NUQ_SPBLAS_BLOCK_coo(I)
#define NUQ_SPBLAS_BLOCK_dia(I)
#define NUQ_SPBLAS_BLOCK_sky(I)
// Brings its own comma, so that the lists below can insert it before the next parameter and the
// empty ones leave no stray comma.
#define NUQ_SPBLAS_BLOCK_bsr(I) const I *lb,

#define NUQ_SPBLAS_ARGS_mv(T, I, storage)                                                                              \
  const char *operation, const I *m, const I *k, NUQ_SPBLAS_BLOCK_##storage(I) const T *alpha, const char *descriptor, \
      NUQ_SPBLAS_STORED_##storage(T, I), const T *x, const T *beta, T *y
#define NUQ_SPBLAS_ARGS_mm(T, I, storage)                                                                  \
  const char *operation, const I *m, const I *n, const I *k, NUQ_SPBLAS_BLOCK_##storage(I) const T *alpha, \
      const char *descriptor, NUQ_SPBLAS_STORED_##storage(T, I), const T *b, const I *ldb, const T *beta, T *c, const I *ldc
// A triangular matrix is square, so m is its only order, and no beta mixes in the old output.
#define NUQ_SPBLAS_ARGS_sv(T, I, storage)                                                                  \
  const char *operation, const I *m, NUQ_SPBLAS_BLOCK_##storage(I) const T *alpha, const char *descriptor, \
      NUQ_SPBLAS_STORED_##storage(T, I), const T *x, T *y
#define NUQ_SPBLAS_ARGS_sm(T, I, storage)                                                                              \
  const char *operation, const I *m, const I *n, NUQ_SPBLAS_BLOCK_##storage(I) const T *alpha, const char *descriptor, \
      NUQ_SPBLAS_STORED_##storage(T, I), const T *b, const I *ldb, T *c, const I *ldc
#define NUQ_SPBLAS_ARGS_gemv(T, I, storage) \
  const char *operation, const I *m, NUQ_SPBLAS_BLOCK_##storage(I) NUQ_SPBLAS_SIMPLY_##storage(T, I), const T *x, T *y
#define NUQ_SPBLAS_ARGS_symv(T, I, storage) \
  const char *triangle, const I *m, NUQ_SPBLAS_BLOCK_##storage(I) NUQ_SPBLAS_SIMPLY_##storage(T, I), const T *x, T *y
#define NUQ_SPBLAS_ARGS_trsv(T, I, storage)                                      \
  const char *triangle, const char *operation, const char *diagonal, const I *m, \
      NUQ_SPBLAS_BLOCK_##storage(I) NUQ_SPBLAS_SIMPLY_##storage(T, I), const T *x, T *y

// X(name, routine, T, I, storage) for the routines with a descriptor, S(name, routine, T, I, storage, base) for the others.
#define NUQ_SPBLAS_DESCRIBED(X, name, T, I, storage) \
  X(name##storage##mv, mv, T, I, storage)            \
  X(name##storage##mm, mm, T, I, storage)            \
  X(name##storage##sv, sv, T, I, storage)            \
  X(name##storage##sm, sm, T, I, storage)
// These have no descriptor to tell the base of the indices, so S gets it as a number.
#define NUQ_SPBLAS_SIMPLIFIED(S, name, T, I, storage, base) \
  S(name##storage##gemv, gemv, T, I, storage, base)         \
  S(name##storage##symv, symv, T, I, storage, base)         \
  S(name##storage##trsv, trsv, T, I, storage, base)
// Gives 6 storages times 4 described routines and 9 times 3 simplified ones, 51 names in all. Sky
// has no simplified routines and dia no zero-based ones.
#define NUQ_SPBLAS_STORAGES(X, S, name, zero_based, T, I) \
  NUQ_SPBLAS_DESCRIBED(X, name, T, I, csr)                \
  NUQ_SPBLAS_DESCRIBED(X, name, T, I, csc)                \
  NUQ_SPBLAS_DESCRIBED(X, name, T, I, coo)                \
  NUQ_SPBLAS_DESCRIBED(X, name, T, I, dia)                \
  NUQ_SPBLAS_DESCRIBED(X, name, T, I, bsr)                \
  NUQ_SPBLAS_DESCRIBED(X, name, T, I, sky)                \
  NUQ_SPBLAS_SIMPLIFIED(S, name, T, I, csr, 1)            \
  NUQ_SPBLAS_SIMPLIFIED(S, name, T, I, csc, 1)            \
  NUQ_SPBLAS_SIMPLIFIED(S, name, T, I, coo, 1)            \
  NUQ_SPBLAS_SIMPLIFIED(S, name, T, I, dia, 1)            \
  NUQ_SPBLAS_SIMPLIFIED(S, name, T, I, bsr, 1)            \
  NUQ_SPBLAS_SIMPLIFIED(S, zero_based, T, I, csr, 0)      \
  NUQ_SPBLAS_SIMPLIFIED(S, zero_based, T, I, csc, 0)      \
  NUQ_SPBLAS_SIMPLIFIED(S, zero_based, T, I, coo, 0)      \
  NUQ_SPBLAS_SIMPLIFIED(S, zero_based, T, I, bsr, 0)
// An operand of ## isn't expanded, so t must arrive as the letter itself, not as a macro that
// stands for it. With s, the lp64 line makes nuq_spblas_lp64_nuq_scsrmv, which takes int32_t.
#define NUQ_SPBLAS_ROUTINES(X, S, t, T)                                                 \
  NUQ_SPBLAS_STORAGES(X, S, nuq_spblas_nuq_##t, nuq_spblas_nuq_cspblas_##t, T, int64_t) \
  NUQ_SPBLAS_STORAGES(X, S, nuq_spblas_lp64_nuq_##t, nuq_spblas_lp64_nuq_cspblas_##t, T, int32_t)
