#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <numeric>

namespace nuq::solver {

// How large a matrix's values are, which says from where on a pivot is small. The largest ones don't: beside a few penalties of
// 10^12 all ordinary pivots would be. The average doesn't either, where many values are nothing but rounding errors.
struct value_sizes {
  // Of each size from a fourth power of 2 up to the next one, 1 among these. Zeros come first, what isn't finite last.
  std::array<std::int64_t, 513> counts = {};
  double largest = 0;

  template <class T>
  void add(const T* values, std::int64_t length) {
    for (std::int64_t i = 0; i < length; ++i) {
      const double size = std::abs(values[i]);
      largest = std::max(largest, size);
      const std::uint64_t exponent = std::bit_cast<std::uint64_t>(size) << 1 >> 53;  // NaN may have a sign
      ++counts[(exponent + 1) / 4];
    }
  }

  // What more than a quarter of the values reach; at most 16 times less.
  double usual() const {
    const std::int64_t all = std::accumulate(counts.begin() + 1, counts.end() - 1, std::int64_t{0});
    if (all == 0) return 0;
    int k = 512;
    for (std::int64_t larger = 0; 4 * larger <= all;) larger += counts[--k];
    return std::ldexp(1.0, 4 * k - 1024);
  }
};

}  // namespace nuq::solver
