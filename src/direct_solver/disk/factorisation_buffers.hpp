/*
 * Owns the working memory of a factorisation on disk and hands it over as one call. allocate()
 * sizes everything from the plan and the record, so the disk factor must have been opened before.
 * call() then ties the store to the buffers and gathers pointers to the system, the disk factor
 * and these arrays. The call owns nothing: all three must outlive it, and allocating again would
 * leave it with old pointers.
 */
#pragma once

#include "direct_solver/disk/disk_factor.hpp"
#include "direct_solver/disk/factorisation.hpp"

namespace nuq::solver {

// The buffers of one factorisation with a factor on disk.
template <class T, class I>
class factorisation_buffers {
 public:
  factorisation_buffers(solver_record<I>& system, disk_factor<I>& disk) : system_(system), disk_(disk) {}

  // The first array that can't be had ends the chain with false. Slices, maps and work grow with
  // the number of threads, while the lists of updates don't: 4 threads and an order of 1000 need
  // 4000 numbers for `maps_`.
  [[nodiscard]] bool allocate(int threads) {
    threads_ = threads;
    memory_use& memory = system_.memory;
    // For LU a thread's sources and scale indices take two slices, one for L and one for U.
    // Targets of U have an array of their own.
    const position slices = threads * disk_.record.entry_slice, lists = has_u() ? 2 : 1;
    // Starts count from 1, so the last one less 1 is the number of all updates.
    const position ancestors = threads * disk_.record.row_slot, updates = disk_.update_start[system_.supernode_count] - 1;
    const position numbers = threads * position{system_.order};
    return rows_.allocate(disk_.plan.buffer[0], memory) && values_.allocate(disk_.plan.buffer[1], memory) &&
           u_values_.allocate(disk_.plan.buffer[2], memory) && targets_.allocate(slices, memory) &&
           u_targets_.allocate(has_u() ? slices : 0, memory) && sources_.allocate(lists * slices, memory) &&
           scale_indices_.allocate(is_positive(system_.kind) ? 0 : lists * slices, memory) &&
           ancestors_.allocate(ancestors, memory) && ancestor_rows_.allocate(ancestors, memory) &&
           update_column_.allocate(updates, memory) && update_rows_.allocate(updates, memory) &&
           update_fill_.allocate(system_.supernode_count, memory) && maps_.allocate(numbers, memory) &&
           places_.allocate(numbers, memory) && work_.allocate(threads * system_.work_length, memory);
  }

  // What ooc_factorisation works on. `a_columns`: of the matrix's entries.
  ooc_factor_call<T, I> call(const T* values, const I* a_columns, int pivoting, pivot_limits limits, bool prints,
                             pivot_counts& counts) const {
    // Counts along with the list below, which must keep the order in which the plan was given its
    // kinds: rows, values, values of U.
    int kind = 0;
    for (panel_data data : {panel_data::rows, panel_data::values, panel_data::u_values}) {
      // Though this method is const, it changes the store of the disk factor: the panels' places
      // in the buffers are found through it from here on.
      disk_.store[data].use_buffer(disk_.plan.buffer[kind], disk_.plan.places(kind));
      ++kind;
    }
    const solver_record<I>& s = system_;
    const factor_rules rules(s.kind, pivoting);
    // Fields not named here keep their defaults. So there is no right-hand side, and no forward
    // step on the way, until the caller sets one; the diagonals stay unwanted in the same way.
    return {
        .record = &disk_.record,
        .rules = rules,
        .panels = s.supernode_count,
        .order = s.order,
        .threads = threads_,
        .factor_entries = s.value_count,
        .prints = prints,
        .first_column = s.first_column.data(),
        .column_supernode = s.column_supernode.data(),
        .column_start = s.column_start.data(),
        .u_column_start = s.u_column_start.data(),
        .node_pairs = disk_.plan.pairs.data(),
        .a_values = values,
        .a_columns = a_columns,
        .scaling = s.scaling.template values<real_of<T>>(),
        .matrix_column = s.permutation.data(),
        .entry_start = s.map_column_start.data(),
        .u_entry_start = s.u_map_column_start.data(),
        .targets = targets_.data(),
        .u_targets = u_targets_.data(),
        .sources = sources_.data(),
        .scale_indices = scale_indices_.data(),
        .update_start = disk_.update_start.data(),
        .update_fill = update_fill_.data(),
        .ancestor_start = disk_.ancestor_start.data(),
        .ancestors = ancestors_.data(),
        .ancestor_rows = ancestor_rows_.data(),
        .update_column = update_column_.data(),
        .update_rows = update_rows_.data(),
        .row_buffer = rows_.data(),
        .value_buffer = values_.data(),
        .u_value_buffer = has_u() ? u_values_.data() : nullptr,
        .maps = maps_.data(),
        .places = places_.data(),
        .work = work_.data(),
        .work_length = s.work_length,
        .pivots = disk_.pivots.data(),
        .column_pivots = disk_.column_pivots.data(),
        .limits = limits,
        .counts = &counts,
        .solve = solve_rules(rules),
    };
  }

 private:
  bool has_u() const { return is_unsymmetric(system_.kind); }

  solver_record<I>& system_;
  disk_factor<I>& disk_;
  // Set by allocate() and passed on in the call, so that the slices there match the memory taken
  // here.
  int threads_ = 1;
  array<I> rows_;
  // `u_values_` has its use only for LU; otherwise the call gets null in its place.
  array<T> values_, u_values_;
  array<position> targets_, u_targets_;
  array<I> sources_, scale_indices_;
  array<I> ancestors_, ancestor_rows_, update_column_, update_rows_;
  // `update_fill_` has one number for each panel, the other two have the matrix's order for each
  // thread.
  array<position> update_fill_, maps_, places_;
  array<T> work_;
};

}  // namespace nuq::solver
