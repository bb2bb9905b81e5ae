#pragma once

#include <cstdint>

// When a dot product looks for the entries of one line in the other one instead of passing both. That needs lines whose indices
// ascend. The driver sees to that for those that may be searched; of other callers' lines nobody knows it.
namespace nuq::graph {

inline constexpr std::int64_t shortest_searched_line = 256;

constexpr bool is_far_longer(std::int64_t length, std::int64_t other) {
  constexpr std::int64_t entries_per_search = 64;
  return length >= shortest_searched_line && length / entries_per_search >= other;
}

// Row products are asked by a number to mark the entries that leave the result: other callers do that by any but 0. Two numbers
// that none of them uses say that long lines ascend, too.
constexpr std::int32_t mark_in_ascending_lines(bool mark) { return 1 << 30 | int{mark}; }
constexpr bool long_lines_ascend(std::int32_t mark) { return (mark & ~1) == mark_in_ascending_lines(false); }
constexpr bool has_mark(std::int32_t mark) { return long_lines_ascend(mark) ? mark & 1 : mark != 0; }

// Dot products of blocks get the number of a block's entries, which tells the same by being negative.
constexpr std::int64_t entries_in_ascending_lines(std::int64_t entries) { return ~entries; }

}  // namespace nuq::graph
