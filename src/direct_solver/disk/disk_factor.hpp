/*
 * Prepares a factorisation whose factor goes to disk. open() plans the buffers, turns the system's
 * update lists round so that they go by source, describes and opens the streams of the store, and
 * writes the lists that the factorisation will read back in parts. Last, it fills `record`,
 * through which the factorisation finds the store, the plan's arrays and the sizes of its slices.
 * What is small enough by panel or by column stays in memory here.
 */
#pragma once

#include "direct_solver/disk/memory_plan.hpp"
#include "direct_solver/disk/ooc_record.hpp"

namespace nuq::solver {

// A factor on disk, and what stays in memory beside it.
template <class I>
class disk_factor {
 public:
  panel_store<I> store;
  memory_plan<I> plan;
  kept_arrays arrays;
  // Points to `store`, `arrays` and the plan's data in this same object, so the object must stay
  // where it is once open() has filled this.
  ooc_record<I> record{};

  array<position> update_start;    // of each panel, from 1
  array<position> ancestor_start;  // the same for those that it updates
  array<I> pivots, column_pivots;
  // Two numbers of the matrix's type for each column. The class doesn't know that type, so the
  // record gets them as untyped memory.
  value_array pivot_values;

  // Takes the room in `folder` and writes there what the factorisation reads of `system`, whose values have the type T.
  // `memory` is for the buffers: memory_plan::make() says what it means, and what `needed` does. Answers with a status or an
  // error of `transfer`.
  template <class T>
  int open(solver_record<I>& system, const char* folder, std::int64_t memory, std::int64_t& needed) {
    // The private methods below read the system from here, so this comes before any of them.
    system_ = &system;
    const bool has_u = is_unsymmetric(system.kind);
    const I* const first = system.first_column.data();
    const panel_starts<I> rows(system.row_start.data()), values(system.column_start.data(), first);
    const panel_starts<I> u_values = has_u ? panel_starts<I>(system.u_column_start.data(), first) : panel_starts<I>();
    const std::int64_t number = sizeof(T);
    // The order of the three kinds counts: their places, 0 for rows, 1 for values and 2 for those
    // of U, are the numbers by which the plan's slots and buffers are asked for later. Without U
    // the third has items of size 0.
    if (const int error =
            plan.make(system.dissection(), system.supernode_count,
                      {{{rows, sizeof(I)}, {values, number}, {u_values, has_u ? number : 0}}}, memory, system.memory, needed);
        error != status::done) {
      return error;
    }
    if (!find_ancestors() || !pivots.allocate(system.order, system.memory) ||
        !column_pivots.allocate(system.order, system.memory) ||
        !pivot_values.template allocate<T>(2 * std::int64_t{system.order}, system.memory)) {
      return status::out_of_memory;
    }
    // The factor's values are only described, as there are none to write yet. The lists are
    // described here and written once the store is open.
    store[panel_data::values].describe(system.supernode_count, values, number);
    if (has_u) store[panel_data::u_values].describe(system.supernode_count, u_values, number);
    each_list([&](panel_data kind, const panel_starts<I>& start, const auto* numbers) {
      store[kind].describe(system.supernode_count, start, sizeof *numbers);
    });
    int error = store.open(folder);
    each_list([&](panel_data kind, const panel_starts<I>& start, const auto* numbers) {
      // The first error stays, and the lists after it are skipped. Starts count from 1, so the one
      // behind the last panel is one more than the number of entries: panels of 5 and 3 entries
      // have the starts 1, 6 and 9, and 8 are written.
      if (error == transfer::done) error = store[kind].write(1, start(system.supernode_count + 1) - 1, numbers);
    });
    ancestors_.release();
    ancestor_rows_.release();
    if (error == transfer::done) fill_record();
    return error;
  }

