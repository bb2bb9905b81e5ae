#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>

#include "threading/work_array.hpp"

namespace nuq::solver::ordering {

// An undirected graph without loops: each edge stands at both of its ends. One block holds all arrays.
template <class I>
struct graph {
  I count = 0;          // vertices
  I* start = nullptr;   // count + 1 places in `neighbour`
  I* weight = nullptr;  // of the vertices
  I* label = nullptr;   // the number of each vertex in the graph that the caller ordered
  I* neighbour = nullptr;
  I* edge_weight = nullptr;  // only in coarsened graphs: original edges in each; null: all ones
  work_array<I> storage;

  // False: no memory.
  [[nodiscard]] bool allocate(I vertices, I entries, bool with_edge_weights = false) {
    const std::int64_t n = vertices, m = entries;
    storage = make_work<I>(3 * n + 1 + (with_edge_weights ? 2 * m : m));
    if (!storage) return false;
    count = vertices;
    start = storage.get();
    weight = start + n + 1;
    label = weight + n;
    neighbour = label + n;
    edge_weight = with_edge_weights ? neighbour + m : nullptr;
    start[0] = 0;
    return true;
  }

  I entries() const { return start[count]; }
  I total_weight() const { return std::accumulate(weight, weight + count, I{0}); }
};

// Small and quick. Each subgraph has a generator of its own, so that no result depends on the threads.
class random_numbers {
 public:
  explicit random_numbers(std::uint64_t seed) : state_(seed) {}
  std::uint64_t below(std::uint64_t limit) {
    state_ += step;
    std::uint64_t mixed = (state_ ^ (state_ >> 30)) * 0xbf58476d1ce4e5b9;
    mixed = (mixed ^ (mixed >> 27)) * 0x94d049bb133111eb;
    return static_cast<std::uint64_t>((static_cast<unsigned __int128>(mixed ^ (mixed >> 31)) * limit) >> 64);
  }
  void skip(std::uint64_t count) { state_ += count * step; }
  template <class I>
  void shuffle(I* numbers, I count) {
    for (I i = count; i > 1; --i) std::swap(numbers[i - 1], numbers[below(i)]);
  }

 private:
  static constexpr std::uint64_t step = 0x9e3779b97f4a7c15;
  std::uint64_t state_;
};

}  // namespace nuq::solver::ordering
