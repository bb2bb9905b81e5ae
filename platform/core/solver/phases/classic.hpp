/*
 * Runs analysis, factorisation and solution of one matrix as separate calls that share the kept
 * system and its record. The analysis checks the pattern and fills the record, a factorisation
 * puts its numbers into the caller's factor set, and a solve reads both, so they have to come in
 * that order. Values may be null for the analysis, while a factorisation answers that with an
 * error.
 */
#pragma once

#include <nuq/service.h>

#include "direct_solver/factor/dynamic_loop.hpp"
#include "direct_solver/factor/of_record.hpp"
#include "direct_solver/sweeps/team.hpp"
#include "platform/core/solver/analysis/analyse_scaled.hpp"
#include "platform/core/solver/phases/kept_system.hpp"
#include "platform/core/solver/phases/parameters.hpp"
#include "platform/core/solver/phases/refinement.hpp"

namespace nuq::solver {

// The phases of a call on one machine, with the whole factor in memory. All answer with a status.
template <class T, class I>
class classic_phases {
 public:
  classic_phases(kept_system<I>& system, const call_parameters<I>& parameters, const T* values, int threads)
      : system_(system), record_(system.record), parameters_(parameters), values_(values), threads_(threads) {}

  int analyse(matrix_kind kind, I order) {
    matrix_pattern<I> matrix;
    matrix.kind = kind;
    matrix.order = order;
    matrix.start = system_.start.data();
    matrix.columns = system_.columns.data();
    // The triangle test reads through the starts, so it has to wait until the pattern has passed
    // as valid.
    if (!is_valid(matrix) || !has_one_triangle(matrix)) return status::invalid;
    const bool has_numbers = values_ != nullptr && !has_nan();
    // NaN stops the analysis only if the caller wants values checked; otherwise it goes on by the
    // pattern alone.
    if (values_ != nullptr && !has_numbers && checks_values()) return status::stopped;
    // Without sound numbers there is nothing to match or scale by.
    const bool scales = !is_positive(kind) && parameters_[parameter::scaling] > 0 && has_numbers;
    return scales ? analyse_scaled(record_, matrix, values_, {}) : solver::analyse(record_, matrix, {});
  }

  int factorise(factor_set<I>& set, bool prints) {
    // Cleared before anything can fail, so that no early return leaves an older factor marked as
    // complete.
    set.complete = false;
    if (values_ == nullptr) return status::invalid;
    if (checks_values() && has_nan()) return status::stopped;
    record_factorisation<T, I> work(record_, set, threads_);
    if (!allocate_factor<T>(record_, set) || !work.allocate()) return status::out_of_memory;
    pivot_counts counts;
    const std::int64_t result = dynamic_loop<T, I>(work.call(values_, pivoting_kind(), prints)).run(threads_, counts);
    return finish_factor(set, result, counts, [&](int number, std::int64_t value) { parameters_.report(number, value); });
  }

  int solve(const factor_set<I>& set, std::int64_t step, std::int64_t columns, T* b, T* x) const {
    solve_rules rules(record_.kind, pivoting_kind());
    const I trans = parameters_[parameter::transposed];
    // 0 gives (false, false), 1 gives (true, true) and 2 gives (true, false).
    rules.solve_with(trans != 0, trans == 1);
    std::int64_t corrections = 0;
    // A residual needs the finished x, so only a whole solve is corrected; single steps leave
    // `corrections` at 0.
    const int result = step == step::all ? refined_solve<T, I>(system_, set, rules, threads_, columns)
                                               .run(values_, corrections_allowed(set), b, x, corrections)
                                         : permuted_solve<T, I>(record_, set, rules, threads_).run(step, columns, b, x);
    if (result != status::done) return result;
    if (parameters_[parameter::solution_replaces_rhs] != 0) std::copy_n(x, columns * record_.scalar_order, b);
    parameters_.report(parameter::refinement_done, corrections);
    return status::done;
  }

 private:
  bool checks_values() const { return parameters_[parameter::check_values] == 1; }
  bool has_nan() const {
    // Only NaN differs from itself, a complex value if either part is NaN. Infinities pass.
    return std::any_of(values_, values_ + system_.columns.size(), [](const T& value) { return value != value; });
  }
  int pivoting_kind() const {
    if (parameters_.are_set()) return pivoting::from_parameter(parameters_[parameter::pivoting_kind]);
    return is_unsymmetric(record_.kind) ? pivoting::diagonal : pivoting::bunch_kaufman;
  }

  // Replaced pivots make the factor that of another matrix: then the solution needs corrections, wanted or not.
  std::int64_t corrections_allowed(const factor_set<I>& set) const {
    constexpr std::int64_t until_it_stands_still = 20;
    const std::int64_t allowed = std::abs(std::int64_t{parameters_[parameter::refinement_allowed]});
    // A parameter of -3 allows 3 corrections; 0 becomes 20 if pivots were replaced and stays 0 if
    // none were.
    return allowed == 0 && set.replaced_pivots > 0 ? until_it_stands_still : allowed;
  }

  // Symmetric matrices may have only the diagonal and what is right of it: in row 3, column 3
  // passes and column 2 fails.
  static bool has_one_triangle(const matrix_pattern<I>& matrix) {
    if (is_unsymmetric(matrix.kind)) return true;
    for (I row = 1; row <= matrix.order; ++row) {
      for (I e = matrix.start[row - 1]; e < matrix.start[row]; ++e) {
        if (matrix.columns[e - 1] < row) return false;
      }
    }
    return true;
  }

  kept_system<I>& system_;
  solver_record<I>& record_;
  const call_parameters<I>& parameters_;
  // May be null, so has_nan() needs a test before it.
  const T* values_;
  int threads_;
};

}  // namespace nuq::solver
