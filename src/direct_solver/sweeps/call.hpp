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
  const I* ways = nullptr;                                        // other leaves than the tree's: the first pair of each way

  supernode_range<I> leaf(I number) const {
    if (ways == nullptr) return {tree.first(number), tree.last(number)};
    const I* const pair = ways + 2 * (tree.leaves - 1 - number) * tree_levels(tree.leaves);
    return {pair[0], pair[1]};
  }

  // The steps of one code, all over the same panels.
  void take_steps(std::int64_t code, const supernode_range<I>& panels, bool diagonal_follows_forward = false) {
    if (code == step::all || code == step::forward) forward = panels;
    if (code == step::all || code == step::diagonal || (code == step::forward && diagonal_follows_forward)) diagonal = panels;
    if (code == step::all || code == step::backward) backward = panels;
  }

  // As callers ask for it: 3 lets the forward sweep take all panels, 2 the backward one.
  void widen(std::int64_t mode) {
    if (mode == 3 && !forward.empty()) forward = {1, all.count};
    if (mode == 2 && !backward.empty()) backward = {1, all.count};
  }

  std::int64_t rows_before(I panel) const { return all.shape.before(all.first_column[panel - 1]); }
  // As the panels' row lists count.
  I first_row(I panel) const {
    return all.lists_scalar_rows ? static_cast<I>(rows_before(panel) + 1) : all.first_column[panel - 1];
  }
  std::int64_t scalar_order() const { return rows_before(all.count + 1); }
};

}  // namespace nuq::solver
