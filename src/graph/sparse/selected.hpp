#pragma once

#include <algorithm>
#include <cstdint>

namespace nuq::graph::sparse {

// The entries of A that meet an entry of x, column after column as x has them, numbered through. A share of them may begin and
// end within a column: one vertex can have more edges than all others together.
template <class R>
struct selected_columns {
  std::int64_t count;
  const std::int64_t* before;  // count + 1 numbers: entries in the columns before this one
  const std::int64_t* begin;   // where each column's entries stand
  const R* x;

  // body(x, first entry, last entry) for each piece of a column in the share [first, last).
  template <class Body>
  void for_each_piece(std::int64_t first, std::int64_t last, const Body& body) const {
    std::int64_t column = column_of(first);
    while (first < last) {
      const std::int64_t end = std::min(before[column + 1], last), start = begin[column] - before[column];
      if (first < end) body(x ? x[column] : R{}, start + first, start + end);
      first = end;
      ++column;
    }
  }
  // The same from the last piece on.
  template <class Body>
  void for_each_piece_backward(std::int64_t first, std::int64_t last, const Body& body) const {
    for (std::int64_t column = column_of(last - 1); first < last; --column) {
      const std::int64_t from = std::max(before[column], first), start = begin[column] - before[column];
      if (from < last) body(x ? x[column] : R{}, start + from, start + last);
      last = from;
    }
  }

 private:
  std::int64_t column_of(std::int64_t entry) const { return std::upper_bound(before, before + count, entry) - before - 1; }
};

}  // namespace nuq::graph::sparse
