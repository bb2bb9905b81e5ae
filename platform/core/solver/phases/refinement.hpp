#pragma once

#include "direct_solver/solve/permuted_solve.hpp"
#include "platform/core/solver/phases/kept_system.hpp"

namespace nuq::solver {

// Solves op(A) x = b for vectors as the caller has them, and corrects the solutions by what their residuals give.
template <class T, class I>
class refined_solve {
 public:
  refined_solve(const kept_system<I>& system, const factor_set<I>& set, const solve_rules& rules, int threads,
                std::int64_t columns)
      : system_(system),
        rules_(rules),
        solve_(system.record, set, rules, threads),
        threads_(threads),
        columns_(columns),
        n_(system.record.scalar_order) {}

  // Without values there are no residuals, and the first solution is the last.
  int run(const T* values, std::int64_t allowed, const T* b, T* x, std::int64_t& corrections) const {
    if (values == nullptr) allowed = 0;
    const work_array<T> residuals = allowed > 0 ? make_work<T>(n_ * columns_) : nullptr;
    const work_array<double> sizes = allowed > 0 ? make_work<double>(columns_) : nullptr;
    if (allowed > 0 && (!residuals || !sizes)) return status::out_of_memory;
    if (const int error = solve_.run(step::all, columns_, b, x); error != status::done) return error;
    if (allowed == 0) return status::done;

    each_column([&](std::int64_t c) { sizes[c] = find_residual(values, b + c * n_, x + c * n_, residuals.get() + c * n_); });
    for (corrections = 0; corrections < allowed && std::any_of(&sizes[0], &sizes[0] + columns_, is_open);) {
      const work_array<T> changes = make_work<T>(n_ * columns_);
      if (!changes) return status::out_of_memory;
      if (const int error = solve_.run(step::all, columns_, residuals.get(), changes.get()); error != status::done)
        return error;
      ++corrections;
      each_column([&](std::int64_t c) {
        if (!is_open(sizes[c])) return;
        add(changes.get() + c * n_, x + c * n_, 1);
        const double size = find_residual(values, b + c * n_, x + c * n_, residuals.get() + c * n_);
        if (!(size < sizes[c])) add(changes.get() + c * n_, x + c * n_, -1);
        sizes[c] = size < sizes[c] / 2 ? size : 0;  // what hardly falls any more has reached the rounding errors
      });
    }
    return status::done;
  }

 private:
  static bool is_open(double residual) { return residual > 0; }

  template <class Visit>
  void each_column(Visit&& visit) const {
    const double values = static_cast<double>(n_) * static_cast<double>(columns_);
    run_parts(paying_threads(threads_, 0, values * 4 * sizeof(T)), columns_, visit);
  }
  void add(const T* from, T* to, real_of<T> sign) const {
    for (std::int64_t i = 0; i < n_; ++i) to[i] += sign * from[i];
  }

  // The largest element of b - op(A) x.
  double find_residual(const T* values, const T* b, const T* x, T* r) const {
    std::copy_n(b, n_, r);
    for (I i = 0; i < system_.record.order; ++i) {
      for (I e = system_.start[i] - 1; e < system_.start[i + 1] - 1; ++e) {
        const I j = system_.columns[e] - 1;
        const T value = rules_.conjugated ? conjugate(values[e]) : values[e];
        if (rules_.transposed) {
          r[j] -= value * x[i];
          continue;
        }
        r[i] -= value * x[j];
        if (!rules_.unsymmetric && i != j) r[j] -= (rules_.hermitian ? conjugate(value) : value) * x[i];
      }
    }
    double largest = 0;
    for (std::int64_t i = 0; i < n_; ++i) largest = std::max<double>(largest, std::abs(r[i]));
    return largest;
  }

  const kept_system<I>& system_;
  const solve_rules& rules_;
  permuted_solve<T, I> solve_;
  int threads_;
  std::int64_t columns_, n_;
};

}  // namespace nuq::solver
