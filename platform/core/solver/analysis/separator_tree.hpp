#pragma once

#include <algorithm>
#include <bit>

#include "platform/core/solver/records.hpp"

namespace nuq::solver {

template <class I>
struct supernode_range {
  I first = 2;
  I last = 1;
  bool empty() const { return last < first; }
  bool has(I supernode) const { return first <= supernode && supernode <= last; }
  friend supernode_range common(const supernode_range& a, const supernode_range& b) {
    return {std::max(a.first, b.first), std::min(a.last, b.last)};
  }
};

// What threads (or processes) `start` to `start + 2^level - 1` share: their separator, or one thread's leaf at level 0.
// They count their leaves from the right.
template <class I>
supernode_range<I> range_of_group(const tree_table<I>& tree, I start, I level) {
  const auto range = [&](I pair) { return supernode_range<I>{tree.first(pair), tree.last(pair)}; };
  if (tree.leaves == 1) return {1, tree.last(1)};  // its pairs tell the last supernode apart, which belongs to the leaf
  const I leaf = tree.leaves - 1 - start;
  if (level == 0) return range(leaf);
  I separator = tree.leaves + 1, first = 0;
  for (I leaves = tree.leaves; leaves > I{1} << level; leaves /= 2) {
    const bool right = leaf >= first + leaves / 2;
    separator += right ? leaves / 2 : 1;
    if (right) first += leaves / 2;
  }
  return range(separator);
}

template <class I>
I tree_levels(I leaves) {
  return std::countr_zero(static_cast<std::uint64_t>(leaves)) + 1;
}

// Each thread's way from its leaf to the root.
template <class I>
void write_ways(const tree_table<I>& tree, I* to) {
  const I levels = tree_levels(tree.leaves);
  for (I thread = 0; thread < tree.leaves; ++thread) {
    for (I level = 0; level < levels; ++level) {
      const supernode_range<I> range = range_of_group(tree, thread, level);
      *to++ = range.first;
      *to++ = range.last;
    }
  }
}

}  // namespace nuq::solver
