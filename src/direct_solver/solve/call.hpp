#pragma once

#include "platform/core/solver/analysis/separator_tree.hpp"
#include "platform/core/solver/supernode/sweep.hpp"

namespace nuq::solver {

// A solve with a factor, or steps of one. Nothing writes to the factor, so any number of them can run at the same time.
template <class T, class I>
struct solve_call {
  factor<T, I> all;
  solve_rules rules;
  columns_view<T> x;                                              // in the factor's order, also between the steps
  tree_table<I> tree = {};                                        // one leaf: unknown
  supernode_range<I> forward = {}, diagonal = {}, backward = {};  // an empty one: this step doesn't run
  const I* ways = nullptr;  // null, or the leaves are the first pairs of the threads' ways

  supernode_range<I> leaf(I number) const {
    if (ways == nullptr) return {tree.first(number), tree.last(number)};
    const I* const pair = ways + 2 * (tree.leaves - 1 - number) * tree_levels(tree.leaves);
    return {pair[0], pair[1]};
  }

  // The steps of one code over these panels; in mode 3 the forward sweep takes all of them, in mode 2 the backward one.
  void take_steps(std::int64_t code, const supernode_range<I>& panels, bool diagonal_follows_forward = false,
                  std::int64_t mode = 0) {
    const supernode_range<I> every{1, all.count};
    if (code == step::all || code == step::forward) forward = mode == 3 ? every : panels;
    if (code == step::all || code == step::diagonal || (code == step::forward && diagonal_follows_forward)) diagonal = panels;
    if (code == step::all || code == step::backward) backward = mode == 2 ? every : panels;
  }

  // The dissection as callers have it, for one leaf or more: its table, and behind that the threads' ways.
  void follow(const I* table, I leaves) {
    tree = {table, leaves};
    if (leaves > 1) ways = table + tree_table<I>::by_thread;
  }

  std::int64_t rows_before(I panel) const { return all.shape.before(all.first_column[panel - 1]); }
  std::int64_t scalar_order() const { return rows_before(all.count + 1); }
};

}  // namespace nuq::solver
