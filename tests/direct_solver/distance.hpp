#pragma once

#include <algorithm>
#include <limits>

#include "blas/scalar.hpp"

namespace nuq::test {

// The largest difference of the first `count` elements against the largest expected one, in units of rounding error. Infinite
// when an element isn't a number.
template <class T>
double distance(const std::vector<T>& x, const std::vector<T>& expected, std::int64_t count) {
  double largest = 0, difference = 0;
  for (std::int64_t i = 0; i < count; ++i) {
    const double here = std::abs(x[i] - expected[i]);
    if (!(here <= std::numeric_limits<double>::max())) return std::numeric_limits<double>::infinity();
    largest = std::max<double>(largest, std::abs(expected[i]));
    difference = std::max(difference, here);
  }
  return difference == 0 ? 0 : difference / largest / std::numeric_limits<real_of<T>>::epsilon();
}

}  // namespace nuq::test
