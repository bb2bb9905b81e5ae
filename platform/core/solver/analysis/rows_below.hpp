#pragma once

#include "platform/core/solver/analysis/supernode_partition.hpp"

namespace nuq::solver {

// The rows below each supernode, as places: those of the matrix's entries in its columns, and those of its children.
template <class I>
class rows_below {
 public:
  array<std::int64_t> start;  // count + 1, from 0
  array<I> places;

  int build(const symmetric_graph<I>& graph, const elimination<I>& order, const supernode_partition<I>& partition,
            memory_use& memory) {
    const I count = partition.count;
    array<I> seen_by;
    if (!start.allocate(count + std::int64_t{1}, memory) || !child_.allocate(count, memory, 0) ||
        !sibling_.allocate(count, memory) || !seen_by.allocate(order.count, memory)) {
      return status::out_of_memory;
    }
    start[0] = 0;
    for (I s = 0; s < count; ++s) start[s + 1] = start[s] + order.nonzeros[partition.first[s + 1] - 2] - 1;
    if (!places.allocate(start[count], memory)) return status::out_of_memory;
    link_children(order, partition, seen_by.data());
    std::fill(seen_by.begin(), seen_by.end(), I{0});

    // Different leaves meet the same rows only behind all leaves.
    const I border = order.first_behind_leaves(), behind = order.count + 1 - border;
    std::atomic<bool> complete{true};
    order.for_each_leaf(graph, [&](I first, I last) {
      if (last < first) return;
      const auto behind_seen_by = make_work<I>(behind);
      if (!behind_seen_by) return complete.store(false, std::memory_order_relaxed);
      std::fill_n(behind_seen_by.get(), behind, I{0});
      collect(graph, order, partition, first, last,
              [&](I place) -> I& { return place < border ? seen_by[place - 1] : behind_seen_by[place - border]; });
    });
    if (!complete) return status::out_of_memory;  // what stands behind would read rows that nobody has written
    collect(graph, order, partition, border, order.count, [&](I place) -> I& { return seen_by[place - 1]; });
    child_.release();
    sibling_.release();
    return status::done;
  }

 private:
  // The first row below a supernode belongs to its parent.
  void link_children(const elimination<I>& order, const supernode_partition<I>& partition, I* supernode_at) {
    for (I s = partition.count; s > 0; --s) {
      std::fill(supernode_at + partition.first[s - 1] - 1, supernode_at + partition.first[s] - 1, s);
      const I parent = order.parent[partition.first[s] - 2];
      if (parent == 0) continue;
      I& child = child_[supernode_at[parent - 1] - 1];
      sibling_[s - 1] = child;
      child = s;
    }
  }

  // For the supernodes from place `first` to `last`, whose children are done. seen_by(place): the last one that met it.
  template <class SeenBy>
  void collect(const symmetric_graph<I>& graph, const elimination<I>& order, const supernode_partition<I>& partition, I first,
               I last, const SeenBy& seen_by) {
    const I* const begin = std::lower_bound(partition.first.begin(), partition.first.begin() + partition.count, first);
    for (I s = static_cast<I>(begin - partition.first.begin()); s < partition.count && partition.first[s] <= last; ++s) {
      const I end = partition.first[s + 1];
      I* const own = places.data() + start[s];
      I* next = own;
      const auto add = [&](I place) {
        if (place < end || std::exchange(seen_by(place), s + 1) == s + 1) return;
        *next++ = place;
      };
      for (I c = child_[s]; c != 0; c = sibling_[c - 1]) {
        std::for_each(places.data() + start[c - 1], places.data() + start[c], add);
      }
      for (I j = partition.first[s]; j < end; ++j)
        graph.each_neighbour(order.node_at[j - 1], [&](I node) { add(order.place_of[node - 1]); });
      std::sort(own, next);
    }
  }

  array<I> child_, sibling_;  // supernodes from 1
};

}  // namespace nuq::solver
