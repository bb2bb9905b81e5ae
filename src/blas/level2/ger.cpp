/*
 * Adds a multiple of an outer product to a matrix; gemmger also hands its kernel a second scalar
 * for the matrix. The plain entries get a thread count from level2_threads, the _omp ones from
 * their caller. Both end in on_column_blocks, which cuts y and the matrix at the same columns.
 * Blocks share no column, so nothing has to be merged afterwards.
 */
#include "blas/exports.hpp"
#include "blas/kernels.hpp"
#include "blas/level1/frame.hpp"
#include "blas/level2/gate.hpp"
#include "blas/split.hpp"

// Rank-1 updates: every thread updates columns of its own. The scalars are copies, since a caller's may stand in the matrix.
namespace nuq {
namespace {

// update(columns, y, a) for blocks of columns, as many as threads were asked for.
template <class T, class Update>
void on_column_blocks(index_t threads, index_t m, index_t n, const T* y, index_t incy, T* a, index_t lda,
                      const Update& update) {
  if (n < 1) return;
  if (threads <= 1) return update(&n, y, a);
  for_each_piece(threads, threads, m * n * index_t{sizeof(T)}, [&](index_t block) {
    const range columns = split::rounded_up(n, threads, block, 1);
    // More threads than columns leave blocks empty: with n = 3 and 8 threads, at least five.
    if (columns.length > 0) update(&columns.length, part_of(y, n, columns, incy), a + columns.start * lda);
  });
}

template <class T, const auto& kernel>
void rank1(index_t threads, const index_t* m, const index_t* n, const T* alpha, const T* x, const index_t* incx, const T* y,
           const index_t* incy, T* a, const index_t* lda) {
  // Neither x nor y is read then, so a NaN in them doesn't reach the matrix.
  if (*alpha == T{}) return;
  on_column_blocks(threads, *m, *n, y, *incy, a, *lda, [&, factor = *alpha](const index_t* columns, const T* y, T* a) {
    kernel(m, columns, &factor, x, incx, y, incy, a, lda);
  });
}

template <class T>
void geru_omp(index_t threads, auto... arguments) {
  rank1<T, xgeru>(threads, arguments...);
}
template <class T>
void gerc_omp(index_t threads, auto... arguments) {
  rank1<T, xgerc>(threads, arguments...);
}
template <class T>
void geru(const index_t* m, const index_t* n, auto... others) {
  // Columns decide, not rows: below 128 one thread works, and n = 200 gets at most 200 / 32 = 6.
  rank1<T, xgeru>(level2_threads<T>(level2::rank1, *n, *m * *n), m, n, others...);
}
template <class T>
void gerc(const index_t* m, const index_t* n, auto... others) {
  rank1<T, xgerc>(level2_threads<T>(level2::rank1, *n, *m * *n), m, n, others...);
}

template <class T>
void gemmger_omp(index_t threads, const char* transa, const char* transb, const index_t* m, const index_t* n, const T* alpha,
                 const T* x, const index_t* incx, const T* y, const index_t* incy, const T* beta, T* c, const index_t* ldc) {
  // A zero alpha doesn't end this one early, as rank1 does: beta must still reach the kernel.
  on_column_blocks(threads, *m, *n, y, *incy, c, *ldc,
                   [&, factor = *alpha, scale = *beta](const index_t* columns, const T* y, T* c) {
                     xgemmger(transa, transb, m, columns, &factor, x, incx, y, incy, &scale, c, ldc);
                   });
}
template <class T>
void gemmger(const char* transa, const char* transb, const index_t* m, const index_t* n, auto... others) {
  gemmger_omp<T>(level2_threads<T>(level2::rank1, *n, *m * *n), transa, transb, m, n, others...);
}

}  // namespace
}  // namespace nuq

// Conjugation changes nothing in real numbers, so one ger serves them.
NUQ_EXPORT_OMP_SD(, ger, geru)
NUQ_EXPORT_OMP_CZ(, geru, geru)
NUQ_EXPORT_OMP_CZ(, gerc, gerc)
NUQ_EXPORT_OMP_SDCZ(, gemmger, gemmger)
