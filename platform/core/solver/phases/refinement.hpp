#pragma once

#include "direct_solver/sweeps/team.hpp"
#include "platform/core/solver/phases/kept_system.hpp"

namespace nuq::solver {

// Solves op(A) x = b for vectors as the caller has them, and corrects the solutions by what their residuals give.
template <class T, class I>
class refined_solve {
 public:
  refined_solve(const kept_system<I>& system, const factor_set<I>& set, const solve_rules& rules, bool transposed, int threads,
                std::int64_t columns)
      : system_(system),
        record_(system.record),
        set_(set),
        rules_(rules),
        transposed_(transposed),
        threads_(threads),
        columns_(columns),
        n_(record_.scalar_order) {}

  // Without values there are no residuals, and the first solution is the last.
  int run(const T* values, std::int64_t allowed, const T* b, T* x, std::int64_t& corrections) const {
    const work_array<T> inner = make_work<T>(n_ * columns_);
    if (!inner) return status::out_of_memory;
    if (values == nullptr) allowed = 0;
    const work_array<T> residuals = allowed > 0 ? make_work<T>(n_ * columns_) : nullptr;
    const work_array<double> sizes = allowed > 0 ? make_work<double>(columns_) : nullptr;
    if (allowed > 0 && (!residuals || !sizes)) return status::out_of_memory;

    each_column([&](std::int64_t c) { gather(b + c * n_, inner.get() + c * n_, true); });
    if (const int error = solve(step::all, inner.get()); error != status::done) return error;
    each_column([&](std::int64_t c) {
      std::fill_n(x + c * n_, n_, T(0));
      add(inner.get() + c * n_, x + c * n_, 1);
      if (allowed > 0) sizes[c] = find_residual(values, b + c * n_, x + c * n_, residuals.get() + c * n_);
    });
    for (corrections = 0; corrections < allowed && std::any_of(&sizes[0], &sizes[0] + columns_, is_open);) {
      each_column([&](std::int64_t c) { gather(residuals.get() + c * n_, inner.get() + c * n_, true); });
      if (const int error = solve(step::all, inner.get()); error != status::done) return error;
      ++corrections;
      each_column([&](std::int64_t c) {
        if (!is_open(sizes[c])) return;
        add(inner.get() + c * n_, x + c * n_, 1);
        const double size = find_residual(values, b + c * n_, x + c * n_, residuals.get() + c * n_);
        if (!(size < sizes[c])) add(inner.get() + c * n_, x + c * n_, -1);
        sizes[c] = size < sizes[c] / 2 ? size : 0;  // what hardly falls any more has reached the rounding errors
      });
    }
    return status::done;
  }

  // One step alone: between them the vectors have the factor's rows in the places of the matrix's.
  int run_step(std::int64_t step, const T* b, T* x) const {
    const work_array<T> inner = make_work<T>(n_ * columns_);
    if (!inner) return status::out_of_memory;
    each_column([&](std::int64_t c) { gather(b + c * n_, inner.get() + c * n_, step == step::forward); });
    if (const int error = solve(step, inner.get()); error != status::done) return error;
    each_column([&](std::int64_t c) {
      T* const to = x + c * n_;
      if (step == step::backward) {
        std::fill_n(to, n_, T(0));
        add(inner.get() + c * n_, to, 1);
      } else {
        for (std::int64_t i = 0; i < n_; ++i) to[record_.permutation[i] - 1] = inner[c * n_ + i];
      }
    });
    return status::done;
  }

 private:
  static bool is_open(double residual) { return residual > 0; }

  template <class Visit>
  void each_column(Visit&& visit) const {
    const double values = static_cast<double>(n_) * static_cast<double>(columns_);
    run_parts(paying_threads(threads_, 0, values * 4 * sizeof(T)), columns_, visit);
  }

  int solve(std::int64_t step, T* x) const {
    solve_call<T, I> call{record_.template factor<T>(set_), rules_, {x, n_, columns_}, record_.dissection()};
    call.take_steps(step, {1, record_.supernode_count});
    return solve_on_team(call, threads_);
  }

  std::int64_t exchanged(std::int64_t row) const {
    return record_.second_permutation ? record_.second_permutation[row] - 1 : row;
  }
  real_of<T> scale(std::int64_t row, bool of_rows) const {
    const real_of<T>* const factors = record_.scaling.template values<real_of<T>>();
    if (factors == nullptr) return 1;
    return factors[of_rows && rules_.unsymmetric ? n_ + row : row];
  }

  // Into the factor's order. A right-hand side has the matrix's rows, or its columns where that is transposed.
  void gather(const T* from, T* to, bool is_rhs) const {
    for (std::int64_t i = 0; i < n_; ++i) {
      const std::int64_t row = record_.permutation[i] - 1, at = is_rhs && !transposed_ ? exchanged(row) : row;
      to[i] = is_rhs ? from[at] * scale(at, !transposed_) : from[at];
    }
  }
  void add(const T* from, T* to, real_of<T> sign) const {
    for (std::int64_t i = 0; i < n_; ++i) {
      const std::int64_t row = record_.permutation[i] - 1, at = transposed_ ? exchanged(row) : row;
      to[at] += sign * (from[i] * scale(at, transposed_));
    }
  }

  // The largest element of b - op(A) x.
  double find_residual(const T* values, const T* b, const T* x, T* r) const {
    std::copy_n(b, n_, r);
    for (I i = 0; i < record_.order; ++i) {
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
  const solver_record<I>& record_;
  const factor_set<I>& set_;
  const solve_rules& rules_;
  bool transposed_;
  int threads_;
  std::int64_t columns_, n_;
};

}  // namespace nuq::solver
