#pragma once

#include "blas/split.hpp"

namespace nuq {

// What two ranges have in common; empty when that is nothing.
constexpr range common(range a, range b) {
  const index_t start = std::max(a.start, b.start);
  return {start, std::max<index_t>(std::min(a.end(), b.end()) - start, 0)};
}

}  // namespace nuq
