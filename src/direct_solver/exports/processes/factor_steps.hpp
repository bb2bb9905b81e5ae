#pragma once

#include <nuq/export.h>

#include "blas/scalar.hpp"
#include "threading/barrier.hpp"

// The steps of a factorisation by several processes, as every thread of a process calls them inside a region, for numbers T and
// integers I; factor_steps.def has the names. Structure arrays and fields are those of the record, `shares` those of
// process_shares. Maps, work and the three counts are the thread's own. All threads of a process share the barrier, the
// counters and `error`, which gets 0, the factor's first row that isn't positive, or else a negative number. What failed in an
// earlier step counts too: `done` knows. Of threads that form a team for single panels only the first one, `member` 0, works.
//
// The process's arrays may hold only its part of the factor. Origins and places, from 1 and in blocks, tell where: place
// `origin` of the whole factor stands `place` behind the array's start. They come for the target range, for the process's
// panels of level 0, and for those of the levels above, with one more distance for each level. `Places` are the arrays of
// blocks that differ in size, where the core takes them; places in L count numbers then.
namespace nuq::solver::core_step {

using std::int64_t;

// Panels `first` to `last`, which no other process changes.
template <class T, class I, class... Places>
struct own_panels_core {
  static void run(const void*, nuq_barrier* group_barrier, const void*, I member, int64_t* slot, I team_size, I thread, I group,
                  int64_t* counters, I n, const int64_t* row_start, const I* rows, const int64_t* column_start, T* l,
                  const int64_t* u_column_start, T* u, int64_t* map, int64_t* places, I work_length, T* work,
                  const I* has_updates, const int64_t* update_start, const I* first_column, I* error, const I* update_source,
                  const I* update_rows, const I* shares, I first, I last, std::int32_t processes, I levels, I rank, I level,
                  I* column_pivots, I* replaced, I* pivots, I pivoting, I* positive, I* negative, I group_size, I* done,
                  I unsymmetric, I factor_kind, I conj_sign, int64_t leaf_l_origin, int64_t target_l_place,
                  int64_t leaf_row_origin, int64_t target_row_place, int64_t upper_row_origin, int64_t target_l_origin,
                  int64_t target_row_origin, int64_t upper_l_place, int64_t leaf_u_origin, int64_t target_u_place,
                  int64_t target_u_origin, int64_t upper_u_place, I block_size, I prints, int64_t total_work,
                  int64_t* work_done, std::int32_t* percent, Places... of_blocks, real_of<T> smallest_pivot);
};
template <class T, class I>
using own_panels = own_panels_core<T, I>;
template <class T, class I>
using own_panels_in_blocks = own_panels_core<T, I, const int64_t*, const int64_t*, const int64_t*, const I*>;

// Adds to `target_l` and `target_u` what the process's panels below `level` change in another range.
template <class T, class I, class... Places>
struct updates_core {
  static void run(const void*, nuq_barrier* group_barrier, const void*, I member, int64_t* slot, I team_size, I thread, I rank,
                  int64_t* counters, I n, const int64_t* row_start, const I* rows, const int64_t* column_start, T* l,
                  const int64_t* u_column_start, T* u, T* target_l, T* target_u, int64_t* map, int64_t* places, I work_length,
                  T* work, const I* has_updates, const int64_t* update_start, const I* first_column, I* error,
                  const I* update_source, const I* update_rows, const I* shares, I first, I last, std::int32_t processes,
                  I levels, I level, const I*, const I*, I* pivots, I pivoting, const I*, const I*, I group_size, I unsymmetric,
                  I factor_kind, I conj_sign, int64_t leaf_l_origin, int64_t target_l_place, int64_t leaf_row_origin,
                  int64_t target_row_place, int64_t upper_row_origin, int64_t target_l_origin, int64_t target_row_origin,
                  int64_t upper_l_place, const int64_t* level_l_places, int64_t leaf_u_origin, int64_t target_u_place,
                  int64_t target_u_origin, int64_t upper_u_place, const int64_t* level_u_places, I block_size,
                  Places... of_blocks);
};
template <class T, class I>
using updates_of_others = updates_core<T, I>;
template <class T, class I>
using updates_of_others_in_blocks = updates_core<T, I, const int64_t*, const int64_t*, const int64_t*, const I*>;

// Panels `first` to `last` of a node that several processes share; those of `communicator` all call it.
template <class T, class I, class... Places>
struct common_panels_core {
  static void run(const void*, nuq_barrier* group_barrier, const void*, I member, int64_t* slot, I team_size, I thread, I rank,
                  int64_t* counters, I n, const int64_t* row_start, const I* rows, const int64_t* column_start, T* l,
                  const int64_t* u_column_start, T* u, T* buffer_l, T* buffer_u, int64_t* map, int64_t* places, I work_length,
                  T* work, const void*, const void*, const I* first_column, I* error, const void*, const void*, const I* shares,
                  const I* column_panel, const int64_t* target_start, const I* target_column, const I* target_rows, I first,
                  I last, std::int32_t processes, std::int32_t group_processes, I levels, I level, I* column_pivots,
                  I* replaced, I* pivots, I pivoting, I* positive, I* negative, I group_size, I* done, I unsymmetric,
                  I factor_kind, I conj_sign, int64_t, int64_t target_l_place, int64_t leaf_row_origin,
                  int64_t target_row_place, int64_t upper_row_origin, int64_t target_l_origin, int64_t target_row_origin,
                  int64_t, const int64_t*, int64_t communicator, int64_t, int64_t target_u_place, int64_t target_u_origin,
                  int64_t, const int64_t*, I block_size, I prints, int64_t total_work, std::int32_t reporting_rank,
                  int64_t* work_done, std::int32_t* percent, Places... of_blocks, real_of<T> smallest_pivot);
};
template <class T, class I>
using panels_in_common = common_panels_core<T, I>;
template <class T, class I>
using panels_in_common_in_blocks = common_panels_core<T, I, const int64_t*, const int64_t*, const int64_t*>;

}  // namespace nuq::solver::core_step

extern "C" {
#define K(name, core, T, I) NUQ_VISIBLE decltype(nuq::solver::core_step::core<T, I>::run) name;
#include "direct_solver/exports/processes/factor_steps.def"
#undef K
}
