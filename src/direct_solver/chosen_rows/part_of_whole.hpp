#pragma once

#include "platform/core/solver/records.hpp"
#include "threading/work_array.hpp"

namespace nuq::solver {

// Whole vectors for a partial solve, column behind column. Its own ways through the factor are short, but only a whole solution
// can be corrected, which replaced pivots make necessary.
template <class T, class I>
class part_of_whole {
 public:
  work_array<T> b, x;

  // `partial`: the caller's parameter. 0 and 3 read all of b, 0 and 2 write all of x.
  part_of_whole(const solver_record<I>& record, std::int64_t partial, std::int64_t columns)
      : b(make_work<T>(record.scalar_order * columns)),
        x(make_work<T>(record.scalar_order * columns)),
        record_(record),
        partial_(partial),
        columns_(columns) {}

  bool has_memory() const { return b && x; }

  void read(const T* from) const {
    each([&](std::int64_t i, bool is_chosen) { b[i] = is_chosen || partial_ % 3 == 0 ? from[i] : T(0); });
  }
  void write(T* to) const {
    each([&](std::int64_t i, bool is_chosen) {
      if (is_chosen || partial_ % 2 == 0) to[i] = x[i];
    });
  }

 private:
  template <class Visit>
  void each(const Visit& visit) const {
    const std::int64_t n = record_.scalar_order, first_chosen = n - record_.last_rows;
    for (std::int64_t i = 0; i < n * columns_; ++i) visit(i, record_.inverse_permutation[i % n] > first_chosen);
  }

  const solver_record<I>& record_;
  std::int64_t partial_, columns_;
};

}  // namespace nuq::solver
