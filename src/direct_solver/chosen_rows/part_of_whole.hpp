#pragma once

#include "blas/split.hpp"
#include "platform/core/solver/records.hpp"
#include "threading/work_array.hpp"

namespace nuq::solver {

// Whole vectors for a partial solve. Its own ways through the factor are short, but only a whole solution can be corrected,
// which replaced pivots make necessary. A process has some rows of b and of x, column behind column.
template <class T, class I>
class part_of_whole {
 public:
  work_array<T> b, x;

  // `partial`: the caller's parameter. 0 and 3 read all of b, 0 and 2 write all of x.
  part_of_whole(const solver_record<I>& record, std::int64_t partial, std::int64_t columns, range b_rows, range x_rows)
      : b(make_work<T>(b_rows.length * columns)),
        x(make_work<T>(x_rows.length * columns)),
        record_(record),
        partial_(partial),
        columns_(columns),
        b_rows_(b_rows),
        x_rows_(x_rows) {}

  bool has_memory() const { return (b || b_rows_.length == 0) && (x || x_rows_.length == 0); }

  void read(const T* from) const {
    each(b_rows_, [&](std::int64_t i, bool is_chosen) { b[i] = is_chosen || partial_ % 3 == 0 ? from[i] : T(0); });
  }
  void write(T* to) const {
    each(x_rows_, [&](std::int64_t i, bool is_chosen) {
      if (is_chosen || partial_ % 2 == 0) to[i] = x[i];
    });
  }

 private:
  template <class Visit>
  void each(range rows, const Visit& visit) const {
    const std::int64_t first_chosen = record_.scalar_order - record_.last_rows;
    for (std::int64_t column = 0; column < columns_; ++column)
      for (std::int64_t i = 0; i < rows.length; ++i)
        visit(column * rows.length + i, record_.inverse_permutation[rows.start + i] > first_chosen);
  }

  const solver_record<I>& record_;
  std::int64_t partial_, columns_;
  range b_rows_, x_rows_;
};

}  // namespace nuq::solver
