/* Products and triangular solves with one sparse matrix in the caller's own arrays, by address like the BLAS:
 *
 *   nuq_spblas_nuq_dcsrmv("N", &rows, &columns, &alpha, "GLNC", values, indices, starts, starts + 1, x, &beta, y);
 *
 * names the element type (s, d, c, z), the storage (csr, csc, coo, dia, bsr, sky) and the routine:
 *   mv, mm   y := alpha * op(A) * x + beta * y, with a vector or with a matrix of n columns; beta 0 doesn't read y
 *   sv, sm   op(A) * y = alpha * x
 * `operation` is N (A as it is), T (transposed) or C (transposed and conjugated). `descriptor` has four letters:
 *   [0] G general, S symmetric, H Hermitian, A antisymmetric, T triangular, D diagonal; solves know T and D only
 *   [1] L or U: the triangle that counts         [2] N or U: the diagonal as stored, or ones
 *   [3] C: indices count from 0, and dense matrices stand by rows; F: from 1, and by columns. DIA and skyline have only F.
 * The simplified gemv, symv and trsv take a square matrix, no factors, and one pointer of m + 1 entries where the others take
 * starts and ends. Their indices count from 1, or from 0 under the names with cspblas_.
 *
 * Complex matrices aren't conjugated everywhere. C means T in all routines of skyline matrices, where also H means S, and for
 * block matrices (bsr) in solves, in simplified routines and in products of the kinds T, A and D.
 *
 * Letters may be small. Nothing is checked and no error reported: letters that aren't listed take defaults.
 *
 * All names have a twin for 32-bit integers, nuq_spblas_lp64_nuq_... Converters between the storages stand at the end. */
#ifndef NUQ_SPARSE_BLAS_H
#define NUQ_SPARSE_BLAS_H

#include <nuq/export.h>
#include <nuq/types.h>

/* The arrays of each storage. A bsr matrix consists of square blocks of order lb; m and k count its blocks. */
#define NUQ_SPBLAS_STORED_csr(T, I) const T *values, const I *indices, const I *starts, const I *ends
#define NUQ_SPBLAS_STORED_csc NUQ_SPBLAS_STORED_csr
#define NUQ_SPBLAS_STORED_bsr NUQ_SPBLAS_STORED_csr
#define NUQ_SPBLAS_STORED_coo(T, I) const T *values, const I *rows, const I *columns, const I *nonzeros
#define NUQ_SPBLAS_STORED_dia(T, I) const T *values, const I *ld, const I *distances, const I *diagonals
#define NUQ_SPBLAS_STORED_sky(T, I) const T *values, const I *pointers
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
#define NUQ_SPBLAS_BLOCK_bsr(I) const I *lb,

#define NUQ_SPBLAS_ARGS_mv(T, I, storage)                                                                              \
  const char *operation, const I *m, const I *k, NUQ_SPBLAS_BLOCK_##storage(I) const T *alpha, const char *descriptor, \
      NUQ_SPBLAS_STORED_##storage(T, I), const T *x, const T *beta, T *y
#define NUQ_SPBLAS_ARGS_mm(T, I, storage)                                                                  \
  const char *operation, const I *m, const I *n, const I *k, NUQ_SPBLAS_BLOCK_##storage(I) const T *alpha, \
      const char *descriptor, NUQ_SPBLAS_STORED_##storage(T, I), const T *b, const I *ldb, const T *beta, T *c, const I *ldc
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

