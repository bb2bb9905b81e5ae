#pragma once

#include "direct_solver/factor/call.hpp"

// Factorisations of an analysed matrix: the record knows all but the values.
namespace nuq::solver {

// The factor's own memory, which stays for the next factorisation. False: there is none, and the set is empty.
template <class T, class I>
bool allocate_factor(solver_record<I>& record, factor_set<I>& set) {
  const std::int64_t u_values = is_unsymmetric(record.kind) ? record.u_value_count : 0;
  if (set.values ||
      (set.values.template allocate<T>(record.value_count, record.memory) &&
       set.u_values.template allocate<T>(u_values, record.memory) && set.pivots.allocate(record.scalar_order, record.memory) &&
       set.column_pivots.allocate(record.scalar_order, record.memory))) {
    return true;
  }
  set = {};
  return false;
}

template <class T, class I>
class record_factorisation {
 public:
  record_factorisation(solver_record<I>& record, factor_set<I>& set, int threads)
      : record_(record), set_(set), threads_(threads) {}

  std::int64_t pivot_digits = 0;  // as the caller's parameter says

  // What the threads need while they work.
  [[nodiscard]] bool allocate() {
    memory_use& memory = record_.memory;
    return maps_.allocate(threads_ * std::int64_t{record_.order}, memory) &&
           places_.allocate(threads_ * std::int64_t{record_.order}, memory) &&
           work_.allocate(threads_ * work_length(), memory) && done_.allocate(record_.supernode_count, memory, 0);
  }

  // `values` null: they are in the panels already, and near to 1.
  factor_call<T, I> call(const T* values, int pivoting_kind, bool prints) {
    set_.pivoting = pivoting_kind;
    const real_of<T>* const scaling = record_.template scaling_of<real_of<T>>(set_);
    const bool is_near = scaling != nullptr || values == nullptr || is_positive(record_.kind);
    return {
        .all = record_.template factor<T>(set_),
        .order = record_.order,
        .rules = {record_.kind, pivoting_kind},
        .limits = limits_of_pivots<real_of<T>>(is_near ? 1 : largest(values), pivot_digits),
        .entries = record_.map(),
        .from = {values, scaling, false},
        .permutation = record_.permutation.data(),
        .updates = record_.updates(),
        .order_of_work = record_.order_of_work.data(),
        .parents = record_.parent.data(),
        .done = done_.data(),
        .total_work = record_.total_work,
        .prints = prints,
        .maps = maps_.data(),
        .places = places_.data(),
        .work = work_.data(),
        .work_length = work_length(),
    };
  }

 private:
  // Values that nobody has scaled are all measured by the largest one.
  real_of<T> largest(const T* values) const {
    real_of<T> found = 0;
    for (std::int64_t i = 0; i < record_.entries * area(); ++i) found = std::max(found, std::abs(values[i]));
    return found;
  }
  std::int64_t area() const { return record_.block_size * record_.block_size; }
  position work_length() const { return record_.work_length * area(); }

  solver_record<I>& record_;
  factor_set<I>& set_;
  int threads_;
  array<position> maps_, places_;
  array<T> work_;
  array<I> done_;
};

// To the caller's parameters: report(number of the parameter, value).
template <class I, class Report>
void report_pivots(const factor_set<I>& set, Report&& report) {
  report(parameter::replaced_pivots, set.replaced_pivots);
  report(parameter::positive_eigenvalues, set.positive);
  report(parameter::negative_eigenvalues, set.negative);
}

// A factor whose numbers have left their range solves nothing, but a matrix of finite values may have solutions all the same.
template <class T, class I>
void allow_overflow(factor_set<I>& set, const solver_record<I>& record, const T* values, pivot_counts& counts) {
  set.has_overflown =
      counts.infinite > 0 && !is_positive(record.kind) && std::all_of(values, values + record.entries, is_finite<T>);
  if (set.has_overflown) counts.infinite = 0;
}

// Keeps the counts. Answers with the status behind a factorisation's result, or its error of `transfer`.
template <class I>
int finish_factor(factor_set<I>& set, std::int64_t result, const pivot_counts& counts) {
  if (result == status::done && !counts.have_factor()) result = status::not_positive;
  set.replaced_pivots = counts.replaced;
  set.small_pivots = counts.small;
  set.positive = counts.positive;
  set.negative = counts.negative;
  set.complete = result == status::done;
  return result > 0 ? status::not_positive : static_cast<int>(result);
}
// Reports them to the caller as well.
template <class I, class Report>
int finish_factor(factor_set<I>& set, std::int64_t result, const pivot_counts& counts, Report&& report) {
  const int status = finish_factor(set, result, counts);
  report_pivots(set, report);
  return status;
}

}  // namespace nuq::solver
