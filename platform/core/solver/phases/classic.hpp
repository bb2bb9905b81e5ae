#pragma once

#include <nuq/service.h>

#include "direct_solver/factor/dynamic_loop.hpp"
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
    if (!is_valid(matrix) || !has_one_triangle(matrix)) return status::invalid;
    const bool has_numbers = values_ != nullptr && !has_nan();
    if (values_ != nullptr && !has_numbers && checks_values()) return status::stopped;
    // Without sound numbers there is nothing to match or scale by.
    const bool scales = !is_positive(kind) && parameters_[parameter::scaling] > 0 && has_numbers;
    return scales ? analyse_scaled(record_, matrix, values_, {}) : solver::analyse(record_, matrix, {});
  }

  int factorise(factor_set<I>& set, bool prints) {
    set.complete = false;
    if (values_ == nullptr) return status::invalid;
    if (checks_values() && has_nan()) return status::stopped;
    pivot_counts counts;
    const std::int64_t result = factor_into(set, prints, counts);
    set.replaced_pivots = counts.replaced;
    set.positive = counts.positive;
    set.negative = counts.negative;
    set.complete = result == status::done;
    parameters_.report(parameter::replaced_pivots, counts.replaced);
    parameters_.report(parameter::positive_eigenvalues, counts.positive);
    parameters_.report(parameter::negative_eigenvalues, counts.negative);
    return result > 0 ? status::not_positive : static_cast<int>(result);
  }

  int solve(const factor_set<I>& set, std::int64_t step, std::int64_t columns, T* b, T* x) const {
    solve_rules rules(record_.kind, pivoting_kind());
    const I trans = parameters_[parameter::transposed];
    rules.solve_with(trans != 0, trans == 1);
    std::int64_t corrections = 0;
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
    return allowed == 0 && set.replaced_pivots > 0 ? until_it_stands_still : allowed;
  }

  static bool has_one_triangle(const matrix_pattern<I>& matrix) {
    if (is_unsymmetric(matrix.kind)) return true;
    for (I row = 1; row <= matrix.order; ++row) {
      for (I e = matrix.start[row - 1]; e < matrix.start[row]; ++e) {
        if (matrix.columns[e - 1] < row) return false;
      }
    }
    return true;
  }

  bool allocate(factor_set<I>& set) {
    const bool has_u = is_unsymmetric(record_.kind);
    return set.values || (set.values.template allocate<T>(record_.value_count, record_.memory) &&
                          set.u_values.template allocate<T>(has_u ? record_.u_value_count : 0, record_.memory) &&
                          set.pivots.allocate(record_.scalar_order, record_.memory) &&
                          set.column_pivots.allocate(record_.scalar_order, record_.memory));
  }

  real_of<T> largest_value() const {
    real_of<T> largest = 0;
    for (std::int64_t i = 0; i < system_.columns.size(); ++i) largest = std::max(largest, std::abs(values_[i]));
    return largest;
  }

  std::int64_t factor_into(factor_set<I>& set, bool prints, pivot_counts& counts) {
    array<position> maps, places;
    array<T> work;
    array<I> done;
    if (!allocate(set)) {
      set = {};
      return status::out_of_memory;
    }
    memory_use& memory = record_.memory;
    if (!maps.allocate(threads_ * std::int64_t{record_.order}, memory) ||
        !places.allocate(threads_ * std::int64_t{record_.order}, memory) ||
        !work.allocate(threads_ * record_.work_length, memory) || !done.allocate(record_.supernode_count, memory, 0)) {
      return status::out_of_memory;
    }
    const real_of<T>* const scaling = record_.scaling.template values<real_of<T>>();
    const factor_call<T, I> call{
        .all = record_.template factor<T>(set),
        .order = record_.order,
        .rules = {record_.kind, pivoting_kind()},
        .smallest_pivot = smallest_pivot(scaling != nullptr ? real_of<T>(1) : largest_value()),
        .entries = record_.map(),
        .from = {values_, scaling, false},
        .permutation = record_.permutation.data(),
        .updates = record_.updates(),
        .order_of_work = record_.order_of_work.data(),
        .done = done.data(),
        .total_work = record_.total_work,
        .prints = prints,
        .schur = {},
        .matrix_diagonal = nullptr,
        .factor_diagonal = nullptr,
        .maps = maps.data(),
        .places = places.data(),
        .work = work.data(),
        .work_length = record_.work_length,
    };
    return dynamic_loop<T, I>(call).run(threads_, counts);
  }

  kept_system<I>& system_;
  solver_record<I>& record_;
  const call_parameters<I>& parameters_;
  const T* values_;
  int threads_;
};

}  // namespace nuq::solver
