#pragma once

#include "graph/rings.hpp"

// What products with a sparse vector compute with: the dense ones' rings, with a number that changes no sum. A product is never
// looked at: a row reached only by zeros is in the result.
namespace nuq::graph::sparse {

// Minus zero, so that a row whose only product is minus zero keeps its sign.
template <class R>
struct plus_times : graph::plus_times<R> {
  static constexpr R nothing = std::is_floating_point_v<R> ? R(-0.0) : R{};
};

// The first product stays, whatever the number of threads.
template <class R>
struct any_times : graph::any_times<R> {
  static constexpr R nothing{};
  static R add(R first, R) { return first; }
};

// Sums wrap around: a sparse vector has no entries for vertices that aren't reached.
struct min_plus : graph::min_plus {
  static constexpr result nothing = std::numeric_limits<result>::max();
  static result product(result a, result x) { return wrapping_sum(a, x); }
};

// Only whether a row is reached: no values are read or kept, the result's are all 1.
struct any_pair {
  using result = bl;
};
template <class Ring>
inline constexpr bool has_values = !std::is_same_v<Ring, any_pair>;

}  // namespace nuq::graph::sparse
