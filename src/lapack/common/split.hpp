#pragma once

#include <array>

#include "blas/split.hpp"

// What the LAPACK adds to the ways in which the BLAS splits work.
namespace nuq::split {

// The part that a member takes, so that neighbouring parts go to members a quarter of the team apart: 0 4 1 5 2 6 3 7. Teams
// of other than whole fours keep their order.
constexpr int spread(int rank, int size) { return size % 4 == 0 ? 4 * rank % size + 4 * rank / size : rank; }

// Columns of a triangle: a part of the first half and the mirrored part of the second, which together hold about as many
// elements as any other such pair.
constexpr std::array<range, 2> paired_halves(index_t total, index_t parts, index_t part) {
  const index_t half = total / 2;
  const range first = balanced(half, parts, part), second = balanced(total - half, parts, parts - 1 - part);
  return {first, {half + second.start, second.length}};
}

}  // namespace nuq::split
