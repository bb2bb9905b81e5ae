#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <limits>

namespace nuq::solver {

// A factor to scale by: that rounds nothing. Any two have a product, since the size of larger ones is cut.
template <class R>
R power_of_two(double exponent) {
  constexpr double most = std::numeric_limits<R>::max_exponent / 2 - 1;
  const auto biased = static_cast<std::int64_t>(std::clamp(exponent, -most, most) + 1023.5);
  return static_cast<R>(std::bit_cast<double>(biased << 52));
}

}  // namespace nuq::solver
