#pragma once

#include <cstdint>

// When a dot product looks for the entries of one line in the other one instead of passing both. That needs lines whose indices
// ascend, which the driver sees to for those that may be searched.
namespace nuq::graph {

inline constexpr std::int64_t shortest_searched_line = 256;

constexpr bool is_far_longer(std::int64_t length, std::int64_t other) {
  constexpr std::int64_t entries_per_search = 64;
  return length >= shortest_searched_line && length / entries_per_search >= other;
}

}  // namespace nuq::graph
