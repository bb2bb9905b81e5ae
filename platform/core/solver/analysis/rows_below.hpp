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
    array<I> child, sibling, seen_by;
    if (!start.allocate(count + std::int64_t{1}, memory) || !child.allocate(count, memory, 0) ||
        !sibling.allocate(count, memory) || !seen_by.allocate(order.count, memory, 0)) {
      return status::out_of_memory;
    }
    start[0] = 0;
    for (I s = 0; s < count; ++s) start[s + 1] = start[s] + order.nonzeros[partition.first[s + 1] - 2] - 1;
    if (!places.allocate(start[count], memory)) return status::out_of_memory;

    for (I s = 0; s < count; ++s) {
      const I end = partition.first[s + 1];
      I* const begin = places.data() + start[s];
      I* next = begin;
      const auto add = [&](I place) {
        if (place < end || seen_by[place - 1] == s + 1) return;
        seen_by[place - 1] = s + 1;
        *next++ = place;
      };
      for (I c = child[s]; c != 0; c = sibling[c - 1]) {
        std::for_each(places.data() + start[c - 1], places.data() + start[c], add);
      }
      for (I j = partition.first[s]; j < end; ++j) {
        const I node = order.node_at[j - 1];
        for (I e = graph.start[node - 1]; e < graph.start[node]; ++e) add(order.place_of[graph.neighbours[e - 1] - 1]);
      }
      std::sort(begin, next);
      if (next == begin) continue;
      const I* const parent_end = std::upper_bound(partition.first.begin(), partition.first.begin() + count, *begin);
      const I parent = static_cast<I>(parent_end - partition.first.begin());
      sibling[s] = child[parent - 1];
      child[parent - 1] = s + 1;
    }
    return status::done;
  }
};

}  // namespace nuq::solver
