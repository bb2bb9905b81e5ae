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
  // Of each size from a power of 16 up to the next one, 1 among these. Zeros come first, what isn't finite last.
  std::array<std::int64_t, 513> counts = {};
  double largest = 0;

  template <class T>
  void add(const T* values, std::int64_t length) {
    for (std::int64_t i = 0; i < length; ++i) {
      const double size = std::abs(values[i]);
      largest = std::max(largest, size);
      ++counts[place(size)];
    }
  }

  // What more than a quarter of the values reach; at most 16 times less.
  double usual() const {
    std::size_t k = std::min(place(largest), counts.size() - 2) + 1;
    const std::int64_t all = std::accumulate(counts.begin() + 1, counts.begin() + k, std::int64_t{0});
    if (all == 0) return 0;
    for (std::int64_t larger = 0; 4 * larger <= all;) larger += counts[--k];
    return std::ldexp(1.0, 4 * static_cast<int>(k) - 1024);
  }

 private:
  static std::size_t place(double size) {
    const std::uint64_t exponent = std::bit_cast<std::uint64_t>(size) << 1 >> 53;  // NaN may have a sign
    return (exponent + 1) / 4;
  }
};

}  // namespace nuq::solver
