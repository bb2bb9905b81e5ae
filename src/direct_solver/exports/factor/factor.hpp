#pragma once

#include <nuq/export.h>

#include "blas/scalar.hpp"
#include "threading/barrier.hpp"

// Drivers of the factorisation, for numbers T and integers I; factor.def has the names. The analysis has written all structure
// arrays, the record's fields have their meaning. Positions, row starts and index maps have 64 bits in every build, numbers in
// arrays count from 1. `Places` are the four arrays of blocks that differ in size, where the driver takes them.
//
// status: 0, -13 when the caller's handler stopped the factorisation, -1 for a wrong structure or blocks that differ with a
// size above 1, or the matrix's row at which a positive definite one failed. `done` holds on entry, in its first element,
// whether the matrix's blocks stand by row. Without `map_start` the factor holds the matrix already.
namespace nuq::solver::driver {

using std::int64_t;

// schur_mode 0 or -1: none; 2: the Schur complement is factored as well. `scales` counts with factor kind 2 only.
// keeps_diagonal 1: writes the matrix's diagonal (but for LU) and the factor's, which is squared for a positive definite
// matrix.
template <class T, class I, class... Places>
struct updates_driver {
  static void run(const void*, const I* entry_column, const T* a, const I* threads, const I* n, const I* panels,
                  const int64_t* total_work, const int64_t* row_start, const I* rows, const int64_t* column_start, T* l,
                  int64_t* maps, int64_t* places, const I* work_length, T* work, const I* has_updates,
                  const int64_t* update_start, const I* column_panel, const I* first_column, I* pivots, const I* map_start,
                  const int64_t* map_target, const I* map_source, const I* permutation, const void*, const I* prints, I* status,
                  const void*, const int64_t* u_column_start, T* u, const I* u_map_start, const int64_t* u_map_target,
                  I* column_pivots, I* replaced, const real_of<T>* smallest_pivot, const real_of<T>* scaling, const I* pivoting,
                  const I* scales, I* positive, I* negative, const I* map_scale_index, I* done, const I* update_source,
                  const I* update_rows, const I* unsymmetric, const I* factor_kind, const I* conj_sign, const I* schur_mode,
                  const I* schur_size, T* schur, T* matrix_diagonal, T* factor_diagonal, const I* keeps_diagonal,
                  const I* block_size, const I* order_of_work, Places... of_blocks);
};
template <class T, class I>
using by_updates = updates_driver<T, I>;
template <class T, class I>
using by_updates_in_blocks = updates_driver<T, I, const void*, const int64_t*, const int64_t*, const int64_t*, const int64_t*>;

// Threads in groups: `tree` has the dissection's ranges, for `leaves` leaf domains. `order_of_work` gets an order in which
// drivers that take one could work on the panels, part by part of the dissection.
template <class T, class I, class... Places>
struct groups_driver {
  static void run(const void*, const I* entry_column, const T* a, const I* threads, const I* n, const I* panels,
                  const int64_t* total_work, const void*, const int64_t* row_start, const I* rows, const int64_t* column_start,
                  T* l, int64_t* maps, int64_t* places, const I* work_length, T* work, const I* has_updates,
                  const int64_t* update_start, const I* column_panel, const I* first_column, I* pivots, const I* map_start,
                  const int64_t* map_target, const I* map_source, const I* permutation, const void*, const I* tree,
                  const I* leaves, const I* prints, I* status, const void*, const int64_t* u_column_start, T* u,
                  const I* u_map_start, const int64_t* u_map_target, I* column_pivots, I* replaced,
                  const real_of<T>* smallest_pivot, const real_of<T>* scaling, const I* pivoting, const I* scales, I* positive,
                  I* negative, const I* map_scale_index, I* done, const void*, const void*, const I* update_source,
                  const I* update_rows, const I* unsymmetric, const I* factor_kind, const I* conj_sign, I* order_of_work,
                  const I* parent, const I* block_size, Places... of_blocks);
};
template <class T, class I>
using by_groups = groups_driver<T, I>;
template <class T, class I>
using by_groups_in_blocks = groups_driver<T, I, const int64_t*, const int64_t*, const int64_t*, const int64_t*>;

// What each thread of a group calls, inside a region, to factor panels `first` to `last` with the others; those before are
// factored. Buffers and counts are the thread's own; the group shares its barrier, its next panel, `done` and `error`, which
// takes the status. Of threads that form a team for single panels, only the first one works. The range's part of
// `order_of_work` is written as above.
template <class T, class I, class... Places>
struct group_thread_driver {
  static void run(int64_t, nuq_barrier* group_barrier, nuq_barrier* team_barrier, I team_thread, int64_t* panel_slots,
                  I team_size, I thread, I group, int64_t* next_panels, I n, const int64_t* row_start, const I* rows,
                  const int64_t* column_start, T* l, const int64_t* u_column_start, T* u, int64_t* map, int64_t* places,
                  I work_length, T* work, const I* has_updates, const int64_t* update_start, const I* column_panel,
                  const I* first_column, I* error, const I* update_source, const I* update_rows, I first, I last, I groups,
                  I* column_pivots, I* replaced, I* pivots, I pivoting, I* positive, I* negative, I group_size, I levels,
                  const I* ranges, I* done, I unsymmetric, I factor_kind, I conj_sign, I scales, const T* a,
                  const real_of<T>* scaling, const I* map_start, const int64_t* map_target, const I* u_map_start,
                  const int64_t* u_map_target, const I* entry_column, const I* map_source, const I* map_scale_index,
                  const I* permutation, I* order_of_work, const I* parent, I by_row, I block_size, I prints, int64_t total_work,
                  int64_t* work_done, std::int32_t* percent, Places... of_blocks, real_of<T> smallest_pivot);
};
template <class T, class I>
using group_thread = group_thread_driver<T, I>;
template <class T, class I>
using group_thread_in_blocks = group_thread_driver<T, I, const int64_t*, const int64_t*, const int64_t*, const int64_t*>;

}  // namespace nuq::solver::driver

extern "C" {
#define K(name, driver_type, T, I) NUQ_VISIBLE decltype(nuq::solver::driver::driver_type<T, I>::run) name;
#include "direct_solver/exports/factor/factor.def"
#undef K
}
