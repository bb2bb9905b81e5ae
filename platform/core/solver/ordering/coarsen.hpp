#pragma once

#include "platform/core/solver/ordering/graph.hpp"

namespace nuq::solver::ordering {

// Pairs vertices along heavy edges, so that a cut through the smaller graph crosses light ones. mate[v] is v's partner, or -1.
template <class I>
void match(const graph<I>& g, I heaviest, random_numbers& random, I* mate, I* scratch) {
  const auto pair = [&](I v, I u) { mate[v] = u, mate[u] = v; };
  std::iota(scratch, scratch + g.count, I{0});
  random.shuffle(scratch, g.count);
  std::fill_n(mate, g.count, I{-1});
  for (I i = 0; i < g.count; ++i) {
    if (i + 16 < g.count) {  // no cache could guess what comes next
      const I far = scratch[i + 16], near = scratch[i + 8];
      __builtin_prefetch(&g.start[far]), __builtin_prefetch(&mate[far]), __builtin_prefetch(&g.neighbour[g.start[near]]);
    }
    const I v = scratch[i];
    if (mate[v] >= 0) continue;
    I partner = v, best = 0;
    // From any neighbour on: on a grid in its natural order, all pairs would point the same way.
    const I first = g.start[v], degree = g.start[v + 1] - first;
    const I turn = degree > 0 ? static_cast<I>(random.below(degree)) : 0;
    for (I k = 0; k < degree; ++k) {
      const I p = first + (k + turn < degree ? k + turn : k + turn - degree);
      const I u = g.neighbour[p], edge = g.edge_weight ? g.edge_weight[p] : 1;
      if (mate[u] >= 0 || edge <= best || g.weight[v] + g.weight[u] > heaviest) continue;
      partner = u, best = edge;
      if (!g.edge_weight) break;  // no edge is heavier
    }
    if (partner != v) pair(v, partner);
  }
  // Around a hub most vertices find no free neighbour, and some have none at all. They are paired with each other, or the
  // graph would stay large.
  I without_edges = -1;
  std::fill_n(scratch, g.count, I{-1});
  for (I v = 0; v < g.count; ++v) {
    if (mate[v] >= 0) continue;
    I& waiting = g.start[v] < g.start[v + 1] ? scratch[g.neighbour[g.start[v]]] : without_edges;
    if (waiting >= 0 && g.weight[v] + g.weight[waiting] <= heaviest)
      pair(v, waiting), waiting = -1;
    else
      waiting = v;
  }
}

// Numbers the pairs: coarse_of[v] is where v went. The answer is their number.
template <class I>
I number_pairs(const graph<I>& g, const I* mate, I* coarse_of) {
  I count = 0;
  for (I v = 0; v < g.count; ++v) coarse_of[v] = mate[v] >= 0 && mate[v] < v ? coarse_of[mate[v]] : count++;
  return count;
}

// The graph of the pairs. False: no memory.
template <class I>
[[nodiscard]] bool contract(const graph<I>& g, I count, const I* mate, const I* coarse_of, I* place, graph<I>& coarse) {
  if (!coarse.allocate(count, g.entries(), true)) return false;
  std::fill_n(place, count, I{-1});  // of each neighbour in the current row
  I end = 0, c = 0;
  for (I v = 0; v < g.count; ++v) {
    if (mate[v] >= 0 && mate[v] < v) continue;
    const I begin = end;
    coarse.weight[c] = 0;
    for (I member = v; member >= 0; member = member == v ? mate[v] : -1) {
      coarse.weight[c] += g.weight[member];
      // Without branches: whether a neighbour is new here is as good as random.
      for (I p = g.start[member], last = g.start[member + 1]; p < last; ++p) {
        const I u = coarse_of[g.neighbour[p]], edge = g.edge_weight ? g.edge_weight[p] : 1, known = place[u];
        const bool is_new = known < begin, is_itself = u == c;
        const I at = is_new || is_itself ? end : known;
        coarse.edge_weight[end] = 0;
        coarse.neighbour[at] = u;
        coarse.edge_weight[at] += edge;
        place[u] = at;
        end += is_new && !is_itself;
      }
    }
    place[c] = -1;  // it may be where the next row begins
    coarse.start[++c] = end;
  }
  return true;
}

}  // namespace nuq::solver::ordering
