#pragma once

#include "platform/core/solver/analysis/process_shares.hpp"

namespace nuq::solver {

// The processes that work on one node of the dissection, and its panels. Of a process alone, `panels` are all that it has at
// that level, maybe of several nodes.
template <class I>
struct process_node {
  I low = 0;  // ranks
  I high = 0;
  supernode_range<I> panels;

  I size() const { return high - low + 1; }
  bool is_shared() const { return low < high; }
};

// Answers for each process which panels are its own, with whom it shares a node, and where a panel stands in its storage.
// Views of arrays that the caller keeps.
//
// A process's values lie level by level, the panels of a level side by side; any array of starts by column tells the places:
// those of L, of U, of values in blocks that differ in size, or of the entries of the matrix. Row lists are kept for more
// panels than values, since updates need them: for all leaves that the process works on, then for all separators.
template <class I>
class process_tree {
 public:
  process_tree() = default;
  process_tree(const tree_table<I>& tree, const process_shares<I>& shares, const supernodes<I>& structure)
      : tree_(tree), shares_(shares), first_column_(structure.first_column), row_start_(structure.row_start) {}

  I processes() const { return shares_.processes; }
  I levels() const { return shares_.levels(); }
  const tree_table<I>& tree() const { return tree_; }

  supernode_range<I> share(I rank, I level) const { return shares_.of(rank, level); }

  process_node<I> node_of(I rank, I level) const {
    const I nodes = shares_.leaves >> level;
    for (I node = nodes; node < 2 * nodes; ++node) {
      const I low = shares_.ranks[2 * node - 2], high = shares_.ranks[2 * node - 1];
      if (rank < low || high < rank) continue;
      process_node<I> found{low, high, share(low, level)};  // empty only if the node is
      for (I other = low + 1; other <= high; ++other) {
        if (!share(other, level).empty()) found.panels.last = share(other, level).last;
      }
      return found;
    }
    return {rank, rank, {}};
  }

  I owner(I panel) const {
    I level = 0;
    return shares_.owner(panel, level, levels() - 1);
  }

  // How much of an array with these starts belongs to the panels of a range, or to all panels that a process has.
  template <class P>
  position length(const P* starts, supernode_range<I> panels) const {
    return panels.empty() ? 0 : start_of(starts, panels.last + 1) - start_of(starts, panels.first);
  }
  template <class P>
  position length(const P* starts, I rank) const {
    return level_start(starts, rank, levels());
  }

  // Where a process keeps what it has of a level, and of a panel, from 0. -1: the panel isn't its own.
  template <class P>
  position level_start(const P* starts, I rank, I level) const {
    position sum = 0;
    for (I l = 0; l < level; ++l) sum += length(starts, share(rank, l));
    return sum;
  }
  // What places of a level's panels, counted from 0, lose to become those in the process's storage.
  template <class P>
  position level_shift(const P* starts, I rank, I level) const {
    const supernode_range<I> own = share(rank, level);
    return own.empty() ? 0 : start_of(starts, own.first) - 1 - level_start(starts, rank, level);
  }
  template <class P>
  position place(const P* starts, I rank, I panel) const {
    position before = 0;
    for (I level = 0; level < levels(); ++level) {
      const supernode_range<I> own = share(rank, level);
      if (own.has(panel)) return before + start_of(starts, panel) - start_of(starts, own.first);
      before += length(starts, own);
    }
    return -1;
  }

  // The panels of all leaves on which a process works, and all separators: it keeps their row lists in this order.
  supernode_range<I> leaves_of(I rank) const {
    supernode_range<I> found;
    for (I leaf = 0; leaf < shares_.leaves; ++leaf) {
      const I node = shares_.leaves + leaf;
      const supernode_range<I> panels = leaf_panels(leaf);
      if (rank < shares_.ranks[2 * node - 2] || shares_.ranks[2 * node - 1] < rank || panels.empty()) continue;
      if (found.empty()) found.first = panels.first;
      found.last = panels.last;
    }
    return found;
  }
  supernode_range<I> separators() const {
    return shares_.leaves == 1 ? supernode_range<I>{}
                               : supernode_range<I>{tree_.first(shares_.leaves), tree_.last(shares_.leaves)};
  }
  position row_count(supernode_range<I> panels) const {
    return panels.empty() ? 0 : row_start_[panels.last] - row_start_[panels.first - 1];
  }

  // The threads of a process start in groups at its leaves, each group with as many: a power of two, 1 in a shared leaf.
  I thread_groups(I rank, I threads) const {
    const I leaves = own_leaves(rank).count;
    I groups = 1;
    while (2 * groups <= threads && leaves > 0 && leaves % (2 * groups) == 0) groups *= 2;
    return groups;
  }
  // Group 0 has the last leaves.
  supernode_range<I> group_share(I rank, I group, I groups) const {
    if (groups == 1) return share(rank, 0);
    const leaf_run own = own_leaves(rank);
    const I each = own.count / groups;
    supernode_range<I> found;
    for (I leaf = own.first + own.count - (group + 1) * each, end = leaf + each; leaf < end; ++leaf) {
      const supernode_range<I> panels = leaf_panels(leaf);
      if (panels.empty()) continue;
      if (found.empty()) found.first = panels.first;
      found.last = panels.last;
    }
    return found;
  }

 private:
  struct leaf_run {
    I first = 0, count = 0;  // from the left
  };

  template <class P>
  position start_of(const P* starts, I panel) const {
    return starts[first_column_[panel - 1] - 1];
  }
  supernode_range<I> leaf_panels(I leaf) const { return range_of_group<I>(tree_, shares_.leaves - 1 - leaf, 0); }
  leaf_run own_leaves(I rank) const {
    leaf_run found;
    for (I leaf = shares_.leaves - 1; leaf >= 0; --leaf) {
      const I* node = shares_.ranks + 2 * (shares_.leaves + leaf) - 2;
      if (node[0] == rank && node[1] == rank) found = {leaf, static_cast<I>(found.count + 1)};
    }
    return found;
  }

  tree_table<I> tree_;
  process_shares<I> shares_;
  const I* first_column_ = nullptr;
  const position* row_start_ = nullptr;
};

}  // namespace nuq::solver
