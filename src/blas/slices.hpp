#pragma once

#include <algorithm>

#include "blas/round_up.hpp"
#include "blas/split.hpp"

namespace nuq {

// `total` in equal blocks, at most a quarter longer than `wanted`.
constexpr index_t block_length(index_t total, index_t wanted, index_t granule) {
  const index_t blocks = std::max<index_t>((4 * total + 3 * wanted) / (4 * wanted), 1);
  return std::max<index_t>(round_up(quotient_up(total, blocks), granule), granule);
}

// The larger a sum has grown, the more it loses of each term: in single precision, a sum of ones ends at 2^24. So long sums are
// formed slice by slice. A slice takes far longer than the call that adds it up.
inline constexpr index_t terms_a_slice = 16 * 1024;

// sum_of(slice) for all slices of n terms, added up.
template <class SumOf>
auto add_up_slices(index_t n, const SumOf& sum_of) {
  auto sum = sum_of(range{0, std::min(n, terms_a_slice)});
  for (index_t i = terms_a_slice; i < n; i += terms_a_slice) sum += sum_of(range{i, std::min(terms_a_slice, n - i)});
  return sum;
}

}  // namespace nuq
