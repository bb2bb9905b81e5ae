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
        !record_.entry_column.allocate(entries, memory()) || !places_.allocate(entries, memory()) ||
        !offset_.allocate(record_.order, memory()) || !diagonal_.allocate(a_.order, memory())) {
      return false;
    }
    std::copy_n(a_.columns, entries, record_.entry_column.data());
    group_entries();
    const std::int64_t in_l = record_.map_column_start[record_.order] - 1;
    if (!record_.map_target.allocate(in_l, memory()) || !record_.u_map_target.allocate(entries - in_l, memory())) return false;
    for (I panel = 1; panel <= record_.supernode_count; ++panel) place_entries(panel);
    return true;
  }

 private:
  // Where an entry stands in the permuted matrix, in its own rows and columns, from 1.
  struct place {
    I row, column;
    bool is_mirrored;
  };

  memory_use& memory() { return record_.memory; }

  // The column of the factor's structure behind a row or column of the matrix.
  I unit(I place) const {
    if (!in_blocks_) return place;
    return static_cast<I>(std::upper_bound(record_.block_start.begin(), record_.block_start.end(), place) -
                          record_.block_start.begin());
  }
  position first_of(I unit) const { return in_blocks_ ? record_.block_start[unit - 1] : unit; }
  bool is_in_u(const place& p) const {
    return has_u_ && unit(p.row) < record_.first_column[record_.column_supernode[unit(p.column) - 1] - 1];
  }

  place place_at(I row, I of_column) const {
    const I column = record_.inverse_permutation[of_column - 1];
    return has_u_ || row >= column ? place{row, column, false} : place{column, row, true};
  }

  // visit(row of the matrix, its place, the column at the same place). Rows in one leaf of the dissection have all their
  // entries in the leaf's columns, or in its rows of U: so threads take the leaves side by side, before what stands behind.
  template <class Visit>
  void each_row(const Visit& visit) const {
    const auto visit_panels = [&](I first, I last) {
      if (last < first) return;
      const position end = first_of(record_.first_column[last]);
      for (position at = first_of(record_.first_column[first - 1]); at < end; ++at) {
        const I column = record_.permutation[at - 1];
        visit(a_.row_at != nullptr ? a_.row_at[column - 1] : column, static_cast<I>(at), column);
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
  template <class Visit>
  void each_entry(I row, const Visit& visit) const {
    for (I e = a_.start[row - 1]; e < a_.start[row]; ++e) visit(e, a_.columns[e - 1]);
  }

  void group_entries() {
    I *l = record_.map_column_start.data(), *u = record_.u_map_column_start.data();
    each_row([&](I row, I at, I own_column) {
      diagonal_[at - 1] = 0;
      each_entry(row, [&](I entry, I column) {
        if (column == own_column) diagonal_[at - 1] = entry;
        const place p = place_at(at, column);
        ++(is_in_u(p) ? u[unit(p.row) + 1] : l[unit(p.column) + 1]);
      });
    });
    l[0] = l[1] = u[0] = u[1] = 1;
    for (I c = 1; c <= record_.order; ++c) l[c + 1] += l[c], u[c + 1] += u[c];
    const I in_l = l[record_.order + 1] - 1;
    const auto take = [&](I entry, const place& p, I scale_index) {
      // Starts move to where the next ones begin.
      const I slot = is_in_u(p) ? in_l + u[unit(p.row)]++ : l[unit(p.column)]++;
      record_.map_source[slot - 1] = entry;
      record_.map_scale_index[slot - 1] = scale_index;
      places_[slot - 1] = p;
    };
    each_row([&](I row, I at, I) {
      if (diagonal_[at - 1] != 0) take(diagonal_[at - 1], {at, at, false}, row);
    });
    each_row([&](I row, I at, I own_column) {
      each_entry(row, [&](I entry, I column) {
        if (column == own_column) return;
        const place p = place_at(at, column);
        take(entry, p, p.is_mirrored ? column : row);
      });
    });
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

    for (I k = record_.map_column_start[first - 1]; k < record_.map_column_start[last]; ++k) {
      const place& p = places_[k - 1];
      const position target = start + (p.column - origin) * height + down(p.row);
      record_.map_target[k - 1] = p.is_mirrored ? -target : target;
    }
    for (I k = record_.u_map_column_start[first - 1]; k < record_.u_map_column_start[last]; ++k) {
      const place& p = places_[record_.map_column_start[record_.order] - 2 + k];
      record_.u_map_target[k - 1] =
          record_.u_column_start[first - 1] + (p.row - origin) * (height - width) + down(p.column) - width;
    }
  }

  const matrix_pattern<I>& a_;
  solver_record<I>& record_;
  bool has_u_, in_blocks_;
  array<place> places_;
  array<position> offset_;
  array<I> diagonal_;  // the entry at each place of the permuted matrix, 0 for none
};

}  // namespace nuq::solver
