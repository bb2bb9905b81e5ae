#pragma once

#include "platform/core/solver/analysis/elimination.hpp"

namespace nuq::solver {

// Joins columns into supernodes: those that have the same rows below, and a child with its parent where that stores few zeros.
// No supernode crosses the border of a domain.
template <class I>
class supernode_partition {
 public:
  I count = 0;
  array<I> first;            // place of each supernode's first column; count + 1
  bool joins_roots = false;  // a root has no rows below, and could join whatever stands behind it
  double group_size = 1;     // rows that share a place, on the average

  [[nodiscard]] bool build(const elimination<I>& order, memory_use& memory) {
    if (!first.allocate(order.count + std::int64_t{1}, memory) || !rows_.allocate(order.count, memory) ||
        !zeros_.allocate(order.count, memory, 0)) {
      return false;
    }
    find_alike(order);
    merge(order);
    return true;
  }

 private:
  void find_alike(const elimination<I>& order) {
    for (I j = 0; j < order.count; ++j) {
      const bool joins = j > 0 && order.domain[j] == order.domain[j - 1] && order.parent[j - 1] == j + 1 &&
                         order.nonzeros[j - 1] == order.nonzeros[j] + 1;
      if (joins) continue;
      rows_[count] = order.nonzeros[j];
      first[count++] = j + 1;
    }
    first[count] = order.count + 1;
  }

  // A wide supernode's products run faster for each number. Of narrow ones each takes as long as some more zeros would; where
  // there are many, that also saves as much memory as those zeros need.
  bool pays(double columns, double rows, double zeros, double more_zeros) const {
    const double all = columns * rows - columns * (columns - 1) / 2, width = columns * group_size;
    return zeros < all * (width <= 48 ? 0.1 : 0.05) ||
           (width <= 16 && more_zeros * group_size * group_size <= 32 && zeros < all * 0.8);
  }

  // From the last to the first, so that a parent is complete when its children come. They join it one after the other, from the
  // nearest on, until one has to stay by itself.
  void merge(const elimination<I>& order) {
    I top = count - 1;  // the merged supernode that stands right behind; they gather at the end of the arrays
    for (I s = count - 2; s >= 0; --s) {
      const I begin = first[s], end = first[top];
      const I columns = end - begin, below = rows_[top];
      const double more_zeros = static_cast<double>(columns) * (columns + below - rows_[s]);
      const double zeros = static_cast<double>(zeros_[s] + zeros_[top]) + more_zeros;
      const I parent = order.parent[end - 2];
      const bool fits =
          (parent != 0 || joins_roots) && parent < first[top + 1] && order.domain[end - 2] == order.domain[end - 1];
      if (fits && pays(first[top + 1] - begin, columns + below, zeros, more_zeros)) {
        rows_[top] = columns + below;
        zeros_[top] = static_cast<std::int64_t>(zeros);
      } else {
        --top;
        rows_[top] = rows_[s];
        zeros_[top] = zeros_[s];
      }
      first[top] = begin;
    }
    if (top > 0) std::copy(first.begin() + top, first.begin() + count + 1, first.begin());
    count -= std::max<I>(top, 0);
  }

  array<I> rows_;
  array<std::int64_t> zeros_;
};

}  // namespace nuq::solver
