#pragma once

#include <nuq/direct_solver.h>

#include <numeric>

#include "platform/core/solver/analysis/elimination.hpp"
#include "platform/core/solver/threads.hpp"

namespace nuq::solver {

// Orders the nodes of a graph by nested dissection, then moves the leaves to the front and the separators behind them, in the
// dissection's order: that changes no nonzero. Rows marked as last stay out of it and come behind the top separator.
template <class I>
class dissection {
 public:
  dissection(const symmetric_graph<I>& graph, const row_groups<I>& groups, const I* last_rows, elimination<I>& order,
             memory_use& memory)
      : graph_(graph), groups_(groups), last_rows_(last_rows), order_(order), memory_(memory) {}

  // After prepare(). False: no memory.
  [[nodiscard]] bool run() {
    const auto order_alone = [](I count, const I* start, const I* neighbours, I* node_at, I* place_of, I* tree, I& leaves) {
      const I from_one = 1, defaults = 0, threads = solver_threads();
      I error = 0;
      if constexpr (sizeof(I) == 8) {
        nuq_pds_metis_nodend_zarelo_hcx(&count, start, neighbours, &from_one, &defaults, node_at, place_of, &threads, tree,
                                        &leaves, &error);
      } else {
        nuq_pds_lp64_metis_nodend_zarelo_hcx(&count, start, neighbours, &from_one, &defaults, node_at, place_of, &threads, tree,
                                             &leaves, &error);
      }
      return error == 0;
    };
    return order_with(order_alone) && take_order();
  }

  // The steps, for other orders and for processes that have to agree in between. False: no memory.
  [[nodiscard]] bool prepare(int leaf_domains) {
    order_.leaves = std::clamp<I>(static_cast<I>(leaf_domains), 1, tree_table<I>::most_leaves);
    order_.leaves = static_cast<I>(std::bit_ceil(static_cast<std::uint64_t>(order_.leaves)));
    return order_.tree.allocate(4 * std::int64_t{order_.leaves}, memory_) && find_free_nodes() &&
           node_at_.allocate(free_count_, memory_) && place_of_.allocate(free_count_, memory_);
  }
  template <class Order>
  [[nodiscard]] bool order_with(const Order& order) {
    if (free_count_ == 0) {
      order_.leaves = 1, order_.tree[0] = 1, order_.tree[1] = 0;
      return true;
    }
    const I *start = free_ ? start_.data() : graph_.start.data(),
            *neighbours = free_ ? neighbours_.data() : graph_.neighbours.data();
    return order(free_count_, start, neighbours, node_at_.data(), place_of_.data(), order_.tree.data(), order_.leaves);
  }
  [[nodiscard]] bool take_order() {
    if (!take_ranges()) return false;
    append_last_nodes();
    return true;
  }

 private:
  bool is_last(I node) const { return last_rows_ != nullptr && last_rows_[groups_.row(node, 0) - 1] == 1; }
  I free_node(I number) const { return free_ ? free_[number - 1] : number; }

  // The graph without the last nodes; the whole one where there are none.
  bool find_free_nodes() {
    free_count_ = graph_.count;
    if (last_rows_ == nullptr) return true;
    array<I> number;
    if (!free_.allocate(graph_.count, memory_) || !number.allocate(graph_.count, memory_, 0) ||
        !start_.allocate(graph_.count + std::int64_t{1}, memory_) || !neighbours_.allocate(graph_.neighbours.size(), memory_)) {
      return false;
    }
    free_count_ = 0;
    for (I node = 1; node <= graph_.count; ++node) {
      if (is_last(node)) continue;
      free_[free_count_++] = node;
      number[node - 1] = free_count_;
    }
    I next = 1;
    for (I i = 0; i < free_count_; ++i) {
      start_[i] = next;
      graph_.each_neighbour(free_[i], [&](I node) {
        if (number[node - 1] != 0) neighbours_[next++ - 1] = number[node - 1];
      });
    }
    start_[free_count_] = next;
    return true;
  }

  I size(I pair) const {
    return order_.tree[2 * pair] < 1 ? 0 : std::max<I>(order_.tree[2 * pair + 1] - order_.tree[2 * pair] + 1, 0);
  }

  // Gives each range its new places.
  bool take_ranges() {
    const I leaves = order_.leaves;
    array<I> separators;
    if (!separators.allocate(leaves, memory_)) return false;
    std::iota(separators.begin(), separators.end(), leaves);  // the first one is the pair for all of them
    std::sort(separators.begin() + 1, separators.end(), [&](I a, I b) { return order_.tree[2 * a] < order_.tree[2 * b]; });
    I next = 0, domain = 0;
    const auto take = [&](I pair) {
      const I count = size(pair), from = order_.tree[2 * pair] - 1;
      for (I i = 0; i < count; ++i) {
        order_.node_at[next + i] = free_node(node_at_[from + i]);
        order_.domain[next + i] = domain;
      }
      order_.tree[2 * pair] = next + 1;
      order_.tree[2 * pair + 1] = next += count;
      ++domain;
    };
    for (I leaf = 0; leaf < leaves; ++leaf) take(leaf);
    first_separator_ = next + 1;
    for (I i = 1; i < leaves; ++i) take(separators[i]);
    return true;
  }

  void append_last_nodes() {
    const I leaves = order_.leaves, begin = free_count_;
    I place = begin;
    for (I node = 1; node <= graph_.count; ++node) {
      if (!is_last(node)) continue;
      order_.domain[place] = order_.last_domain();
      order_.node_at[place++] = node;
    }
    for (I i = 0; i < graph_.count; ++i) order_.place_of[order_.node_at[i] - 1] = i + 1;
    if (leaves == 1) {
      order_.tree[1] = place;
      return;
    }
    order_.tree[2 * leaves + 3] = place;
    order_.tree[2 * leaves] = first_separator_;
    order_.tree[2 * leaves + 1] = place;
  }

  const symmetric_graph<I>& graph_;
  const row_groups<I>& groups_;
  const I* last_rows_;
  elimination<I>& order_;
  memory_use& memory_;
  array<I> free_, start_, neighbours_;  // of the graph without the last nodes
  array<I> node_at_, place_of_;
  I free_count_ = 0, first_separator_ = 1;
};

}  // namespace nuq::solver
