#pragma once

#include <bit>

#include "platform/core/solver/ordering/graph.hpp"

namespace nuq::solver::ordering {

// Orders a small part of a graph, whose other neighbours all have their places: always the vertex next whose elimination joins
// the fewest others. Placed neighbours count too, or vertices beside a separator would go first and join much of it. The
// neighbours of each vertex are a row of bits, so that eliminating one takes a few operations on whole words.
// position[v] of the whole graph's vertex v gets its place, up to end - 1; it is negative before. False: no memory.
template <class I>
[[nodiscard]] bool order_by_minimum_degree(const graph<I>& whole, const graph<I>& part, I end, I* position) {
  using word = std::uint64_t;
  const I n = part.count;
  const auto for_each_placed = [&](I v, const auto& visit) {
    const I label = part.label[v];
    for (I p = whole.start[label]; p < whole.start[label + 1]; ++p)
      if (position[whole.neighbour[p]] >= 0) visit(whole.neighbour[p]);
  };
  std::int64_t outside = 0;
  for (I v = 0; v < n; ++v) for_each_placed(v, [&](I) { ++outside; });
  const auto placed = make_work<I>(outside);
  if (!placed) return false;
  I* last = placed.get();
  for (I v = 0; v < n; ++v) for_each_placed(v, [&](I u) { *last++ = u; });
  std::sort(placed.get(), last);
  last = std::unique(placed.get(), last);

  const std::int64_t columns = n + (last - placed.get()), words = (columns + 63) / 64;
  const auto bits = make_work<word>(n * words);
  const auto weight = make_work<I>(columns), degree = make_work<I>(n);
  if (!bits || !weight || !degree) return false;
  std::copy_n(part.weight, n, weight.get());
  std::transform(placed.get(), last, weight.get() + n, [&](I u) { return whole.weight[u]; });
  std::fill_n(bits.get(), n * words, 0);
  const auto row = [&](I v) { return bits.get() + v * words; };
  const auto join = [&](I v, std::int64_t column) { row(v)[column / 64] |= word{1} << column % 64; };
  const auto for_each_neighbour = [&](I v, const auto& visit) {
    for (std::int64_t k = 0; k < words; ++k)
      for (word left = row(v)[k]; left != 0; left &= left - 1) visit(static_cast<I>(64 * k + std::countr_zero(left)));
  };
  const auto weigh = [&](I v) {
    I sum = 0;
    for_each_neighbour(v, [&](I u) { sum += weight[u]; });
    return sum;
  };
  for (I v = 0; v < n; ++v) {
    for (I p = part.start[v]; p < part.start[v + 1]; ++p) join(v, part.neighbour[p]);
    for_each_placed(v, [&](I u) { join(v, n + (std::lower_bound(placed.get(), last, u) - placed.get())); });
    degree[v] = weigh(v);
  }
  constexpr I gone = -1;
  for (I next = end - n; next < end; ++next) {
    I v = gone;
    for (I u = 0; u < n; ++u)
      if (degree[u] != gone && (v == gone || degree[u] < degree[v])) v = u;
    position[part.label[v]] = next;
    degree[v] = gone;
    for_each_neighbour(v, [&](I u) {
      if (u >= n) return;
      for (std::int64_t k = 0; k < words; ++k) row(u)[k] |= row(v)[k];
      row(u)[v / 64] &= ~(word{1} << v % 64);
      row(u)[u / 64] &= ~(word{1} << u % 64);
      degree[u] = weigh(u);
    });
  }
  return true;
}

}  // namespace nuq::solver::ordering
