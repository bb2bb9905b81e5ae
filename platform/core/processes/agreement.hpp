#pragma once

#include <cstdint>

#include "platform/core/processes/group.hpp"

// A process that fails may not leave before the others: they would wait for it for ever. So all of them meet here with what
// each found, at places that everyone reaches, and go on or give up together.
namespace nuq::distributed {

// One status for all: the smallest column at which the factorisation failed, which is positive; else the lowest error code;
// else 0.
inline std::int64_t agree(const group& processes, std::int64_t status) {
  constexpr std::int64_t column_first = std::int64_t{1} << 62;
  const std::int64_t least = processes.least(status > 0 ? status - column_first : status);
  return least < -column_first / 2 ? least + column_first : least;
}

// Whether every process has what it needs.
inline bool all_have(const group& processes, bool mine) { return processes.least(mine) != 0; }

}  // namespace nuq::distributed
