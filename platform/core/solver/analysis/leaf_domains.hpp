#pragma once

#include "platform/core/solver/analysis/elimination.hpp"

namespace nuq::solver {

// Leaves for an order that no dissection made. Where the elimination tree has branches, subtrees that share no row are packed
// into domains of about the same work; the columns above them come behind all leaves, as one separator. That changes no
// nonzero.
//
// Beams, bands and lines make a chain instead. It is cut into pieces, and the few rows that tie them together come last. That
// costs some nonzeros, but threads can share the work, and what makes long beams nearly singular gathers in a few small pivots,
// which can be replaced. A piece may be singular by itself where rows get their pivots from neighbours: such chains stay whole,
// as those of boundary value problems.
template <class I>
class leaf_domains {
 public:
  // `order` has been analysed with one leaf. The table of its tree has room for `leaves`.
  leaf_domains(const symmetric_graph<I>& graph, elimination<I>& order, I leaves, memory_use& memory)
      : graph_(graph), order_(order), leaves_(leaves), memory_(memory) {}

  // `has_own_pivots`: no row needs a neighbour's. False: no memory.
  [[nodiscard]] bool cut(bool has_own_pivots) {
    if (leaves_ == 1 || order_.count < shortest_chain) return true;
    if (!work_.allocate(order_.count, memory_) || !new_place_.allocate(order_.count, memory_)) return false;
    while (free_count_ > 0 && order_.domain[free_count_ - 1] == order_.last_domain()) --free_count_;
    add_work();
    const bool is_chain = is_mostly_above();
    if (is_chain) {
      if (!has_own_pivots || !cut_chain()) return true;
    } else {
      if (order_.count < smallest_tree) return true;
      pack_subtrees();
    }
    place_domains();
    if (!move_columns()) return false;
    return !is_chain || order_.analyse(graph_, memory_);
  }

 private:
  static constexpr I shortest_chain = 40, smallest_tree = 2000;  // columns: fewer are one thread's work
  static constexpr int pieces = 4;  // a leaf has at least so many subtrees, which makes leaves alike

  bool has_parent(I j) const { return order_.parent[j - 1] != 0 && order_.parent[j - 1] <= free_count_; }
  bool is_above(I j) const { return work_[j - 1] > most_; }
  bool ends_subtree(I j) const { return !is_above(j) && (!has_parent(j) || is_above(order_.parent[j - 1])); }

  double own_work(I j) const {
    constexpr double beside_products = 20;
    return beside_products + static_cast<double>(order_.nonzeros[j - 1]) * static_cast<double>(order_.nonzeros[j - 1]);
  }
  // Each column's, with all that stand below it: children come before their parents.
  void add_work() {
    std::fill(work_.begin(), work_.end(), 0.0);
    for (I j = 1; j <= free_count_; ++j) {
      work_[j - 1] += own_work(j);
      (has_parent(j) ? work_[order_.parent[j - 1] - 1] : all_) += work_[j - 1];
    }
    most_ = all_ / static_cast<double>(pieces * leaves_);
  }
  bool is_mostly_above() const {
    return std::count_if(work_.begin(), work_.begin() + free_count_, [&](double work) { return work > most_; }) >
           free_count_ / 2;
  }
  I leaf_at(double done, double all) const {
    return std::min(static_cast<I>(done / all * static_cast<double>(leaves_)), leaves_ - 1);
  }

  // Subtrees are runs of places, and keep their order.
  void pack_subtrees() {
    double all = 0, done = 0;
    for (I j = 1; j <= free_count_; ++j) all += ends_subtree(j) ? work_[j - 1] : 0;
    for (I j = 1, leaf = 0; j <= free_count_; ++j) {
      order_.domain[j - 1] = is_above(j) ? leaves_ : leaf;
      if (ends_subtree(j)) leaf = leaf_at(done += work_[j - 1], all);
    }
  }

  // False: it stays whole. An order may take what hangs on the chain before the chain itself. Then nearly all other rows would
  // tie the pieces together, and fill up.
  bool cut_chain() {
    I* const leaf_begins = new_place_.data();  // for each column; it has no other use yet
    double done = 0;
    for (I j = 1, leaf = 0, begin = 1; j <= free_count_; ++j) {
      if (const I next = leaf_at(done += own_work(j), all_); next != leaf) leaf = next, begin = j;
      order_.domain[j - 1] = leaf;
      leaf_begins[j - 1] = begin;
    }
    I ties = 0;
    for (I j = 1; j <= free_count_; ++j) {
      bool meets_earlier_leaf = false;
      graph_.each_neighbour(order_.node_at[j - 1],
                            [&](I other) { meets_earlier_leaf |= order_.place_of[other - 1] < leaf_begins[j - 1]; });
      if (meets_earlier_leaf) order_.domain[j - 1] = leaves_, ++ties;
    }
    // Along a chain no more rows tie two pieces together than a column has.
    if (ties <= leaves_ * *std::max_element(order_.nonzeros.begin(), order_.nonzeros.begin() + free_count_)) return true;
    std::fill_n(order_.domain.data(), free_count_, I{0});
    return false;
  }

  void place_domains() {
    I* const tree = order_.tree.data();
    std::fill_n(tree, 2 * leaves_ + 2, I{0});
    for (I j = 0; j < free_count_; ++j) ++tree[2 * order_.domain[j] + 1];
    I end = 0;
    for (I domain = 0; domain <= leaves_; ++domain) {
      tree[2 * domain] = end + 1;
      end += std::exchange(tree[2 * domain + 1], end);
    }
    for (I j = 0; j < free_count_; ++j) new_place_[j] = ++tree[2 * order_.domain[j] + 1];
    // Rows that come last stay where they are, and belong to the separator.
    for (I j = free_count_; j < order_.count; ++j) {
      new_place_[j] = j + 1;
      order_.domain[j] = 2 * leaves_;
    }
    tree[2 * leaves_ + 1] = order_.count;
    std::copy_n(tree + 2 * leaves_, 2, tree + 2 * leaves_ + 2);
    for (I pair = leaves_ + 2; pair < 2 * leaves_; ++pair) {
      tree[2 * pair] = order_.count + 1;
      tree[2 * pair + 1] = order_.count;
    }
    order_.leaves = leaves_;
  }

  [[nodiscard]] bool move_columns() {
    for (I& parent : order_.parent) parent = parent != 0 ? new_place_[parent - 1] : 0;
    for (I& place : order_.place_of) place = new_place_[place - 1];
    return move(order_.node_at) && move(order_.domain) && move(order_.parent) && move(order_.nonzeros);
  }
  [[nodiscard]] bool move(array<I>& of_place) {
    array<I> moved;
    if (!moved.allocate(order_.count, memory_)) return false;
    for (I j = 0; j < order_.count; ++j) moved[new_place_[j] - 1] = of_place[j];
    of_place = std::move(moved);
    return true;
  }

  const symmetric_graph<I>& graph_;
  elimination<I>& order_;
  const I leaves_;
  memory_use& memory_;
  I free_count_ = order_.count;  // without the rows that come last
  double all_ = 0, most_ = 0;    // work: of the whole factor, and in a subtree of a leaf
  array<double> work_;
  array<I> new_place_;
};

}  // namespace nuq::solver