 private:
  // visit(kind, starts by panel, all numbers), for what the factorisation reads.
  template <class Visit>
  void each_list(Visit&& visit) const {
    // Describing and writing both go through here, so they agree on which lists there are. A
    // positive definite matrix has no scale indices, and only an unsymmetric one has lists for U.
    const solver_record<I>& s = *system_;
    const I* const first = s.first_column.data();
    const bool is_scaled = !is_positive(s.kind);
    const panel_starts<I> entries(s.map_column_start.data(), first), ancestors(ancestor_start.data());
    visit(panel_data::rows, panel_starts<I>(s.row_start.data()), s.rows.data());
    visit(panel_data::ancestors, ancestors, ancestors_.data());
    visit(panel_data::ancestor_rows, ancestors, ancestor_rows_.data());
    visit(panel_data::targets, entries, s.map_target.data());
    visit(panel_data::sources, entries, s.map_source.data());
    if (is_scaled) visit(panel_data::scale_indices, entries, s.map_scale_index.data());
    if (!is_unsymmetric(s.kind)) return;
    const panel_starts<I> u_entries(s.u_map_column_start.data(), first);
    // Sources and scale indices keep those of L first and those of U right behind them, so U's
    // begin after this many.
    const position in_l = s.map_column_start[s.order] - 1;
    visit(panel_data::u_targets, u_entries, s.u_map_target.data());
    visit(panel_data::u_sources, u_entries, s.map_source.data() + in_l);
    if (is_scaled) visit(panel_data::u_scale_indices, u_entries, s.map_scale_index.data() + in_l);
  }

  // The other way round than the system's lists of updates: by source.
  bool find_ancestors() {
    const solver_record<I>& s = *system_;
    const I panels = s.supernode_count;
    const position updates = s.update_start[panels];
    if (!update_start.allocate(panels + std::int64_t{1}, system_->memory) ||
        !ancestor_start.allocate(panels + std::int64_t{2}, system_->memory, 0) ||
        !ancestors_.allocate(updates, system_->memory) || !ancestor_rows_.allocate(updates, system_->memory)) {
      return false;
    }
    for (I panel = 0; panel <= panels; ++panel) update_start[panel] = s.update_start[panel] + 1;
    position* const next = ancestor_start.data();
    // A counting sort by source. Sources count from 1, and each is counted one place further on,
    // so that after the sums next[p] is where the list of panel p begins, from 0.
    for (position u = 0; u < updates; ++u) ++next[s.update_source[u] + 1];
    for (I panel = 0; panel <= panels; ++panel) next[panel + 1] += next[panel];
    for (I panel = 1; panel <= panels; ++panel) {
      for (position u = s.update_start[panel - 1]; u < s.update_start[panel]; ++u) {
        // Targets are visited in rising order, so each source's list is sorted by target. If panel
        // 1 updates 2 and 3, and panel 2 updates 3, `next` goes from 0, 0, 2, 3 to 0, 2, 3, 3; the
        // loop at the end makes that 1, 3, 4, 4, the starts from 1.
        const position to = next[s.update_source[u]]++;  // each start moves to where the next panel's begins
        ancestors_[to] = s.first_column[panel - 1];
        ancestor_rows_[to] = s.update_rows[u];
      }
    }
    for (I panel = 0; panel <= panels; ++panel) ++next[panel];
    return true;
  }

  void fill_record() {
    const solver_record<I>& s = *system_;
    position most_entries = 1;
    for (I panel = 1; panel <= s.supernode_count; ++panel) {
      const auto entries = [&](const array<I>& start) {
        return position{start[s.first_column[panel] - 1] - start[s.first_column[panel - 1] - 1]};
      };
      most_entries = std::max({most_entries, entries(s.map_column_start), entries(s.u_map_column_start)});
      record.solve_length = std::max(record.solve_length, s.row_start[panel] - s.row_start[panel - 1]);
    }
    constexpr position entries_read_together = 1 << 14;
    // A slice holds at least the largest panel's entries, so that each panel fits by itself. Small
    // panels share one: with 900 entries at most in a panel, a matrix of 5000 gets a slice of
    // 5000, and one of a million gets 16384.
    record.entry_slice = std::max(most_entries, std::min(entries_read_together, position{s.entries}));
    record.row_slot = plan.slot(0);
    record.value_slot = plan.slot(1);
    record.tree_levels = plan.levels;
    record.level_groups = plan.groups;
    // Without groups in the plan, one thread goes panel by panel.
    record.path = plan.groups > 0 ? paging::threads : paging::one_thread;
    record.store = &store;
    record.arrays = &arrays;
    arrays[kept_arrays::group_levels] = plan.group_levels.data();
    arrays[kept_arrays::branch_nodes] = plan.branch_nodes.data();
    arrays[kept_arrays::final_flags] = plan.final_flags.data();
    arrays[kept_arrays::subtree_leaf] = plan.subtree_leaf.data();
    arrays[kept_arrays::subtree_height] = plan.subtree_height.data();
    arrays[kept_arrays::pivot_values] = pivot_values.template values<void>();
  }

  solver_record<I>* system_ = nullptr;
  array<I> ancestors_, ancestor_rows_;  // until they are written
};

}  // namespace nuq::solver
