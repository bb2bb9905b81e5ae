#pragma once

#include <nuq/export.h>

#include "blas/scalar.hpp"

// Steps that other programs may call, for numbers T and integers I; kernels.def has the names. Positions, row starts and
// index maps have 64 bits in every build. Functions for whole panels take numbers by value, the others everything by address.
// Pivots are chosen as Bunch and Kaufman do where `pivoting` is 0, else from the diagonal; of an unsymmetric matrix 0 exchanges
// the columns too.
namespace nuq::solver::entry {

using std::int64_t;

// Adds to the three counts. failed: 0, or the column of the panel that isn't positive, from 1.
template <class T, class I>
void factor_block(const void* barrier, const void* unused, int64_t team_size, int64_t team_thread, int64_t width,
                  int64_t height, T* l, T* u, T* work, I* column_pivots, I* pivots, I* replaced, I* negative, I* positive,
                  I pivoting, I factor_kind, I unsymmetric, I conj_sign, I* failed, I keeps_diagonal, T* diagonal,
                  T* diagonal_block, real_of<T> smallest_pivot);

// `rows`, `l` and `u` are the source's from its first row inside the target on; `all_l` is where its column starts lead. What
// the caller has found out about the update isn't needed.
template <class T, class I>
void update_block(const void* barrier, const void* unused, int64_t team_size, int64_t team_thread, I half_length, int64_t count,
                  int64_t source_columns, int64_t target_first, int64_t target_last, int64_t source_first,
                  const int64_t* column_start, const int64_t* u_column_start, const I* rows, const int64_t* map,
                  int64_t* places, const T* l, const T* all_l, T* target_l, T* all_target_l, T* work, I length, const I* pivots,
                  I pivoting, I factor_kind, I unsymmetric, const T* u, T* target_u, T* all_target_u, I conj_sign, I* error,
                  I block_size, I update_case, I inside);

// Blocks that differ in size.
template <class T, class I>
void update_varying_block(const void* barrier, const void* unused, int64_t team_size, int64_t team_thread, I half_length,
                          int64_t count, int64_t source_columns, int64_t target_first, int64_t target_last,
                          int64_t source_first, const int64_t* column_start, const int64_t* u_column_start, const I* rows,
                          const int64_t* map, int64_t* places, const T* l, const T* all_l, T* target_l, T* all_target_l,
                          T* work, I length, const I* pivots, I pivoting, I factor_kind, I unsymmetric, const T* u, T* target_u,
                          T* all_target_u, I conj_sign, I* error, I block_size, I update_case, I inside,
                          const int64_t* value_start, const int64_t* source_offset, const int64_t* scalar_start,
                          const I* column_supernode, const int64_t* row_start, const I* all_rows, I inside_width,
                          const int64_t* target_offset);

// Factors of a diagonal block, its triangle "L". info: 0, or -2 without memory. The counts are set.
template <class T, class I>
void factor_bunch_kaufman(const char* uplo, const I* n, T* a, const I* lda, I* pivots, I* replaced, I* negative, I* positive,
                          const real_of<T>* smallest_pivot, I* info, int length);
template <class T, class I>
void factor_bunch_kaufman_hermitian(const char* uplo, const I* n, T* a, const I* lda, I* pivots, I* replaced, I* negative,
                                    I* positive, const real_of<T>* smallest_pivot, I* info, int length);
// Of a whole block, symmetric or Hermitian: L stays below the diagonal, D on it, D times the transposed L above.
template <class T, class I>
void factor_from_diagonal(const I* m, const I* n, T* a, const I* lda, I* pivots, I* replaced, I* negative, I* positive,
                          const real_of<T>* smallest_pivot, const T* diagonal, const I* keeps_diagonal, I* info);
// All threads may hand over one `replaced`, to which it adds. With `keeps_pivots` 1, `pivots` gets what stands in `block` where
// the pivots came from: another matrix's, without scale factors perhaps, whose columns lie n apart.
template <class T, class I>
void factor_with_all_exchanges(const I* n, T* a, const I* lda, I* rows, I* columns, I* replaced,
                               const real_of<T>* smallest_pivot, T* pivots, const T* block, const I* keeps_pivots, I* info);

// LAPACK's solve with such a block, cut in three: L and the exchanges, D, L transposed and the exchanges undone. The step with
// D also takes D alone, with leading dimension 1: two numbers a column, the diagonal and what stands below.
template <class T, class I>
void forward(const char* uplo, const I* n, const I* columns, const T* a, const I* lda, const I* pivots, T* x, const I* ldx,
             I* unused, int length);
template <class T, class I>
void forward_and_divide(const char* uplo, const I* n, const I* columns, const T* a, const I* lda, const I* pivots, T* x,
                        const I* ldx, I* unused, int length);
template <class T, class I>
void forward_and_divide_hermitian(const char* uplo, const I* n, const I* columns, const T* a, const I* lda, const I* pivots,
                                  T* x, const I* ldx, I* unused, int length);
template <class T, class I>
void divide(const char* uplo, const I* n, const I* columns, const T* a, const I* lda, const I* pivots, T* x, const I* ldx,
            I* unused, int length);
template <class T, class I>
void divide_hermitian(const char* uplo, const I* n, const I* columns, const T* a, const I* lda, const I* pivots, T* x,
                      const I* ldx, I* unused, int length);
template <class T, class I>
void backward(const char* uplo, const I* n, const I* columns, const T* a, const I* lda, const I* pivots, T* x, const I* ldx,
              I* unused, int length);
template <class T, class I>
void backward_hermitian(const char* uplo, const I* n, const I* columns, const T* a, const I* lda, const I* pivots, T* x,
                        const I* ldx, I* unused, int length);

// Exchanges as laswp makes them with entries 1 to n - 1: of n rows, last first, or of n columns.
template <class T, class I>
void undo_exchanges(const I* columns, const I* n, T* x, const I* ldx, const I* pivots);
template <class T, class I>
void exchange_block_columns(const I* rows, const I* n, T* a, const I* lda, const I* pivots);
// Between two steps of a solve vectors stand in natural order. The flags tell whether the steps before and after run too.
template <class T, class I>
void exchange_between_steps(const I* pivoting, const I* ran_before, const I* runs_after, const I* count, const I* first_column,
                            const I* pivots, T* x);

// mode -1 opens the report.
template <class T, class I>
void print_percentage(const std::int32_t* mode, const std::int32_t* percentage);

// The place of each row in a list, from 1; or -1 minus the place from 0.
template <class, class I>
void place_rows(const I* count, const I* rows, int64_t* map);
template <class, class I>
void place_rows_backwards(int64_t count, const I* rows, int64_t* map);
template <class, class I>
void sort_both(const I* count, I* keys, I* others, I*, I*);

// The supernodes that the threads from `start` on share at a level of the dissection. Answers 0, or -1 for a wrong level.
template <class, class I>
I find_group_range(I* first, I* last, const I* tree, const I* start, const I* leaves, const I* level, const I* levels);
// Shares the panels out to processes, or to groups of threads: `shares` and `ranks` as in process_shares.hpp.
template <class, class I>
void share_out_panels(const I*, const I* leaves_but_one, const I*, const I* processes, I* shares, const I* separators,
                      const I* levels, const I*, I* status, const int64_t* column_start, const I* first_column, const I* tree,
                      const I* threads, I* ranks, const I*, const I*, const void*, const void*, const I* column_supernode,
                      const I*, const I*);
template <class, class I>
void revise_shares(const std::int32_t* processes, const I* levels, I* shares, const I* tree);
// The process that has a panel at one of the levels from `level`, which then says where, to `last_level`; or -1.
template <class, class I>
int64_t find_owner(const I* panel, const I* shares, const std::int32_t* processes, I* level, const I* last_level,
                   const I* levels);
template <class, class I>
I power(I base, I exponent);

}  // namespace nuq::solver::entry

extern "C" {
#define K(name, function, T, I) NUQ_VISIBLE decltype(nuq::solver::entry::function<T, I>) name;
#include "platform/core/solver/exports/kernels.def"
#undef K
}
