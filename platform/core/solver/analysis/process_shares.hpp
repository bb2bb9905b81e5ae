#pragma once

#include "platform/core/solver/analysis/separator_tree.hpp"

namespace nuq::solver {

// Which process factors which panels. The processes of a node of the dissection are halved for its children, the lower ranks
// to the right, since leaves are counted from there. So a process has a part of the tree of its own, and shares the nodes
// above it with others. It has one range of panels at each level: its own leaves at level 0, all its own separators at level 1,
// because the panels of a range lie side by side in its storage, and its run of each shared node at that node's level. Runs
// have about equal columns and follow each other by rank; the lowest rank always has a shared node's first panel.
template <class I>
struct process_shares {
  I processes = 1;
  I leaves = 1;
  I* panels = nullptr;  // (first, last) for each process and level
  I* ranks = nullptr;   // (lowest, highest) for each node: 1 is the root, 2k and 2k + 1 the left and right child of k

  static std::int64_t panel_words(I processes, I leaves) { return 2 * std::int64_t{processes} * tree_levels(leaves); }
  static std::int64_t rank_words(I leaves) { return 4 * std::int64_t{leaves}; }

  I levels() const { return tree_levels(leaves); }
  supernode_range<I> of(I rank, I level) const {
    const I* pair = panels + 2 * (std::int64_t{rank} * levels() + level);
    return {pair[0], pair[1]};
  }

  // The process that has a panel at one of the levels from `level` on, which then says where. -1: nobody.
  I owner(I panel, I& level, I last_level) const {
    for (I l = level; l <= last_level; ++l) {
      for (I rank = 0; rank < processes; ++rank) {
        if (!of(rank, l).has(panel)) continue;
        level = l;
        return rank;
      }
    }
    return -1;
  }

  void share_out(const tree_table<I>& tree, const I* first_column) const {
    for (std::int64_t pair = 0; pair < panel_words(processes, leaves); pair += 2) panels[pair] = 2, panels[pair + 1] = 1;
    place(tree, first_column, 1, levels() - 1, 0, processes - 1);
  }

 private:
  void place(const tree_table<I>& tree, const I* first_column, I node, I level, I low, I high) const {
    ranks[2 * node - 2] = low;
    ranks[2 * node - 1] = high;
    if (level > 0) {
      const I half = (high - low) / 2;
      place(tree, first_column, 2 * node, level - 1, std::min(low + half + 1, high), high);
      place(tree, first_column, 2 * node + 1, level - 1, low, low + half);
    }
    const I from_right = 2 * (leaves >> level) - 1 - node;
    const supernode_range<I> all = range_of_group(tree, static_cast<I>(from_right << level), level);
    if (all.empty()) return;
    if (low == high) {
      join(low, std::min<I>(level, 1), all);
    } else {
      cut(first_column, all, level, low, high);
    }
  }

  void join(I rank, I level, supernode_range<I> more) const {
    const supernode_range<I> so_far = of(rank, level);
    if (!so_far.empty()) more = {std::min(so_far.first, more.first), std::max(so_far.last, more.last)};
    write(rank, level, more);
  }

  void cut(const I* first_column, supernode_range<I> all, I level, I low, I high) const {
    const std::int64_t begin = first_column[all.first - 1], columns = first_column[all.last] - begin, parts = high - low + 1;
    I next = all.first;
    for (I rank = low; rank <= high && next <= all.last; ++rank) {
      const std::int64_t end = begin + columns * (rank - low + 1) / parts;
      const I first = next;
      // A panel goes to the run in which its middle lies.
      while (next <= all.last && first_column[next - 1] + first_column[next] <= 2 * end) ++next;
      if (rank == low) next = std::max<I>(next, first + 1);
      if (first < next) write(rank, level, {first, static_cast<I>(next - 1)});
    }
  }

  void write(I rank, I level, supernode_range<I> range) const {
    I* pair = panels + 2 * (std::int64_t{rank} * levels() + level);
    pair[0] = range.first;
    pair[1] = range.last;
  }
};

}  // namespace nuq::solver
