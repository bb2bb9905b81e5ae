/*
 * Runs the factorisation within one process, in three ways. Two drivers take the whole matrix,
 * start the threads through dynamic_loop or tree_groups, and write status and pivot counts at the
 * end. The third is called by threads that run already, which share a panel counter, the panel
 * states and an error word. All three build their factor_call with call_from, and read from done
 * or an argument how the matrix's blocks stand before any panel is worked on.
 */
#include "direct_solver/exports/factor/factor.hpp"

#include "direct_solver/exports/factor/arguments.hpp"
#include "direct_solver/exports/factor/tree_groups.hpp"
#include "direct_solver/factor/dynamic_loop.hpp"
#include "threading/exported_function.hpp"

namespace nuq::solver::driver {
namespace {

// False: the last columns aren't panels of their own, or not scalar ones.
template <class T, class I>
bool add_schur_part(factor_call<T, I>& call, I mode, I size, const I* column_panel, T* values) {
  if (mode == 0 || mode == -1 || size == 0) return true;
  const I first = call.order - size + 1;
  // With 10 columns and a size of 3 the part starts at column 8. A size above the order gives a
  // start below 1. Both refusals must come before column_panel is read at that start.
  if (size < 0 || first < 1) return false;
  const I panel = column_panel[first - 1];
  const blocks& shape = call.all.shape;
  // The panel has to begin exactly at the part's first column, or some of its columns would belong
  // to the rest of the matrix. The second test compares scalars with columns: columns 8 to 10 must
  // hold 3 scalars, so larger blocks are refused.
  if (call.all.first_column[panel - 1] != first || shape.before(call.order + 1) - shape.before(first) != size) return false;
  call.schur = {panel, first, size, values, mode == 2};
  // Cleared only after all checks, so a refused call leaves the caller's array as it was. The
  // product is widened first, since size squared may not fit into I.
  std::fill_n(values, position{size} * size, T(0));
  return true;
}

}  // namespace

// Prepares the call, clears the panel states, checks blocks and Schur part, then lets dynamic_loop
// factor the panels. Status is set to invalid before the checks, so that either refusal leaves
// that value. The pivot counts are written on every path.
template <class T, class I, class... Places>
void updates_driver<T, I, Places...>::run(
    const void*, const I* entry_column, const T* a, const I* threads, const I* n, const I* panels, const int64_t* total_work,
    const int64_t* row_start, const I* rows, const int64_t* column_start, T* l, int64_t* maps, int64_t* places,
    const I* work_length, T* work, const I* has_updates, const int64_t* update_start, const I* column_panel,
    const I* first_column, I* pivots, const I* map_start, const int64_t* map_target, const I* map_source, const I* permutation,
    const void*, const I* prints, I* status, const void*, const int64_t* u_column_start, T* u, const I* u_map_start,
    const int64_t* u_map_target, I* column_pivots, I* replaced, const real_of<T>* smallest_pivot, const real_of<T>* scaling,
    const I* pivoting, const I* scales, I* positive, I* negative, const I* map_scale_index, I* done, const I* update_source,
    const I* update_rows, const I* unsymmetric, const I* factor_kind, const I* conj_sign, const I* schur_mode,
    const I* schur_size, T* schur, T* matrix_diagonal, T* factor_diagonal, const I* keeps_diagonal, const I* block_size,
    const I* order_of_work, Places... of_blocks) {
  factor_call<T, I> call =
      call_from(entry_column, a, n, panels, row_start, rows, column_start, l, maps, places, work_length, work, has_updates,
                update_start, first_column, pivots, map_start, map_target, map_source, permutation, prints, u_column_start, u,
                u_map_start, u_map_target, column_pivots, smallest_pivot, scaling, pivoting, scales, map_scale_index, done,
                update_source, update_rows, unsymmetric, factor_kind, conj_sign, block_size, of_blocks...);
  // done carries an input in its first element and the panels' states later. It has to be read
  // before the fill below wipes it, and not at all without panels, when there may be no element.
  call.from.blocks_by_row = *panels > 0 && done[0] != 0;
  call.order_of_work = order_of_work;
  call.total_work = *total_work;
  // Without this flag neither array is handed on, so the caller's pointers aren't looked at.
  if (*keeps_diagonal == 1) {
    call.matrix_diagonal = matrix_diagonal;
    call.factor_diagonal = factor_diagonal;
  }
  std::fill_n(done, *panels, I(0));
  pivot_counts counts;
  *status = static_cast<I>(status::invalid);
  // The blocks are checked first: add_schur_part clears the Schur array when it agrees, which
  // shouldn't happen for a call that is refused anyway.
  if (knows_blocks(call, *block_size) && add_schur_part(call, *schur_mode, *schur_size, column_panel, schur)) {
    *status = static_cast<I>(dynamic_loop<T, I>(call).run(static_cast<int>(*threads), counts));
  }
  counts.write_to(replaced, negative, positive);
}

// Works like updates_driver, but divides the threads by the tree's halves. It has no Schur part
// and no diagonals, and it writes an order of work instead of following one.
template <class T, class I, class... Places>
void groups_driver<T, I, Places...>::run(
    const void*, const I* entry_column, const T* a, const I* threads, const I* n, const I* panels, const int64_t* total_work,
    const void*, const int64_t* row_start, const I* rows, const int64_t* column_start, T* l, int64_t* maps, int64_t* places,
    const I* work_length, T* work, const I* has_updates, const int64_t* update_start, const I*, const I* first_column,
    I* pivots, const I* map_start, const int64_t* map_target, const I* map_source, const I* permutation, const void*,
    const I* tree, const I* leaves, const I* prints, I* status, const void*, const int64_t* u_column_start, T* u,
    const I* u_map_start, const int64_t* u_map_target, I* column_pivots, I* replaced, const real_of<T>* smallest_pivot,
    const real_of<T>* scaling, const I* pivoting, const I* scales, I* positive, I* negative, const I* map_scale_index, I* done,
    const void*, const void*, const I* update_source, const I* update_rows, const I* unsymmetric, const I* factor_kind,
    const I* conj_sign, I* order_of_work, const I* parent, const I* block_size, Places... of_blocks) {
  factor_call<T, I> call =
      call_from(entry_column, a, n, panels, row_start, rows, column_start, l, maps, places, work_length, work, has_updates,
                update_start, first_column, pivots, map_start, map_target, map_source, permutation, prints, u_column_start, u,
                u_map_start, u_map_target, column_pivots, smallest_pivot, scaling, pivoting, scales, map_scale_index, done,
                update_source, update_rows, unsymmetric, factor_kind, conj_sign, block_size, of_blocks...);
  call.from.blocks_by_row = *panels > 0 && done[0] != 0;
  call.total_work = *total_work;
  std::fill_n(done, *panels, I(0));
  pivot_counts counts;
  *status = static_cast<I>(status::invalid);
  if (knows_blocks(call, *block_size)) {
    // The groups keep a reference to the call, not a copy, so the call must be complete here and
    // outlive them.
    const tree_groups<T, I> groups(call, {tree, *leaves});
    // Must come before run: the order uses the call's places as scratch memory for child counts.
    // With panels 1 and 2 as children of 3 in one range, it becomes -1, -2, 3. Ranges with gaps
    // get no order, and run then returns invalid by the same test.
    if (groups.has_all_panels()) groups.write_order_of_work(parent, order_of_work);
    *status = static_cast<I>(groups.run(static_cast<int>(*threads), counts));
  }
  counts.write_to(replaced, negative, positive);
}

// Does one thread's share of a range: meet the group, build a call of its own, then take panels
// from the common counter until it passes the last. Pivot counts are added to what the caller's
// words hold, not written over them as in the drivers above.
template <class T, class I, class... Places>
void group_thread_driver<T, I, Places...>::run(
    int64_t, nuq_barrier* group_barrier, nuq_barrier*, I team_thread, int64_t*, I, I thread, I group, int64_t* next_panels, I n,
    const int64_t* row_start, const I* rows, const int64_t* column_start, T* l, const int64_t* u_column_start, T* u,
    int64_t* map, int64_t* places, I, T* work, const I* has_updates, const int64_t* update_start, const I*,
    const I* first_column, I* error, const I* update_source, const I* update_rows, I first, I last, I, I* column_pivots,
    I* replaced, I* pivots, I pivoting, I* positive, I* negative, I group_size, I, const I*, I* done, I unsymmetric,
    I factor_kind, I conj_sign, I scales, const T* a, const real_of<T>* scaling, const I* map_start, const int64_t* map_target,
    const I* u_map_start, const int64_t* u_map_target, const I* entry_column, const I* map_source, const I* map_scale_index,
    const I* permutation, I* order_of_work, const I* parent, I by_row, I block_size, I prints, int64_t total_work,
    int64_t* work_done, std::int32_t* percent, Places... of_blocks, real_of<T> smallest_pivot) {
  // One thread of the group is enough for the order. It uses its own places as scratch, so this
  // has to be over before the panels need them.
  if (thread % group_size == 0 && team_thread == 0) solver::write_order_of_work({first, last}, parent, places, order_of_work);
  // Each thread stores the same start, hence the atomic access. All stores must be made before the
  // barrier lets anyone through, since a late one would set the counter back and hand out panels
  // twice. The barrier gives the order, so relaxed is enough.
  std::atomic_ref(next_panels[group]).store(first, std::memory_order_relaxed);
  nuq_barrier_wait(group_barrier, static_cast<int>(thread % group_size), group_size);
  // The other team members leave only now, after they have taken part in the barrier.
  if (team_thread != 0) return;
  const I no_length = 0;
  // The range's last panel stands in for the panel count, so the factor is described only up to
  // there. The addresses of parameters are fine, as call_from reads those scalars at once.
  factor_call<T, I> call =
      call_from(entry_column, a, &n, &last, row_start, rows, column_start, l, map, places, &no_length, work, has_updates,
                update_start, first_column, pivots, map_start, map_target, map_source, permutation, &prints, u_column_start, u,
                u_map_start, u_map_target, column_pivots, &smallest_pivot, scaling, &pivoting, &scales, map_scale_index, done,
                update_source, update_rows, &unsymmetric, &factor_kind, &conj_sign, &block_size, of_blocks...);
  call.from.blocks_by_row = by_row != 0;
  if (!knows_blocks(call, block_size)) return keep_failure(*error, status::invalid);
  panel_states<I> states(done, first);
  factor_progress progress(total_work, prints != 0, *work_done, *percent);
  panel_worker<T, I> worker(call, states, progress, thread == 0, 0);
  // The counter's functions count groups from 1, the argument from 0. The first number behind the
  // range ends the loop for this thread.
  for (int64_t panel; nuq_pds_get_jpanel(group + 1, &panel, next_panels), panel <= last;) {
    const I s = static_cast<I>(panel);
    // After a failure anywhere in the group the panels are still taken, but left out instead of
    // factored, so that each gets its mark in the states.
    std::atomic_ref(*error).load(std::memory_order_relaxed) == 0 ? worker.run(s) : states.leave_out(s);
    if (states.status() != status::done) keep_failure(*error, states.status());
  }
  *replaced += static_cast<I>(worker.counts().replaced);
  *negative += static_cast<I>(worker.counts().negative);
  *positive += static_cast<I>(worker.counts().positive);
}

}  // namespace nuq::solver::driver

// The header reads the same list to declare the names with the type of run, so a changed signature
// has to be changed there as well.
#define K(name, driver_type, T, I) NUQ_EXPORT_AS(name, nuq::solver::driver::driver_type<T, I>::run)
#include "direct_solver/exports/factor/factor.def"
#undef K
