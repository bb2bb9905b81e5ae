#pragma once

#include <array>

#include "direct_solver/disk/panel_store.hpp"
#include "platform/core/solver/analysis/separator_tree.hpp"

// How a factorisation walks through a factor that doesn't fit into memory. The levels of the dissection are cut into groups. In
// each group the branches are worked on one after the other: a node of the lowest level with all that stand above it, up to the
// group's highest one. A branch has its nodes in memory, and everything below passes through the window. So a group reads once
// what earlier ones have written, and with all levels in one group nothing is read at all.
//
// Each level of a group has a slot in the buffers, for its largest node. A node stays in its slot from the first branch that
// meets it until it is factored, so unfinished panels never move.
namespace nuq::solver {

// Nodes count from 1: the leaves from left to right, then the separators, each behind its two halves. That is the order of
// their panels too. Levels count from 1, the leaves' own.
template <class I>
constexpr I node_above(I leaves, int level, I leaf) {
  if (level == 1) return leaf;
  const I span = I{1} << (level - 1), before = (leaf - 1) / span * span;
  return leaves + before - static_cast<I>(std::popcount(static_cast<std::uint64_t>(before))) + span - 1;
}

// One of the three data that the buffers hold.
template <class I>
struct buffered_data {
  panel_starts<I> start;
  std::int64_t size = 0;  // bytes of a number; 0: the factor has none of it
};

template <class I>
class memory_plan {
 public:
  static constexpr int kinds = 3;  // rows, values, values of U
  using lengths = std::array<position, kinds>;

  int levels = 1;
  I leaves = 1;
  int groups = 0;         // 0: there is memory for two panels only, and one thread takes them one by one
  lengths buffer{};       // numbers of each buffer
  array<I> group_levels;  // the lowest level of each group, and one past the last
  array<I> branch_nodes;  // for each leaf the nodes above it, itself included
  array<I> final_flags;   // 1 where no later branch of the group meets the node
  array<I> subtree_leaf;  // the lowest leaf below each node, 0 for a leaf
  array<I> subtree_height;
  array<I> pairs;  // first and last panel of each node

  // A status. `memory`: bytes for all buffers, 0 for as much as one group takes. If that is too little, `needed` says how much
  // would do.
  int make(const tree_table<I>& tree, I panels, const std::array<buffered_data<I>, kinds>& data, std::int64_t memory,
           memory_use& use, std::int64_t& needed) {
    data_ = data;
    leaves = tree.leaves;
    levels = static_cast<int>(tree_levels(leaves));
    const std::int64_t nodes = 2 * std::int64_t{leaves} - 1, ways = std::int64_t{levels} * leaves;
    if (!group_levels.allocate(levels + 1, use) || !branch_nodes.allocate(ways, use) || !final_flags.allocate(ways, use) ||
        !subtree_leaf.allocate(nodes, use) || !subtree_height.allocate(nodes, use) || !pairs.allocate(2 * nodes, use) ||
        !places_.allocate(2 * kinds * nodes, use)) {
      return status::out_of_memory;
    }
    write_tree(tree);
    measure(panels);
    if (!group(memory) && !take_two_panels(memory)) {
      needed = bytes(two_panels());
      return status::out_of_memory;
    }
    place_nodes();
    return status::done;
  }

  node_places places(int kind) const {
    const std::int64_t nodes = subtree_leaf.size();
    return {places_.data() + 2 * kind * nodes, places_.data() + (2 * kind + 1) * nodes};
  }
  // The first panel's room in the buffer, where one thread works alone; the second panel stands behind.
  position slot(int kind) const { return largest_panel_[levels - 1][kind]; }

 private:
  static constexpr int most_levels = 12;  // tree_table::most_leaves
  using level_lengths = std::array<lengths, most_levels>;

  void write_tree(const tree_table<I>& tree) {
    for (I leaf = 1; leaf <= leaves; ++leaf) {
      for (int level = 1; level <= levels; ++level) {
        const I span = I{1} << (level - 1), before = (leaf - 1) / span * span, node = node_above(leaves, level, leaf);
        const std::int64_t at = std::int64_t{leaf - 1} * levels + level - 1;
        branch_nodes[at] = node;
        final_flags[at] = leaf == before + span;
        subtree_leaf[node - 1] = level == 1 ? 0 : before + 1;
        subtree_height[node - 1] = static_cast<I>(level);
        const supernode_range<I> range = range_of_group(tree, leaves - leaf, static_cast<I>(level - 1));
        pairs[2 * (node - 1)] = range.first;
        pairs[2 * (node - 1) + 1] = range.last;
      }
    }
  }

