#pragma once

#include <utility>

#include "platform/core/solver/analysis/graph.hpp"

namespace nuq::solver {

// Counts the nonzeros in each column of the factor, in hardly more time than it takes to read the matrix. The factor's row i
// has a subtree of the elimination tree: all nodes on the ways from the matrix's entries in that row up to i. Column j is as
// long as there are such subtrees with j. Each leaf of a row's subtree adds one to the columns above it, and takes it away
// again where its way meets that of the leaf before. That place is found quickly if nodes come in postorder: each behind its
// whole subtree.
template <class I>
class column_counts {
 public:
  // `parent` of each place, 0 for a root; `postorder` has all places.
  column_counts(I count, const I* parent, const I* postorder) : count_(count), parent_(parent), postorder_(postorder) {}

  // Diagonals included.
  [[nodiscard]] bool run(const symmetric_graph<I>& graph, const I* node_at, const I* place_of, I* counts, memory_use& memory) {
    if (!rows_.allocate(count_, memory, row{0, 0}) || !first_below_.allocate(count_, memory, 0) ||
        !ancestor_.allocate(count_, memory)) {
      return false;
    }
    for (I k = 1; k <= count_; ++k) {
      const I j = postorder_[k - 1];
      counts[j - 1] = first_below_[j - 1] == 0;  // a leaf of the whole tree is one of its own row's subtree
      for (I above = j; above != 0 && first_below_[above - 1] == 0; above = parent_[above - 1]) first_below_[above - 1] = k;
      ancestor_[j - 1] = j;
    }
    for (I k = 1; k <= count_; ++k) {
      const I j = postorder_[k - 1];
      if (parent_[j - 1] != 0) --counts[parent_[j - 1] - 1];
      graph.each_neighbour(node_at[j - 1], [&](I node) {
        const I i = place_of[node - 1];
        if (i > j) add_entry(i, j, counts);
      });
      if (parent_[j - 1] != 0) ancestor_[j - 1] = parent_[j - 1];
    }
    for (I j = 1; j <= count_; ++j)
      if (parent_[j - 1] != 0) counts[parent_[j - 1] - 1] += counts[j - 1];
    return true;
  }

 private:
  struct row {
    I last_first;  // first_below_ of the last leaf
    I last_leaf;
  };

  void add_entry(I i, I j, I* counts) {
    row& r = rows_[i - 1];
    if (first_below_[j - 1] <= r.last_first) return;  // another leaf's way passes here
    r.last_first = first_below_[j - 1];
    ++counts[j - 1];
    const I before = std::exchange(r.last_leaf, j);
    if (before != 0) --counts[root_above(before) - 1];
  }
  I root_above(I j) {
    I root = j;
    while (ancestor_[root - 1] != root) root = ancestor_[root - 1];
    while (j != root) j = std::exchange(ancestor_[j - 1], root);
    return root;
  }

  const I count_;
  const I *parent_, *postorder_;
  array<row> rows_;
  array<I> first_below_;  // of each place: where in postorder its subtree begins
  array<I> ancestor_;     // on the way to the root of what has been visited
};

}  // namespace nuq::solver
