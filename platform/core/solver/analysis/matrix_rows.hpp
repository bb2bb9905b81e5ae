#pragma once

#include <algorithm>
#include <numeric>

#include "threading/work_array.hpp"

namespace nuq::solver {

// A sparse matrix by rows, of entries that come in any order. Its arrays count from 1, whoever writes and visits entries from
// 0.
template <class N, class I>
struct matrix_rows {
  I count = 0;
  work_array<I> start, columns;
  work_array<N> values;

  // each(take) calls take(row, column, value) for all entries, and the same ones again. False: no memory.
  template <class Each>
  [[nodiscard]] bool write(I rows, const Each& each) {
    count = rows;
    start = make_work<I>(rows + std::int64_t{2});
    if (!start) return false;
    std::fill_n(start.get(), rows + std::int64_t{2}, I{0});
    each([&](I row, I, const N&) { ++start[row + 2]; });
    start[0] = start[1] = 1;
    std::partial_sum(start.get() + 1, start.get() + rows + 2, start.get() + 1);
    columns = make_work<I>(start[rows + 1] - 1);
    values = make_work<N>(start[rows + 1] - 1);
    if (!columns || !values) return false;
    each([&](I row, I column, const N& value) {
      const I place = start[row + 1]++ - 1;  // starts move to where the next row begins
      columns[place] = column + 1;
      values[place] = value;
    });
    return true;
  }

  // visit(column, value), which it may change.
  template <class Visit>
  void each_in(I row, const Visit& visit) const {
    for (I e = start[row] - 1; e < start[row + 1] - 1; ++e) visit(columns[e] - 1, values[e]);
  }
};

}  // namespace nuq::solver
