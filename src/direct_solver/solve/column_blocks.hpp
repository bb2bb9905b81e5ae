#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/core/solver/records.hpp"

namespace nuq::solver {

// Many right-hand sides are solved and corrected some at a time: together, the vectors in between would take several times the
// memory of all solutions.
enum class factor_reads : std::int64_t { memory = 1, disk = 8 };  // from disk the factor comes anew for each block

inline constexpr std::int64_t least_at_once = 32;  // enough columns for fast products, even where these are long

// More than the most make products no faster.
template <class T>
std::int64_t columns_at_once(std::int64_t n, factor_reads from) {
  constexpr std::int64_t most = 256, usual_bytes = 1 << 27;
  const std::int64_t usual = usual_bytes / (n * static_cast<std::int64_t>(sizeof(T)));
  return static_cast<std::int64_t>(from) * std::clamp(usual, least_at_once, most);
}

// solve(first column, count) answers with a status; an error ends it. The blocks have nearly equal widths.
template <class Solve>
int each_column_block(std::int64_t columns, std::int64_t at_once, const Solve& solve) {
  const std::int64_t blocks = (columns + at_once - 1) / at_once;
  for (std::int64_t block = 0; block < blocks; ++block) {
    const std::int64_t first = columns * block / blocks, end = columns * (block + 1) / blocks;
    if (const int error = solve(first, end - first); error != status::done) return error;
  }
  return status::done;
}

}  // namespace nuq::solver
