#pragma once

#include <algorithm>

#include "platform/core/solver/records.hpp"

namespace nuq::solver {

// The matrix as its owner has it: row starts and columns from 1, for symmetric kinds one triangle. Missing diagonal entries
// count as zeros.
template <class I>
struct matrix_pattern {
  matrix_kind kind = matrix_kind::real_positive;
  I order = 0;
  const I* start = nullptr;
  const I* columns = nullptr;
  std::int64_t block_size = 1;  // each entry is a square block of this size

  // Rows that stay together through the whole analysis: each row's group, from 1 to `group_count`. Null: every row is by
  // itself. With `stores_blocks` the factor's structure counts groups, else they only share their supernode.
  const I* group = nullptr;
  I group_count = 0;
  bool stores_blocks = false;

  const I* row_at = nullptr;  // unsymmetric: the row that is exchanged to each place, so that the diagonal is large
  const I* last = nullptr;    // 1 marks rows that come last, for a Schur complement

  bool needs_all_pivots = false;  // an order that leaves one to replace is of no use
};

struct analysis_settings {
  int leaf_domains = 8;               // a power of two
  int panel_width = 128;              // wider supernodes are cut, so that threads can share them
  int separator_width = 128;          // the same above the leaf domains, where that is less
  bool tries_minimum_degree = false;  // in place of a dissection, whose separators not every phase needs
  bool is_factored_once = false;      // then a heavier factor is worth it
};

// Whether row starts rise and columns are in range.
template <class I>
bool is_valid(const matrix_pattern<I>& a) {
  if (a.order < 0 || a.start[0] != 1) return false;
  for (I row = 0; row < a.order; ++row) {
    if (a.start[row + 1] < a.start[row]) return false;
  }
  return std::all_of(a.columns, a.columns + (a.start[a.order] - 1), [&](I column) { return column >= 1 && column <= a.order; });
}

// Rows in groups, or each by itself.
template <class I>
struct row_groups {
  I count = 0;
  array<I> of_row;       // empty: the row's own number
  array<I> start, rows;  // of each group, from 0

  [[nodiscard]] bool read(const matrix_pattern<I>& a, memory_use& memory) {
    count = a.group != nullptr ? a.group_count : a.order;
    if (a.group == nullptr) return true;
    if (!of_row.allocate(a.order, memory) || !rows.allocate(a.order, memory) ||
        !start.allocate(count + std::int64_t{2}, memory, 0)) {
      return false;
    }
    std::copy_n(a.group, a.order, of_row.data());
    for (I row = 0; row < a.order; ++row) ++start[a.group[row] + 1];
    for (I g = 0; g <= count; ++g) start[g + 1] += start[g];
    for (I row = 0; row < a.order; ++row) rows[start[a.group[row]]++] = row + 1;  // starts move to where the next ones begin
    return true;
  }
  I of(I row) const { return of_row ? of_row[row - 1] : row; }
  I size(I group) const { return start ? start[group] - start[group - 1] : 1; }
  double average_size(I row_count) const { return static_cast<double>(row_count) / static_cast<double>(count); }
  I row(I group, I i) const { return start ? rows[start[group - 1] + i] : group; }
};

}  // namespace nuq::solver
