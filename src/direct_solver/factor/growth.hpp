#pragma once

#include "blas/magnitude.hpp"
#include "platform/core/solver/records.hpp"

namespace nuq::solver {

// Pivots that are small, but not small enough to be replaced, make a factor of values near 1 grow, and it loses as many digits.
// Up to this size no more than half of them.
template <class R>
R most_growth() {
  return 1 / (10 * std::sqrt(std::numeric_limits<R>::epsilon()));
}
template <class T>
bool has_grown(const T* values, std::int64_t count, real_of<T> most) {
  std::int64_t found = 0;  // a loop that goes on to the end works on several values at a time
  for (std::int64_t i = 0; i < count; ++i) found |= abs1(values[i]) > most;
  return found != 0;
}
template <class T, class I>
bool has_grown(const solver_record<I>& record, const factor_set<I>& set) {
  const real_of<T> most = most_growth<real_of<T>>();
  return has_grown(set.values.template values<T>(), record.value_count, most) ||
         (set.u_values && has_grown(set.u_values.template values<T>(), record.u_value_count, most));
}

}  // namespace nuq::solver
