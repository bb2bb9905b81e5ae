#pragma once

#include <algorithm>

#include "blas/split.hpp"

namespace nuq {

// The larger a sum has grown, the more it loses of each term: in single precision, a sum of ones ends at 2^24. So long sums are
// formed slice by slice. A slice takes far longer than the call that adds it up.
inline constexpr index_t slice_length = 16 * 1024;

// sum_of(slice) for all slices of n terms, added up.
template <class SumOf>
auto sum_in_slices(index_t n, const SumOf& sum_of) {
  auto sum = sum_of(range{0, std::min(n, slice_length)});
  for (index_t i = slice_length; i < n; i += slice_length) sum += sum_of(range{i, std::min(slice_length, n - i)});
  return sum;
}

}  // namespace nuq
