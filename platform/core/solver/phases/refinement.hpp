/*
 * Improves solutions that already stand in the call's x. Each round solves for the residuals of
 * all columns at once, through a changed copy of the call, and adds the results column by column.
 * A column stays open as long as a round more than halves its largest residual. The rounds end
 * when no column is open, the allowed number is reached or a solve fails.
 */
#pragma once

#include "direct_solver/fused/call.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

namespace nuq::solver {

// Corrects solutions of op(A) x = b, as a call has made them, by what their residuals give.
template <class T, class I>
class refined_solve {
 public:
  explicit refined_solve(const factor_solve_call<T, I>& call)
      : call_(call),
        system_(call.system),
        rules_(call.rules),
        threads_(call.threads),
        columns_(call.columns),
        n_(system_.record.scalar_order) {}

  int run(std::int64_t allowed, std::int64_t& corrections) const {
    // Leaves `corrections` as it is, so the caller has to set it before.
    if (allowed == 0) return status::done;
    const T *const values = call_.values, *const b = call_.b;
    T* const x = call_.x;
    const work_array<T> residuals = make_work<T>(n_ * columns_), changes = make_work<T>(n_ * columns_);
    const work_array<double> sizes = make_work<double>(columns_);
    if (!residuals || !changes || !sizes) return status::out_of_memory;
    factor_solve_call<T, I> correction = call_;
    correction.factors = correction.prints_times = false;
    // The copy reads residuals and writes changes, so b stays whole for the next residual.
    correction.b = residuals.get();
    correction.x = changes.get();

    each_column([&](std::int64_t c) { sizes[c] = find_residual(values, b + c * n_, x + c * n_, residuals.get() + c * n_); });
    for (corrections = 0; corrections < allowed && std::any_of(&sizes[0], &sizes[0] + columns_, is_open);) {
      std::int64_t replaced;
      if (const int error = factor_and_solve(correction, replaced); error != status::done) return error;
      ++corrections;
      each_column([&](std::int64_t c) {
        // Closed columns are still solved for, but their changes are dropped.
        if (!is_open(sizes[c])) return;
        add(changes.get() + c * n_, x + c * n_, 1);
        const double size = find_residual(values, b + c * n_, x + c * n_, residuals.get() + c * n_);
        // From a size of 8, a new size of 3 is kept and the column stays open, 5 is kept but
        // closes it, and 9 is taken back and closes it.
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
    // A visit writes only to its own column and size, so the parts need no lock.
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
        // Only one triangle is stored: an entry 5 in row 1, column 2 takes 5 x2 from r1 and 5 x1
        // from r2. The diagonal must count once.
        if (!rules_.unsymmetric && i != j) r[j] -= (rules_.hermitian ? conjugate(value) : value) * x[i];
      }
    }
    double largest = 0;
    for (std::int64_t i = 0; i < n_; ++i) largest = std::max<double>(largest, std::abs(r[i]));
    return largest;
  }

  // These refer to the caller's objects, which have to outlive this one.
  const factor_solve_call<T, I>& call_;
  const kept_system<I>& system_;
  const solve_rules& rules_;
  int threads_;
  std::int64_t columns_, n_;
};

}  // namespace nuq::solver