/* X(name, routine, T, I, storage) for the routines with a descriptor, S(name, routine, T, I, storage, base) for the others. */
#define NUQ_SPBLAS_DESCRIBED(X, name, T, I, storage) \
  X(name##storage##mv, mv, T, I, storage)            \
  X(name##storage##mm, mm, T, I, storage)            \
  X(name##storage##sv, sv, T, I, storage)            \
  X(name##storage##sm, sm, T, I, storage)
#define NUQ_SPBLAS_SIMPLIFIED(S, name, T, I, storage, base) \
  S(name##storage##gemv, gemv, T, I, storage, base)         \
  S(name##storage##symv, symv, T, I, storage, base)         \
  S(name##storage##trsv, trsv, T, I, storage, base)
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
#define NUQ_SPBLAS_ROUTINES(X, S, t, T)                                                 \
  NUQ_SPBLAS_STORAGES(X, S, nuq_spblas_nuq_##t, nuq_spblas_nuq_cspblas_##t, T, int64_t) \
  NUQ_SPBLAS_STORAGES(X, S, nuq_spblas_lp64_nuq_##t, nuq_spblas_lp64_nuq_cspblas_##t, T, int32_t)

#define NUQ_SPBLAS_DECLARE(name, routine, T, I, storage) NUQ_VISIBLE void name(NUQ_SPBLAS_ARGS_##routine(T, I, storage));
#define NUQ_SPBLAS_DECLARE_SIMPLE(name, routine, T, I, storage, base) NUQ_SPBLAS_DECLARE(name, routine, T, I, storage)

NUQ_EXTERN_C_BEGIN
NUQ_SPBLAS_ROUTINES(NUQ_SPBLAS_DECLARE, NUQ_SPBLAS_DECLARE_SIMPLE, s, float)
NUQ_SPBLAS_ROUTINES(NUQ_SPBLAS_DECLARE, NUQ_SPBLAS_DECLARE_SIMPLE, d, double)
NUQ_SPBLAS_ROUTINES(NUQ_SPBLAS_DECLARE, NUQ_SPBLAS_DECLARE_SIMPLE, c, nuq_cfloat)
NUQ_SPBLAS_ROUTINES(NUQ_SPBLAS_DECLARE, NUQ_SPBLAS_DECLARE_SIMPLE, z, nuq_cdouble)

/* Converters between CSR, with values a, indices ja and one pointer ia of m + 1 elements, and the storage in their names; the
 * matrix is square, but for dense ones. `job` has six integers:
 *   [0] 0: from the first storage of the name to the second; 1: back
 *   [1] base of CSR's indices    [2] base of the other's indices    [4] how many elements new arrays have room for
 * [3] and [5] are the converter's own:
 *   csrcoo  [5] to coo: 3 for all arrays, 2 without values, 1 for the rows alone. [0] 2: back, with sorted rows and repeated
 *           entries added up
 *   csrcsc  [5] 1: with values
 *   csrbsr  blocks of order lb begin `stride` elements apart; both storages have the base [1]; [2] 0: blocks by rows, 1: by
 *           columns. To bsr first with [5] -1, for the pointers alone, of which pointers[0] tells the number of blocks; then
 *           with 1, for the rest. Back, where m counts rows of blocks, with [5] 1: values too, and [3] 1: without zeros
 *   csrdia  [5] 1: finds all diagonals that have entries. `diagonals` says for how many there is room, then how many there are.
 *           0: the caller names some, and other entries become the CSR matrix `rest`, unless rest_ia is null
 *   csrsky  [3] 0: lower triangle, 1: upper one
 *   dnscsr  a dense matrix of m rows and n columns, by rows for base 0 and by columns for base 1
 * Zeros of diagonals, skylines and dense matrices are left out of CSR. `status` becomes 0; 1: there is no room for the result;
 * 2: entries had no place in it, or [5] isn't listed; -1: no memory. csrbsr has 2 for missing memory and 3 for wrong sizes. */
#define NUQ_SPBLAS_CONVERTERS(name, T, I)                                                                                  \
  NUQ_VISIBLE void name##csrcoo(const I* job, const I* m, T* a, I* ja, I* ia, I* nonzeros, T* values, I* rows, I* columns, \
                                I* status);                                                                                \
  NUQ_VISIBLE void name##csrcsc(const I* job, const I* m, T* a, I* ja, I* ia, T* values, I* rows, I* pointers, I* status); \
  NUQ_VISIBLE void name##csrbsr(const I* job, const I* m, const I* lb, const I* stride, T* a, I* ja, I* ia, T* values,     \
                                I* columns, I* pointers, I* status);                                                       \
  NUQ_VISIBLE void name##csrdia(const I* job, const I* m, T* a, I* ja, I* ia, T* values, const I* ld, I* distances,        \
                                I* diagonals, T* rest_a, I* rest_ja, I* rest_ia, I* status);                               \
  NUQ_VISIBLE void name##csrsky(const I* job, const I* m, T* a, I* ja, I* ia, T* values, I* pointers, I* status);          \
  NUQ_VISIBLE void name##dnscsr(const I* job, const I* m, const I* n, T* dense, const I* ld, T* a, I* ja, I* ia, I* status);
#define NUQ_SPBLAS_CONVERTERS_OF(t, T)                  \
  NUQ_SPBLAS_CONVERTERS(nuq_spblas_nuq_##t, T, int64_t) \
  NUQ_SPBLAS_CONVERTERS(nuq_spblas_lp64_nuq_##t, T, int32_t)
NUQ_SPBLAS_CONVERTERS_OF(s, float)
NUQ_SPBLAS_CONVERTERS_OF(d, double)
NUQ_SPBLAS_CONVERTERS_OF(c, nuq_cfloat)
NUQ_SPBLAS_CONVERTERS_OF(z, nuq_cdouble)
NUQ_EXTERN_C_END

#endif
