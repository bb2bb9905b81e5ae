#pragma once

#include "platform/core/solver/analysis/pattern_rows.hpp"
#include "platform/core/solver/ordering/graph.hpp"

namespace nuq::solver::ordering {

// leader[v]: the vertex in whose place v is ordered; -1 for one that isn't ordered but comes last.
template <class I>
void lead_themselves(const pattern_rows<I>& g, I* leader) {
  std::iota(leader, leader + g.count, I{0});
}

// Vertices that have the same neighbours and each other follow the first of them. False: no memory.
template <class I>
[[nodiscard]] bool merge_twins(const pattern_rows<I>& g, I* leader) {
  const auto key = make_work<std::uint64_t>(g.count);
  const auto seen_by = make_work<I>(g.count);
  if (!key || !seen_by) return false;
  const auto mix = [](std::uint64_t v) {
    v = (v + 1) * 0x9e3779b97f4a7c15;
    return v ^ v >> 32;
  };
  for (I v = 0; v < g.count; ++v) {
    key[v] = mix(v);
    g.for_each_in(v, [&](I u) { key[v] += u == v ? 0 : mix(u); });
    seen_by[v] = leader[v] = -1;
  }
  for (I v = 0; v < g.count; ++v) {
    if (leader[v] >= 0) continue;
    leader[v] = v;
    g.for_each_in(v, [&](I twin) {
      if (key[twin] != key[v] || leader[twin] >= 0 || g.length(twin) != g.length(v)) return;
      if (seen_by[v] != v) {
        seen_by[v] = v;
        g.for_each_in(v, [&](I u) { seen_by[u] = v; });
      }
      bool same = true;
      g.for_each_in(twin, [&](I u) { same = same && seen_by[u] == v; });
      if (same) leader[twin] = v;
    });
  }
  return true;
}

// Vertices with more than `factor` times the average neighbours would make every separator heavy.
template <class I>
void leave_out_hubs(const pattern_rows<I>& g, double factor, I* leader) {
  const double most = factor * g.entries() / std::max<I>(g.count, 1);
  for (I v = 0; v < g.count; ++v) leader[v] = g.length(v) <= most ? v : -1;
}

template <class I>
I count_leaders(const pattern_rows<I>& g, const I* leader) {
  I count = 0;
  for (I v = 0; v < g.count; ++v) count += leader[v] == v;
  return count;
}

// The graph of the leaders, each with the weight of those it stands for. number[v] is the leader v's number there.
// False: no memory.
template <class I, class J>
[[nodiscard]] bool merge(const pattern_rows<I>& g, const I* leader, J count, J* number, graph<J>& merged) {
  std::int64_t entries = 0;
  J next = 0;
  for (I v = 0; v < g.count; ++v)
    if (leader[v] == v) number[v] = next++, entries += g.length(v);
  if (!merged.allocate(count, static_cast<J>(entries))) return false;
  std::fill_n(merged.weight, count, J{0});
  std::iota(merged.label, merged.label + count, J{0});
  J end = 0;
  for (I v = 0; v < g.count; ++v) {
    if (leader[v] >= 0) ++merged.weight[number[leader[v]]];
    if (leader[v] != v) continue;
    g.for_each_in(v, [&](I u) {
      if (leader[u] == u && u != v) merged.neighbour[end++] = number[u];
    });
    merged.start[number[v] + 1] = end;
  }
  return true;
}

}  // namespace nuq::solver::ordering
