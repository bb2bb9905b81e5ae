#pragma once

#include <limits>

#include "direct_solver/refinement/sums.hpp"
#include "platform/core/solver/records.hpp"
#include "threading/work_array.hpp"

namespace nuq::solver {

// Corrects solutions x of op(A) x = b, one column behind the other, by what an approximate solve makes of their residuals. What
// counts for a column is the size of its residual against that of its b. A correction that doesn't lower it is taken back, and
// the column is left as it is.
template <class T>
struct refinement {
  std::int64_t n = 0, columns = 1;
  const T* b = nullptr;
  T* x = nullptr;
  std::int64_t allowed = 0;  // corrections
  double goal = 1e-9;        // where two corrections are enough
  int threads = 1;

  // residual(x, r): r = op(A) x - b. solve(r, d): a status, and d near to the solution of op(A) d = r. Answers with a status;
  // after an error x has the corrections before it. `corrections` gets how many x has.
  template <class Residual, class Solve>
  int run(const Residual& residual, const Solve& solve, std::int64_t& corrections) const {
    corrections = 0;
    if (allowed <= 0) return status::done;
    const work_array<T> r = make_work<T>(n * columns), d = make_work<T>(n * columns);
    const work_array<double> sizes = make_work<double>(2 * columns);
    if (!r || !d || !sizes) return status::out_of_memory;
    double *const of_b = sizes.get(), *const ratio = of_b + columns;  // 0: nothing to do any more
    for (std::int64_t c = 0; c < columns; ++c) {
      of_b[c] = norm(threads, n, b + c * n);
      if (of_b[c] == 0) std::fill_n(x + c * n, n, T(0));
    }
    const auto ratio_of = [&](std::int64_t c) { return of_b[c] == 0 ? 0 : norm(threads, n, r.get() + c * n) / of_b[c]; };
    residual(x, r.get());
    for (std::int64_t c = 0; c < columns; ++c) ratio[c] = ratio_of(c);

    for (std::int64_t tried = 1; tried <= allowed && std::any_of(ratio, ratio + columns, is_open); ++tried) {
      if (const int error = solve(r.get(), d.get()); error != status::done) return error;
      T* const next = d.get();
      each_element(threads, n * columns, 3 * sizeof(T), [&](std::int64_t i) { next[i] = x[i] - next[i]; });
      residual(next, r.get());
      for (std::int64_t c = 0; c < columns; ++c) {
        if (!is_open(ratio[c])) continue;
        const double before = ratio[c], now = ratio_of(c);
        ratio[c] = 0;
        if (!(now < before)) continue;
        each_element(threads, n, 2 * sizeof(T), [&](std::int64_t i) { x[c * n + i] = next[c * n + i]; });
        corrections = tried;
        if (!is_enough(tried, before, now)) ratio[c] = now;
      }
    }
    return status::done;
  }

 private:
  static bool is_open(double ratio) { return ratio != 0; }
  // What is small and hardly falls any more has reached the rounding errors.
  bool is_enough(std::int64_t tried, double before, double now) const {
    static const double small = std::sqrt(std::numeric_limits<real_of<T>>::epsilon());
    return (tried >= 2 && now <= goal) || (now <= small && now > before / 2);
  }
};

}  // namespace nuq::solver
