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

// The product added last stays, since that needs no look at what is there. So products come from the last one on: the first one
// stays, whatever the number of threads.
template <class R>
struct any_times : graph::any_times<R> {
  static constexpr R nothing{};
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

template <class Ring>
inline constexpr bool any_product_will_do = !has_values<Ring>;
template <class R>
inline constexpr bool any_product_will_do<any_times<R>> = true;

}  // namespace nuq::graph::sparse
