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
// time, only the panels that they reach are factored, as long as the last scaling suits the new values: the factor is as good
// as after a complete factorisation.
template <class T, class I>
class refactorisation {
 public:
  refactorisation(const factor_solve_call<T, I>& call, kept_factor<I>& set)
      : call_(call), system_(call.system), record_(system_.record), set_(set), work_(record_, set, call.threads) {}

  // A status. Without a factor to begin with, all rows count as changed.
  int run() {
    const bool was_complete = set_.complete && set_.matrix && set_.counts, knows_rows = call_.changed_rows != nullptr;
    if (knows_rows && !row_list<I>(call_.changed_rows).is_valid(record_.order)) return status::invalid;
    const bool some_stay = knows_rows && was_complete && is_as_before();
    set_.complete = false;
    if (!was_complete) set_.extras = {};
    if (!allocate_factor<T>(record_, set_) || !work_.allocate()) return status::out_of_memory;
    const int error = some_stay ? take_changes() : take_values();
    return error != status::done ? error : finish(factor_panels());
  }

  // What the panels of this call counted, and what they took, if it was wanted.
  const pivot_counts& counts() const { return counts_; }
  double operations() const { return operations_; }

 private:
  // Another limit could replace other pivots, also where no value has changed, and a solve reads all panels by one pivoting. In
  // the last factor's units new values may look too small for pivots, or hide others that are.
  bool is_as_before() const {
    if (is_positive(record_.kind)) return true;
    if (set_.pivoting != call_.rules.pivoting || set_.limits != call_.limits()) return false;
    if (call_.smallest_pivot != nullptr) return !set_.scaling;
    return equilibration<T, I>(record_, set_, false).still_suits(call_.values, rows_of(system_));
  }

  int take_changes() {
    if (!stays_.allocate(record_.supernode_count, record_.memory)) return status::out_of_memory;
    const row_list<I> rows(call_.changed_rows);
    return changed_panels<T, I>(system_, set_).find(rows, call_.values, call_.refuses_nan, stays_.data());
  }

  // Without memory for them, the next factorisation is a complete one.
  int take_values() {
    const int error = equilibrate_unless_limited(system_, set_, call_.values, call_.smallest_pivot);
    if (error != status::done) return error;
    if (call_.refuses_nan && system_.has_nan(call_.values)) return status::stopped;
    const bool has_memory = (set_.counts || set_.counts.allocate(record_.supernode_count, record_.memory)) &&
                            (set_.matrix || set_.matrix.template allocate<T>(record_.entries, record_.memory));
    if (has_memory) {
      std::copy_n(call_.values, record_.entries, set_.matrix.template values<T>());
    } else {
      set_.counts.release();
      set_.matrix.release();
    }
    return status::done;
  }

  std::int64_t factor_panels() {
    set_.limits = call_.limits();
    factor_call<T, I> panels = work_.call(call_.values, call_.rules.pivoting, call_.prints_progress);
    panels.limits = set_.limits;
    panels.stays = stays_.data();
    panels.panel_counts = set_.counts.data();
    if (stays_ || call_.prints_times) {
      const panel_work to_do = work_of(record_, stays_.data());
      panels.total_work = to_do.entries;
      operations_ = to_do.operations;
    }
    each_new_count([](pivot_counts& of_panel) { of_panel = {}; });
    const std::int64_t result = dynamic_loop<T, I>(panels).run(call_.threads, counts_);
    each_new_count([&](const pivot_counts& of_panel) { counts_ += of_panel; });
    return result;
  }
  template <class Visit>
  void each_new_count(const Visit& visit) const {
    for (I s = 0; set_.counts && s < record_.supernode_count; ++s)
      if (!stays_ || stays_[s] == 0) visit(set_.counts[s]);
  }

  // After a failure some panels haven't counted.
  int finish(std::int64_t result) {
    pivot_counts all = counts_;
    if (result == status::done && stays_) {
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
  record_factorisation<T, I> work_;
  array<I> stays_;  // for each panel, where some do
  pivot_counts counts_;
  double operations_ = 0;
};

}  // namespace nuq::solver
