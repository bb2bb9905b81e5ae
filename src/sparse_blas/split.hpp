#pragma once

#include <algorithm>

#include "blas/split.hpp"

// Cuts of rows, columns and entries among threads, besides those of the dense routines. Like them, each function answers for
// one part alone.
namespace nuq::split {

// Part t ends at (t + 1) * total / parts, rounded down: lengths differ by one at most.
constexpr range proportional(index_t total, index_t parts, index_t part) {
  const auto cut = [&](index_t t) { return static_cast<index_t>(static_cast<__int128>(t) * total / parts); };
  return {cut(part), cut(part + 1) - cut(part)};
}

// Rows that hold equal numbers of entries, not equal rows: one full row would keep a single thread busy while the others
// wait. `pointer` has rows + 1 elements, of any base. A cut lies before the row in which its share of the entries ends.
template <class I>
range rows_by_entries(const I* pointer, index_t rows, index_t parts, index_t part) {
  if (rows < 1) return {0, 0};
  const index_t first = pointer[0], entries = pointer[rows] - first;
  if (entries < rows) return proportional(rows, parts, part);  // mostly empty rows: visiting them is the work
  const auto cut = [&](index_t t) -> index_t {
    if (t <= 0) return 0;
    if (t >= parts) return rows;
    const index_t target = first + static_cast<index_t>(static_cast<__int128>(t) * entries / parts);
    return std::max<index_t>(std::upper_bound(pointer, pointer + rows, target) - pointer - 1, 0);
  };
  const index_t start = cut(part);
  return {start, cut(part + 1) - start};
}

// Row starts and row ends are one array of rows + 1 elements when each row ends where the next begins.
template <class I>
constexpr bool one_pointer(const I* starts, const I* ends) {
  return ends == starts + 1;
}

}  // namespace nuq::split
