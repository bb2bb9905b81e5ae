#pragma once

#include "platform/core/solver/analysis/elimination.hpp"

namespace nuq::solver {

// Orders the nodes of a graph. Those marked `last` stay out of the dissection.
template <class I>
class dissection {
 public:
  dissection(const symmetric_graph<I>& graph, const I* is_last, elimination<I>& order, memory_use& memory)
      : graph_(graph), is_last_(is_last), order_(order), memory_(memory) {}

  int run(int leaf_domains) {
    order_.leaves = static_cast<I>(leaf_domains);
    if (!order_.tree.allocate(4 * std::int64_t{leaf_domains}, memory_, 0)) return status::out_of_memory;
    if (!find_free_nodes()) return status::out_of_memory;
    order_.leaves = 1;
    order_.tree[0] = 1, order_.tree[1] = free_count_;
    std::copy_n(free_.data(), free_count_, order_.node_at.data());
    std::fill_n(order_.domain.data(), free_count_, I{0});
    append_last();
    return status::done;
  }

 private:
  bool find_free_nodes() {
    if (!free_.allocate(graph_.count, memory_)) return false;
    for (I node = 1; node <= graph_.count; ++node) {
      if (is_last_ == nullptr || is_last_[node - 1] != 1) free_[free_count_++] = node;
    }
    return true;
  }

  void append_last() {
    I place = free_count_;
    for (I node = 1; node <= graph_.count; ++node) {
      if (is_last_ == nullptr || is_last_[node - 1] != 1) continue;
      order_.domain[place] = 2 * order_.leaves;
      order_.node_at[place++] = node;
    }
    for (I i = 0; i < graph_.count; ++i) order_.place_of[order_.node_at[i] - 1] = i + 1;
  }

  const symmetric_graph<I>& graph_;
  const I* is_last_;
  elimination<I>& order_;
  memory_use& memory_;
  array<I> free_;
  I free_count_ = 0;
};

}  // namespace nuq::solver