  position length(int kind, I first, I last) const {
    return first > last || data_[kind].size == 0 ? 0 : data_[kind].start(last + 1) - data_[kind].start(first);
  }
  std::int64_t bytes(const lengths& numbers) const {
    std::int64_t sum = 0;
    for (int kind = 0; kind < kinds; ++kind) sum += numbers[kind] * data_[kind].size;
    return sum;
  }

  void measure(I panels) {
    for (int kind = 0; kind < kinds; ++kind) {
      total_[kind] = length(kind, 1, panels);
      for (std::int64_t node = 0; node < subtree_leaf.size(); ++node) {
        const int level = static_cast<int>(subtree_height[node]) - 1;
        const I first = pairs[2 * node], last = pairs[2 * node + 1];
        largest_node_[level][kind] = std::max(largest_node_[level][kind], length(kind, first, last));
        for (I s = first; s <= last; ++s) {
          largest_panel_[level][kind] = std::max(largest_panel_[level][kind], length(kind, s, s));
        }
      }
      for (int level = 1; level < levels; ++level) {  // and below
        largest_panel_[level][kind] = std::max(largest_panel_[level][kind], largest_panel_[level - 1][kind]);
      }
    }
  }

  // The slots of levels `first` to `last`, from 1, and the smallest window behind them.
  lengths group_length(int first, int last) const {
    lengths sum = first > 1 ? largest_panel_[first - 2] : lengths{};
    for (int level = first; level <= last; ++level) {
      for (int kind = 0; kind < kinds; ++kind) sum[kind] += largest_node_[level - 1][kind];
    }
    return sum;
  }

  // As many levels in each group as there is room for, from the leaves on: their nodes are the many small ones.
  bool group(std::int64_t memory) {
    buffer = {};
    groups = 0;
    for (int first = 1; first <= levels;) {
      int last = memory > 0 ? first - 1 : levels;
      while (last < levels && bytes(group_length(first, last + 1)) <= memory) ++last;
      if (last < first) return false;
      group_levels[groups++] = static_cast<I>(first);
      const lengths own = group_length(first, last);
      for (int kind = 0; kind < kinds; ++kind) buffer[kind] = std::max(buffer[kind], own[kind]);
      first = last + 1;
    }
    group_levels[groups] = static_cast<I>(levels + 1);
    return groups == 1 || bytes(buffer) <= memory ? widen(memory) : false;
  }

  // What is left makes the windows longer, in the proportion in which panels fill them.
  bool widen(std::int64_t memory) {
    if (groups == 1) return true;
    const double share =
        static_cast<double>(memory - bytes(buffer)) / static_cast<double>(std::max<std::int64_t>(bytes(total_), 1));
    for (int kind = 0; kind < kinds; ++kind) {
      buffer[kind] = std::min(buffer[kind] + static_cast<position>(share * static_cast<double>(total_[kind])), total_[kind]);
    }
    return true;
  }

  lengths two_panels() const {
    lengths both = largest_panel_[levels - 1];
    const position behind = both[1];  // both buffers of values have the second panel at the same place
    both[0] *= 2;
    both[1] += behind;
    if (data_[2].size > 0) both[2] += behind;
    return both;
  }
  bool take_two_panels(std::int64_t memory) {
    groups = 0;
    buffer = two_panels();
    return bytes(buffer) <= memory;
  }

  void place_nodes() {
    for (int kind = 0; kind < kinds; ++kind) {
      position* const node_place = places_.data() + 2 * kind * subtree_leaf.size();
      position* const window_place = node_place + subtree_leaf.size();
      for (std::int64_t node = 0; node < subtree_leaf.size(); ++node) {
        const int level = static_cast<int>(subtree_height[node]);
        node_place[node] = window_place[node] = 1;
        for (int g = 0; g < groups; ++g) {
          if (level < group_levels[g] || level >= group_levels[g + 1]) continue;
          for (int l = static_cast<int>(group_levels[g]); l < group_levels[g + 1]; ++l) {
            if (l < level) node_place[node] += largest_node_[l - 1][kind];
            window_place[node] += largest_node_[l - 1][kind];
          }
        }
      }
    }
  }

  std::array<buffered_data<I>, kinds> data_;
  lengths total_{};
  level_lengths largest_node_{}, largest_panel_{};
  array<position> places_;
};

}  // namespace nuq::solver
