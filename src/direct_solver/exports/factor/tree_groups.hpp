#pragma once

#include "direct_solver/analysis/routines.hpp"
#include "direct_solver/factor/team.hpp"
#include "platform/core/solver/analysis/separator_tree.hpp"

namespace nuq::solver {

// In which order threads may take the panels of a range: first those without a child there, as negative numbers, then each one
// behind its last child. `children` is scratch memory; it and the order have a place for every panel.
template <class I>
void write_order_of_work(const supernode_range<I>& range, const I* parent, std::int64_t* children, I* order) {
  const auto parent_of = [&](I s) { return parent[s - 1] <= range.last ? parent[s - 1] : I(0); };
  I end = range.first;
  for (I s = range.first; s <= range.last; ++s) children[s - 1] = 0;
  for (I s = range.first; s <= range.last; ++s) {
    if (parent_of(s) != 0) ++children[parent_of(s) - 1];
    if (children[s - 1] == 0) order[end++ - 1] = -s;
  }
  for (I place = range.first; place < end; ++place) {
    const I up = parent_of(std::abs(order[place - 1]));
    if (up != 0 && --children[up - 1] == 0) order[end++ - 1] = up;
  }
}

// A dissected matrix, folded to two halves of its leaves and all separators: each half has a group of threads, which stays near
// its panels. A group that has finished helps the other one, then all go on with the separators.
template <class T, class I>
class tree_groups {
 public:
  tree_groups(const factor_call<T, I>& call, const tree_table<I>& tree) : call_(call) {
    if (tree.leaves <= 1) {
      ranges_[0] = {1, call.all.count};
      return;
    }
    ranges_[0] = span(tree, 0, tree.leaves / 2);
    ranges_[1] = span(tree, tree.leaves / 2, tree.leaves);
    ranges_[2] = span(tree, tree.leaves, tree.leaves + 1);
  }

  // One range behind the other: then every panel comes after those that it waits for.
  bool has_all_panels() const {
    I next = 1;
    for (const supernode_range<I>& range : ranges_) {
      if (range.empty()) continue;
      if (range.first != next) return false;
      next = range.last + 1;
    }
    return next == call_.all.count + 1;
  }

  void write_order_of_work(const I* parent, I* order) const {
    for (const supernode_range<I>& range : ranges_) solver::write_order_of_work(range, parent, call_.places, order);
  }

  // As dynamic_loop.
  std::int64_t run(int threads, pivot_counts& counts) const {
    if (!has_all_panels()) return status::invalid;
    threads = paying_threads_for(call_, threads);
    std::int64_t next[3] = {ranges_[0].first, ranges_[1].first, ranges_[2].first};
    return factor_on_team(call_, threads, counts, [&](panel_worker<T, I>& worker, int rank, int size) {
      const int own = 2 * rank / size;
      for (int group : {own, 1 - own, 2}) {
        for (std::int64_t panel; nuq_pds_get_jpanel(group + 1, &panel, next), panel <= ranges_[group].last;) {
          worker.run(static_cast<I>(panel));
        }
      }
    });
  }

 private:
  static supernode_range<I> span(const tree_table<I>& tree, I begin, I end) {
    supernode_range<I> all;
    for (I pair = begin; pair < end; ++pair) {
      if (tree.last(pair) < tree.first(pair) || tree.first(pair) < 1) continue;
      if (all.empty()) all.first = tree.first(pair);
      all.last = tree.last(pair);
    }
    return all;
  }

  const factor_call<T, I>& call_;
  supernode_range<I> ranges_[3];
};

}  // namespace nuq::solver
