#pragma once

#include "direct_solver/call/factor_and_solve.hpp"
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
  refactorisation(const factor_solve_call<T, I>& call, kept_factor<I>& set)
      : call_(call), system_(call.system), record_(system_.record), set_(set) {}

  // A status. Without a factor to begin with, all rows count as changed.
  int run() {
    const bool was_complete = set_.complete && set_.matrix && set_.counts, knows_rows = call_.changed_rows != nullptr;
    const row_list<I> rows(call_.changed_rows);
    if (knows_rows && !rows.is_valid(record_.order)) return status::invalid;
    set_.complete = false;
    if (!was_complete) set_.extras = {};
    record_factorisation<T, I> work(record_, set_, call_.threads);
    if (!allocate_factor<T>(record_, set_) || !work.allocate()) return status::out_of_memory;
    const pivot_limits limits = call_.limits();
    const bool some_stay = knows_rows && was_complete && is_as_before(limits);
    const int error = some_stay ? +status::done : equilibrate_unless_limited(system_, set_, call_.values, call_.smallest_pivot);
    if (error != status::done) return error;
    factor_call<T, I> factorisation = work.call(call_.values, call_.rules.pivoting, call_.prints_progress);
    factorisation.limits = limits;

    array<I> stays;
    if (some_stay) {
      if (!stays.allocate(record_.supernode_count, record_.memory)) return status::out_of_memory;
      const int found = changed_panels<T, I>(system_, set_).find(rows, call_.values, call_.refuses_nan, stays.data());
      if (found != status::done) return found;
    } else if (!keep_values()) {
      return status::stopped;
    }
    for (I s = 0; set_.counts && s < record_.supernode_count; ++s)
      if (!stays || stays[s] == 0) set_.counts[s] = {};
    factorisation.stays = stays.data();
    factorisation.panel_counts = set_.counts.data();
    if (stays || call_.prints_times) {
      const panel_work work_to_do = work_of(record_, stays.data());
      factorisation.total_work = work_to_do.entries;
      operations_ = work_to_do.operations;
    }
    set_.limits = limits;
    const std::int64_t result = dynamic_loop<T, I>(factorisation).run(call_.threads, counts_);
    for (I s = 0; set_.counts && s < record_.supernode_count; ++s)
      if (!stays || stays[s] == 0) counts_ += set_.counts[s];
    return finish(result, some_stay);
  }

  // What the panels of this call counted, and what they took, if it was wanted.
  const pivot_counts& counts() const { return counts_; }
  double operations() const { return operations_; }

 private:
  // Another limit could replace other pivots, also where no value has changed, and a solve reads all panels by one pivoting.
  bool is_as_before(pivot_limits limits) const {
    if (is_positive(record_.kind)) return true;
    return set_.pivoting == call_.rules.pivoting && set_.limits == limits && (call_.smallest_pivot == nullptr || !set_.scaling);
  }

  // False: a value isn't a number. Without memory for them, the next factorisation is a complete one.
  bool keep_values() {
    if (call_.refuses_nan && system_.has_nan(call_.values)) return false;
    const bool has_memory = (set_.counts || set_.counts.allocate(record_.supernode_count, record_.memory)) &&
                            (set_.matrix || set_.matrix.template allocate<T>(record_.entries, record_.memory));
    if (!has_memory) {
      set_.counts.release();
      set_.matrix.release();
      return true;
    }
    std::copy_n(call_.values, record_.entries, set_.matrix.template values<T>());
    return true;
  }

  // After a failure some panels haven't counted.
  int finish(std::int64_t result, bool some_stay) {
    pivot_counts all = counts_;
    if (result == status::done && some_stay) {
      all = {};
      for (const pivot_counts& of_panel : set_.counts) all += of_panel;
    }
    if (call_.smallest_pivot == nullptr) allow_overflow(set_, record_, call_.values, all);
    return finish_factor(set_, result, all);
  }

  const factor_solve_call<T, I>& call_;
  kept_system<I>& system_;
  solver_record<I>& record_;
  kept_factor<I>& set_;
  pivot_counts counts_;
  double operations_ = 0;
};

}  // namespace nuq::solver
