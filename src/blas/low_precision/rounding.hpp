#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace nuq {

// Halves go away from zero; what the type can't hold becomes its largest or smallest value, and NaN the smallest. Without
// branches, so that the compiler makes vector code of it.
inline std::int32_t rounded(double value) {
  const double whole = value + std::copysign(0.5, value);
  return static_cast<std::int32_t>(std::min(std::max(-2147483648.0, whole), 2147483647.0));
}

}  // namespace nuq
