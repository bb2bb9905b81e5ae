/*
 * Numbers each side's vertices in a first pass, which also bounds the room they need, and copies
 * weights, labels and inner edges in a second.
 */
#pragma once

#include "platform/core/solver/ordering/refine.hpp"

namespace nuq::solver::ordering {

// The graph of each side, without the separator. `number` is scratch for g.count numbers. False: no memory.
template <class I>
[[nodiscard]] bool split(const graph<I>& g, const side* where, I* number, graph<I>& left_part, graph<I>& right_part) {
  graph<I>* parts[2] = {&left_part, &right_part};
  I count[3] = {0, 0, 0}, entries[3] = {0, 0, 0};
  for (I v = 0; v < g.count; ++v) {
    number[v] = count[where[v]]++;
    // Edges to the separator count here though they are dropped below, so this is an upper bound.
    entries[where[v]] += g.start[v + 1] - g.start[v];
  }
  for (int s : {left, right})
    if (!parts[s]->allocate(count[s], entries[s])) return false;
  I end[2] = {0, 0};
  for (I v = 0; v < g.count; ++v) {
    const side s = where[v];
    if (s == separator) continue;
    graph<I>& part = *parts[s];
    part.weight[number[v]] = g.weight[v];
    part.label[number[v]] = g.label[v];
    for (I p = g.start[v]; p < g.start[v + 1]; ++p)
      if (where[g.neighbour[p]] == s) part.neighbour[end[s]++] = number[g.neighbour[p]];
    // Vertices come in the order in which they were numbered, so each start closes its vertex's
    // edges.
    part.start[number[v] + 1] = end[s];
  }
  return true;
}

}  // namespace nuq::solver::ordering
