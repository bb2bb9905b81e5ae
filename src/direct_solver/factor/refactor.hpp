#pragma once

#include "direct_solver/factor/changed_rows.hpp"
#include "direct_solver/factor/dynamic_loop.hpp"
#include "direct_solver/factor/equilibrate.hpp"
#include "direct_solver/factor/of_record.hpp"

namespace nuq::solver {

struct panel_work {
  std::int64_t entries = 0;
  double operations = 0;  // multiplications and additions
};
// Of all panels but those that `stays` marks.
template <class I>
panel_work work_of(const solver_record<I>& record, const I* stays = nullptr) {
  const auto squares_to = [](double m) { return m * (m + 1) * (2 * m + 1) / 6; };
  panel_work all;
  for (I s = 0; s < record.supernode_count; ++s) {
    if (stays != nullptr && stays[s] != 0) continue;
    const std::int64_t rows = record.row_start[s + 1] - record.row_start[s];
    const std::int64_t columns = record.first_column[s + 1] - record.first_column[s];
    all.entries += rows * columns;
    const double squares = squares_to(static_cast<double>(rows)) - squares_to(static_cast<double>(rows - columns));
    all.operations += is_unsymmetric(record.kind) ? 2 * squares : squares;
  }
  return all;
}

// Factors a matrix that has the pattern of a kept system. Where the caller says which rows may have changed since the last
// time, only the panels that they reach are factored, with the result of a complete factorisation.
template <class T, class I>
class refactorisation {
 public:
  refactorisation(kept_system<I>& system, kept_factor<I>& set, int threads)
      : system_(system), record_(system.record), set_(set), threads_(threads) {}

  int pivoting_kind = pivoting::diagonal;
  const real_of<T>* smallest_pivot = nullptr;  // for the values as they are; null: `pivot_digits` say it of those near to 1
  std::int64_t pivot_digits = 0;
  bool refuses_nan = false;
  bool prints = false;
  bool counts_operations = false;

  // A status. Without `rows`, or without a factor to begin with, all of them count as changed.
  int run(const T* values, const row_list<I>* rows) {
    const bool was_complete = set_.complete && set_.matrix && set_.counts;
    if (rows != nullptr && !rows->is_valid(record_.order)) return status::invalid;
    set_.complete = false;
    if (!was_complete) set_.extras = {};
    record_factorisation<T, I> work(record_, set_, threads_);
    if (!allocate_factor<T>(record_, set_) || !work.allocate()) return status::out_of_memory;
    const pivot_limits limits = smallest_pivot != nullptr ? *smallest_pivot : limits_of_pivots<real_of<T>>(1, pivot_digits);
    const bool some_stay = rows != nullptr && was_complete && is_as_before(limits);
    const int error = some_stay ? +status::done : equilibrate_unless_limited(system_, set_, values, smallest_pivot);
    if (error != status::done) return error;
    factor_call<T, I> call = work.call(values, pivoting_kind, prints);
    call.limits = limits;

    array<I> stays;
    if (some_stay) {
      if (!stays.allocate(record_.supernode_count, record_.memory)) return status::out_of_memory;
      const int found = changed_panels<T, I>(system_, set_).find(*rows, values, refuses_nan, stays.data());
      if (found != status::done) return found;
    } else if (!keep(values)) {
      return status::stopped;
    }
    for (I s = 0; set_.counts && s < record_.supernode_count; ++s)
      if (!stays || stays[s] == 0) set_.counts[s] = {};
    call.stays = stays.data();
    call.panel_counts = set_.counts.data();
    if (stays || counts_operations) {
      const panel_work work_to_do = work_of(record_, stays.data());
      call.total_work = work_to_do.entries;
      operations_ = work_to_do.operations;
    }
    set_.limits = limits;
    const std::int64_t result = dynamic_loop<T, I>(call).run(threads_, counts_);
    for (I s = 0; set_.counts && s < record_.supernode_count; ++s)
      if (!stays || stays[s] == 0) counts_ += set_.counts[s];
    return finish(result, some_stay, values);
  }

  // What the panels of this call counted, and what they took, if it was wanted.
  const pivot_counts& counts() const { return counts_; }
  double operations() const { return operations_; }

 private:
  // Another limit could replace other pivots, also where no value has changed, and a solve reads all panels by one pivoting.
  bool is_as_before(pivot_limits limits) const {
    if (is_positive(record_.kind)) return true;
    return set_.pivoting == pivoting_kind && set_.limits == limits && (smallest_pivot == nullptr || !set_.scaling);
  }

  // False: a value isn't a number. Without memory for them, the next factorisation is a complete one.
  bool keep(const T* values) {
    if (refuses_nan && system_.has_nan(values)) return false;
    const bool has_memory = (set_.counts || set_.counts.allocate(record_.supernode_count, record_.memory)) &&
                            (set_.matrix || set_.matrix.template allocate<T>(record_.entries, record_.memory));
    if (!has_memory) {
      set_.counts.release();
      set_.matrix.release();
      return true;
    }
    std::copy_n(values, record_.entries, set_.matrix.template values<T>());
    return true;
  }

  // After a failure some panels haven't counted.
  int finish(std::int64_t result, bool some_stay, const T* values) {
    pivot_counts all = counts_;
    if (result == status::done && some_stay) {
      all = {};
      for (const pivot_counts& of_panel : set_.counts) all += of_panel;
    }
    if (smallest_pivot == nullptr) allow_overflow(set_, record_, values, all);
    return finish_factor(set_, result, all);
  }

  kept_system<I>& system_;
  solver_record<I>& record_;
  kept_factor<I>& set_;
  int threads_;
  pivot_counts counts_;
  double operations_ = 0;
};

}  // namespace nuq::solver
