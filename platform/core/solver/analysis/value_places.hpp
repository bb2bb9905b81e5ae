#pragma once

#include "platform/core/solver/analysis/matrix_pattern.hpp"
#include "platform/core/solver/analysis/pattern_rows.hpp"
#include "platform/core/solver/threads.hpp"

namespace nuq::solver {

// Finds the place of each matrix entry in the factor's values. Entries are grouped by the column of the factor to which they
// go, and those of U by row, as U is stored. The diagonal entry is the first of its column.
template <class I>
class value_places {
 public:
  value_places(const matrix_pattern<I>& a, solver_record<I>& record)
      : a_(a), record_(record), has_u_(is_unsymmetric(a.kind)), in_blocks_(a.stores_blocks) {}

  [[nodiscard]] bool write() {
    const std::int64_t entries = a_.start[a_.order] - 1;
    record_.entries = entries;
    if (!record_.map_column_start.allocate(record_.order + std::int64_t{2}, memory(), 0) ||
        !record_.u_map_column_start.allocate(record_.order + std::int64_t{2}, memory(), 0) ||
        !record_.map_source.allocate(entries, memory()) || !record_.map_scale_index.allocate(entries, memory()) ||
        !record_.entry_column.allocate(entries, memory()) || !offset_.allocate(record_.order, memory()) ||
        !diagonal_.allocate(a_.order, memory())) {
      return false;
    }
    std::copy_n(a_.columns, entries, record_.entry_column.data());
    each_row([&](I row, I at) { count_entries(row, at); });
    I *const l = record_.map_column_start.data(), *const u = record_.u_map_column_start.data();
    l[0] = l[1] = u[0] = u[1] = 1;
    for (I c = 1; c <= record_.order; ++c) l[c + 1] += l[c], u[c + 1] += u[c];
    const std::int64_t in_l = l[record_.order + 1] - 1;
    if (!record_.map_target.allocate(in_l, memory()) || !record_.u_map_target.allocate(entries - in_l, memory())) return false;
    each_row([&](I row, I at) {
      if (diagonal_[at - 1] != 0) take(l[unit(at)]++, diagonal_[at - 1], row, target_at(at, at));
    });
    each_row([&](I row, I at) { take_entries(row, at); });
    for (I panel = 1; panel <= record_.supernode_count; ++panel) place_entries(panel);
    return true;
  }

 private:
  memory_use& memory() { return record_.memory; }

  // The column of the factor's structure behind a row or column of the matrix.
  I unit(I place) const {
    if (!in_blocks_) return place;
    return static_cast<I>(std::upper_bound(record_.block_start.begin(), record_.block_start.end(), place) -
                          record_.block_start.begin());
  }
  position first_of(I unit) const { return in_blocks_ ? record_.block_start[unit - 1] : unit; }
  I end_of_panel(I at) const { return record_.first_column[record_.column_supernode[unit(at) - 1]]; }

  // Until the entries of a panel find their targets, these say where they stand: `along` is the row of an entry of L or the
  // column of one of U. Entries are grouped by the other one, which is only known to be in the same block.
  position target_at(I along, I other) const {
    return in_blocks_ ? along + position{a_.order} * (other - first_of(unit(other))) : along;
  }
  std::pair<I, I> from_target(position target, I unit_of_other) const {
    if (!in_blocks_) return {static_cast<I>(target), unit_of_other};
    return {static_cast<I>((target - 1) % a_.order + 1), static_cast<I>(first_of(unit_of_other) + (target - 1) / a_.order)};
  }

  // visit(row of the matrix, its place). Rows in one leaf of the dissection have all their entries in the leaf's columns, or in
  // its rows of U: so threads take the leaves side by side, before what stands behind.
  template <class Visit>
  void each_row(const Visit& visit) const {
    const auto visit_panels = [&](I first, I last) {
      if (last < first) return;
      const position end = first_of(record_.first_column[last]);
      for (position at = first_of(record_.first_column[first - 1]); at < end; ++at) {
        const I column = record_.permutation[at - 1];
        visit(a_.row_at != nullptr ? a_.row_at[column - 1] : column, static_cast<I>(at));
      }
    };
    const tree_table<I> tree = record_.dissection();
    I behind = 1;
    for (I leaf = 0; leaf < tree.leaves; ++leaf)
      if (tree.first(leaf) <= tree.last(leaf)) behind = tree.last(leaf) + 1;
    run_parts(threads_for(solver_threads(), record_.entries), tree.leaves,
              [&](long leaf) { visit_panels(tree.first(leaf), tree.last(leaf)); });
    visit_panels(behind, record_.supernode_count);
  }

