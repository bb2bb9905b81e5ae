#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "graph/types.hpp"

// What products of a matrix with a dense vector compute with. Operands are converted to the result type first. `product` joins
// a matrix value with one of x, `unread` takes x's value alone, `add` joins two products of a row.
namespace nuq::graph {

// Integers wrap around.
template <class R>
R wrapping_sum(R a, R b) {
  if constexpr (std::is_integral_v<R>)
    return static_cast<R>(static_cast<std::make_unsigned_t<R>>(a) + static_cast<std::make_unsigned_t<R>>(b));
  else
    return a + b;
}
template <class R>
R wrapping_product(R a, R b) {
  if constexpr (std::is_integral_v<R>)
    return static_cast<R>(static_cast<std::make_unsigned_t<R>>(a) * static_cast<std::make_unsigned_t<R>>(b));
  else
    return a * b;
}

template <class R>
struct plus_times {
  using result = R;
  static constexpr bool first_is_enough = false;
  static R product(R a, R x) { return wrapping_product(a, x); }
  static R add(R sum, R product) { return wrapping_sum(sum, product); }
  static bool contributes(R) { return true; }
};

// Any of the products will do.
template <class R>
struct any_times {
  using result = R;
  static constexpr bool first_is_enough = true;
  static R product(R a, R x) { return wrapping_product(a, x); }
  static R add(R, R product) { return product; }
  static bool contributes(R) { return true; }
};

// Shortest paths: the highest number stands for a vertex that isn't reached yet. One edge more must not make it a negative
// distance, which would win everywhere.
struct min_plus {
  using result = std::int32_t;
  static constexpr bool first_is_enough = false;
  static constexpr result unreached = std::numeric_limits<result>::max();
  static result product(result a, result x) { return x == unreached ? unreached : wrapping_sum(a, x); }
  static result add(result least, result product) { return std::min(least, product); }
  static bool contributes(result x) { return x != unreached; }
};

}  // namespace nuq::graph
