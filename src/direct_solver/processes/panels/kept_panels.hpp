#pragma once

#include "direct_solver/factor/call.hpp"
#include "direct_solver/processes/panels/held_panel.hpp"
#include "direct_solver/processes/panels/waiting_values.hpp"

namespace nuq::solver {

// What places in the structure's numbering lose to become those in a process's own arrays: row lists, values of L and of U.
struct place_shift {
  position rows = 0, l = 0, u = 0;
};

template <class T, class I>
factor<T, I> moved(factor<T, I> all, const place_shift& by) {
  all.rows -= by.rows;
  if (all.places.row_offset != nullptr) all.places.row_offset -= by.rows;
  all.values -= by.l;
  if (all.u_values != nullptr) all.u_values -= by.u;
  return all;
}

// Numbers before a column in the values of L, and of U.
template <class T, class I>
position l_before(const factor<T, I>& all, I column) {
  if (all.places.value_start != nullptr) return all.places.value_start[column - 1] - 1;
  return (all.column_start[column - 1] - 1) * all.shape.size * all.shape.size;
}
template <class T, class I>
position u_before(const factor<T, I>& all, I column) {
  return all.u_column_start == nullptr ? 0 : (all.u_column_start[column - 1] - 1) * all.shape.size * all.shape.size;
}

// The panels that one process has. `all` has the structure of the whole factor, but the process's own row lists and values.
template <class T, class I>
struct kept_panels {
  static constexpr int most_levels = 32;  // more than processes with 32-bit ranks could need

  factor<T, I> all;
  process_shares<I> shares;
  I rank = 0;
  place_shift shift[most_levels];

  // -1: another process has it.
  I level_of(I panel) const {
    for (I level = 0; level < shares.levels(); ++level) {
      if (shares.of(rank, level).has(panel)) return level;
    }
    return -1;
  }
  factor<T, I> at_level(I level) const { return moved(all, shift[level]); }
  panel<T, I> at(I panel) const { return panel_of(at_level(level_of(panel)), panel); }

  // Other processes' panels of a level, in buffers that begin with panel `first`.
  factor<T, I> in_buffers(I level, I first, T* l, T* u) const {
    factor<T, I> found = all;
    found.values = l;
    found.u_values = u;
    found.on_disk = nullptr;
    const I column = all.first_column[first - 1];
    return moved(found, {shift[level].rows, l_before(all, column), u_before(all, column)});
  }
};

// `all` leads to the process's own arrays; only process 0 has all row lists.
template <class T, class I>
kept_panels<T, I> panels_kept_by(I rank, const factor<T, I>& all, const process_tree<I>& tree,
                                 const process_shares<I>& shares) {
  kept_panels<T, I> kept{all, shares, rank, {}};
  const position area = all.shape.size * all.shape.size;
  const bool varies = all.places.value_start != nullptr;
  const supernode_range<I> leaves = tree.leaves_of(rank), top = tree.separators();
  for (I level = 0; level < tree.levels(); ++level) {
    place_shift& shift = kept.shift[level];
    shift.l =
        varies ? tree.level_shift(all.places.value_start, rank, level) : tree.level_shift(all.column_start, rank, level) * area;
    if (all.u_column_start != nullptr) shift.u = tree.level_shift(all.u_column_start, rank, level) * area;
    if (rank == 0) continue;
    if (level == 0 && !leaves.empty()) shift.rows = all.row_start[leaves.first - 1] - 1;
    if (level > 0 && !top.empty()) shift.rows = all.row_start[top.first - 1] - 1 - tree.row_count(leaves);
  }
  return kept;
}

// One process's part in a factorisation: the panels stand already in its arrays, with the matrix's values.
template <class T, class I>
struct process_call : factor_call<T, I> {
  kept_panels<T, I> kept;
  const waiting_values<I>* waiting = nullptr;  // on disk they come later
  position* reached = nullptr;                 // there too, where it has no room for all panels: what `next_update` shows
  int most_sent = 8;                           // panels on their way to other processes at a time

  held_panel<T, I> at(I s) const { return {kept.at_level(kept.level_of(s)), s, false}; }
  held_panel<T, I> to_change(I s) const {
    held_panel<T, I> found{kept.at_level(kept.level_of(s)), s, true};
    if (waiting != nullptr) waiting->put(s, found);
    return found;
  }
  bool has(I s) const { return kept.level_of(s) >= 0; }

  // As `total_work` counts it, of this process's panels.
  std::int64_t own_work() const {
    std::int64_t sum = 0;
    for (I s = 1; s <= kept.all.count; ++s) {
      if (!has(s)) continue;
      const panel<T, I> p = kept.at(s);
      sum += p.width * p.row_count;
    }
    return sum;
  }
};

}  // namespace nuq::solver
