#pragma once

#include "tests/direct_solver/matrices.hpp"

// Graphs to be ordered, and how good an order is. Benchmarks may include this file too.
namespace nuq::test {

// The pattern without its diagonal; all numbers count from `base`.
template <class I>
struct graph {
  std::vector<I> row_start, neighbours;

  explicit graph(const pattern& rows, I base = 0) : row_start{base} {
    for (std::int64_t i = 0; i < std::ssize(rows); ++i) {
      for (std::int64_t j : rows[i])
        if (j != i) neighbours.push_back(static_cast<I>(j) + base);
      row_start.push_back(static_cast<I>(neighbours.size()) + base);
    }
  }
  I count() const { return static_cast<I>(row_start.size()) - 1; }
  friend bool operator==(const graph&, const graph&) = default;
};

// Entries of the factor when the vertices are eliminated in that order, its diagonal included.
template <class I>
std::int64_t factor_entries(const graph<I>& g, const std::vector<I>& vertex_at, const std::vector<I>& place_of) {
  const I n = g.count();
  std::vector<I> parent(n, -1), ancestor(n, -1), seen_by(n, -1);
  std::int64_t entries = n;
  for (I i = 0; i < n; ++i) {
    const I v = vertex_at[i];
    seen_by[i] = i;
    for (I p = g.row_start[v]; p < g.row_start[v + 1]; ++p)
      for (I k = place_of[g.neighbours[p]], next; k >= 0 && k < i; k = next) {
        next = ancestor[k];
        ancestor[k] = i;
        if (next < 0) parent[k] = i;
      }
    for (I p = g.row_start[v]; p < g.row_start[v + 1]; ++p)
      for (I k = place_of[g.neighbours[p]]; k < i && seen_by[k] != i; k = parent[k]) seen_by[k] = i, ++entries;
  }
  return entries;
}

}  // namespace nuq::test
