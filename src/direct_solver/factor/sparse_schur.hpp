#pragma once

#include "platform/core/solver/supernode/panel.hpp"

namespace nuq::solver {

// The rows and columns that come last, once all others are eliminated: by rows, with the factor's structure. Of symmetric
// matrices only columns up to the diagonal are stored. Columns increase, and all numbers count from 0.
template <class I>
struct sparse_schur {
  array<position> start;  // one more than there are rows
  array<I> columns;
  value_array values;

  // Counts the entries first, so that each panel then has places of its own, whoever stores it when.
  template <class T>
  [[nodiscard]] bool allocate(const supernodes<I>& all, I first_panel, I first, I size, bool unsymmetric, memory_use& memory) {
    first_list_ = all.row_start[first_panel - 1];
    first_ = first;
    unsymmetric_ = unsymmetric;
    if (!start.allocate(size + std::int64_t{1}, memory, 0) ||
        !before_.allocate(all.row_start[all.count] - first_list_, memory)) {
      return false;
    }
    for (I s = first_panel; s <= all.count; ++s) {
      const position begin = all.row_start[s - 1], height = all.row_start[s] - begin;
      const position width = all.first_column[s] - all.first_column[s - 1];
      for (position i = 0; i < height; ++i) {
        position& count = start[all.rows[begin - 1 + i] - first + 1];
        before_[begin - first_list_ + i] = count;
        if (unsymmetric) {
          count += i < width ? height : width;
        } else {
          count += std::min(i + 1, width);
        }
      }
    }
    for (I row = 0; row < size; ++row) start[row + 1] += start[row];
    return columns.allocate(start[size], memory) && values.template allocate<T>(start[size], memory);
  }

  template <class T>
  void store(const panel<T, I>& p, position list) const {
    T* const to = values.template values<T>();
    for (I i = 0; i < p.row_count; ++i) {
      const bool is_own = i < p.column_count;
      position at = start[p.rows[i] - first_] + before_[list - first_list_ + i];
      for (I c = 0; c < (is_own && !unsymmetric_ ? i + 1 : p.column_count); ++c) {
        columns[at] = p.first_column + c - first_;
        to[at++] = p.values[c * p.height + i];
      }
      if (!is_own || !unsymmetric_) continue;
      for (I k = p.column_count; k < p.row_count; ++k) {
        columns[at] = p.rows[k] - first_;
        to[at++] = p.u_values[i * p.below() + k - p.column_count];
      }
    }
  }

 private:
  position first_list_ = 1;  // where the panels' row lists begin
  I first_ = 1;
  bool unsymmetric_ = false;
  array<position> before_;  // for each entry of the row lists: how much of that row earlier panels have
};

}  // namespace nuq::solver