  void count_entries(I row, I at) {
    I* const l = record_.map_column_start.data();
    const I *const place_of = record_.inverse_permutation.data(), end = has_u_ ? end_of_panel(at) : 0;
    I in_u = 0, diagonal = 0;
    for (I e = a_.start[row - 1]; e < a_.start[row]; ++e) {
      const I place = place_of[a_.columns[e - 1] - 1];
      if (place == at) diagonal = e;
      if (has_u_ && unit(place) >= end)
        ++in_u;
      else
        ++l[unit(has_u_ ? place : std::min(at, place)) + 1];
    }
    diagonal_[at - 1] = diagonal;
    record_.u_map_column_start[unit(at) + 1] += in_u;
  }

  // Starts move to where the next ones begin.
  void take_entries(I row, I at) {
    I *const l = record_.map_column_start.data(), *const u = &record_.u_map_column_start[unit(at)];
    const I *const place_of = record_.inverse_permutation.data(), end = has_u_ ? end_of_panel(at) : 0;
    const I diagonal = diagonal_[at - 1], in_l = static_cast<I>(record_.map_target.size());
    for (I e = a_.start[row - 1]; e < a_.start[row]; ++e) {
      const I column = a_.columns[e - 1], place = place_of[column - 1];
      if (e == diagonal) continue;
      if (has_u_ && unit(place) >= end) {
        take(in_l + (*u)++, e, row, target_at(place, at));
      } else if (has_u_ || at >= place) {
        take(l[unit(place)]++, e, row, target_at(at, place));
      } else {
        take(l[unit(at)]++, e, column, -target_at(place, at));
      }
    }
  }

  // Those of U follow those of L.
  void take(I slot, I entry, I scale_index, position target) {
    const I in_l = static_cast<I>(record_.map_target.size());
    record_.map_source[slot - 1] = entry;
    record_.map_scale_index[slot - 1] = scale_index;
    (slot <= in_l ? record_.map_target[slot - 1] : record_.u_map_target[slot - in_l - 1]) = target;
  }

  void place_entries(I panel) {
    const position rows = record_.row_start[panel - 1] - 1, end = record_.row_start[panel] - 1;
    const I first = record_.first_column[panel - 1], last = record_.first_column[panel] - 1;
    for (position i = rows; i < end; ++i) {
      offset_[record_.rows[i] - 1] = in_blocks_ ? record_.block_row_offset[i] : i - rows;
    }
    const position origin = first_of(first), width = first_of(last + 1) - origin;
    const position height =
        in_blocks_ ? (record_.block_value_start[last] - record_.block_value_start[first - 1]) / width : end - rows;
    const position start = in_blocks_ ? record_.block_value_start[first - 1] : record_.column_start[first - 1];
    const auto down = [&](I place) { return offset_[unit(place) - 1] + place - first_of(unit(place)); };

    for (I own = first; own <= last; ++own) {
      for (I k = record_.map_column_start[own - 1]; k < record_.map_column_start[own]; ++k) {
        position& target = record_.map_target[k - 1];
        const auto [row, column] = from_target(std::abs(target), own);
        const position place = start + (column - origin) * height + down(row);
        target = target < 0 ? -place : place;
      }
      for (I k = record_.u_map_column_start[own - 1]; k < record_.u_map_column_start[own]; ++k) {
        position& target = record_.u_map_target[k - 1];
        const auto [column, row] = from_target(target, own);
        target = record_.u_column_start[first - 1] + (row - origin) * (height - width) + down(column) - width;
      }
    }
  }

  const matrix_pattern<I>& a_;
  solver_record<I>& record_;
  bool has_u_, in_blocks_;
  array<position> offset_;
  array<I> diagonal_;  // the entry at each place of the permuted matrix, 0 for none
};

}  // namespace nuq::solver
