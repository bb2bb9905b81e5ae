/*
 * Draws a random directed graph and stores it by rows, with the columns of a row rising and
 * distinct. The generator starts from a fixed seed, so equal arguments give the same graph to both
 * sides of a comparison. Scales up to 31 keep a column within its 32-bit index.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <random>
#include <vector>

// A graph as networks of people or pages are: few vertices have most of the edges, and many have none.
namespace nuq::bench {

struct rmat_graph {
  explicit rmat_graph(int scale, std::int64_t edges_per_vertex = 32) : n(std::int64_t{1} << scale), pointer(n + 1) {
    std::mt19937_64 random(1);
    std::vector<std::uint64_t> edges(n * edges_per_vertex);
    for (std::uint64_t& edge : edges) {
      std::uint64_t from = 0, to = 0;
      for (int bit = 0; bit < scale; ++bit) {
        const double place = std::uniform_real_distribution<double>()(random);
        // Each step picks a quarter of the matrix. Up to 0.57 both bits are 0, up to 0.76 only the
        // column's is 1, up to 0.95 only the row's, and above that both are. A place of 0.8 thus
        // adds a 1 to the row and a 0 to the column.
        from = from * 2 + (place > 0.76);
        to = to * 2 + ((place > 0.57 && place <= 0.76) || place > 0.95);
      }
      // With the row in the upper half, plain sorting orders by row and then by column, and equal
      // edges become neighbours for unique to drop.
      edge = from << 32 | to;
    }
    std::sort(edges.begin(), edges.end());
    edges.erase(std::unique(edges.begin(), edges.end()), edges.end());
    for (std::uint64_t edge : edges) {
      // Counts one place late, an edge of row 3 at pointer[4], so that the running sum below turns
      // pointer[3] into the start of row 3.
      ++pointer[(edge >> 32) + 1];
      index.push_back(static_cast<std::int32_t>(edge));
      value.push_back(static_cast<std::int32_t>(random() % 100 + 1));
    }
    for (std::int64_t i = 0; i < n; ++i) pointer[i + 1] += pointer[i];
  }

  std::int64_t n;
  std::vector<std::int64_t> pointer;
  std::vector<std::int32_t> index, value;
};

}  // namespace nuq::bench
