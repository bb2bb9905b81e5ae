#pragma once

#include "direct_solver/factor/call.hpp"
#include "direct_solver/factor/progress.hpp"
#include "platform/core/solver/supernode/update.hpp"

namespace nuq::solver {

// One thread's part of a factorisation: it brings panels, one at a time, from the matrix's values to their place in the factor.
// Each gets its updates in the order of their list, so the result doesn't depend on who takes which panel.
template <class T, class I, class Call = factor_call<T, I>>
class panel_worker {
 public:
  // `stretch` counts the threads' parts of the buffers.
  panel_worker(const Call& call, panel_states<I>& states, factor_progress& progress, bool reports, int stretch)
      : call_(call),
        states_(states),
        progress_(progress),
        reports_(reports),
        map_(call.maps + stretch * position{call.order}),
        places_(call.places + stretch * position{call.order}),
        work_(call.work + stretch * call.work_length) {}

  void run(I s) {
    if (states_.gives_up(std::min(s, call_.schur.first_panel))) return states_.leave_out(s);
    if (call_.stays != nullptr && call_.stays[s - 1] != 0) return states_.finish(s);
    const auto target = call_.to_change(s);
    if (call_.entries.column_start != nullptr) assemble_panel(target);
    if (!update_and_factor(target, s)) return states_.leave_out(s);
    progress_.add(target.width * target.row_count);
    if (reports_ && !progress_.report()) states_.stop(s);
  }

  // Of panels that don't count by themselves.
  const pivot_counts& counts() const { return counts_; }

 private:
  void assemble_panel(const panel<T, I>& target) const {
    assemble(call_.all, call_.entries, call_.permutation, call_.order, call_.rules, call_.from, target.first_column,
             target.last_column());
    if (call_.matrix_diagonal != nullptr && !call_.rules.unsymmetric) keep_matrix_diagonal(target);
  }

  // As the matrix has it, without scale factors.
  void keep_matrix_diagonal(const panel<T, I>& target) const {
    const blocks& shape = call_.all.shape;
    const value_map<I>& entries = call_.entries;
    const position b = shape.size;
    T* const to = call_.matrix_diagonal + shape.before(target.first_column);
    for (I column = target.first_column; column <= target.last_column(); ++column) {
      for (I k = entries.column_start[column - 1] - 1; k < entries.column_start[column] - 1; ++k) {
        const T* const value = call_.from.values + (entries.source[k] - 1) * b * b;
        if (b == 1) {
          const position place = entries.target[k] - 1 - (target.values - call_.all.values);
          if (place >= 0 && place % (target.height + 1) == 0) to[place / (target.height + 1)] = *value;
        } else if (entries.target[k] - call_.all.column_start[column - 1] == column - target.first_column) {
          for (position i = 0; i < b; ++i) to[(column - target.first_column) * b + i] = value[i * (b + 1)];
        }
      }
    }
  }

  // False: the panel failed, or one that it needs.
  bool update_and_factor(const panel<T, I>& target, I s) {
    const schur_part<T, I>& schur = call_.schur;
    position next = call_.next_update != nullptr ? call_.next_update[s - 1] : call_.updates.begin(s);
    if (next < call_.updates.start[s]) map_rows(target.row_count, target.rows, map_);
    if (s >= schur.first_panel) {
      if (!update(target, s, next, schur.first_panel)) return false;
      schur.store(target, call_.rules, call_.all.row_start[s - 1]);
      if (!schur.is_factored) return true;
    }
    if (!update(target, s, next, s)) return false;
    pivot_counts& counts = call_.panel_counts != nullptr ? call_.panel_counts[s - 1] : counts_;
    const std::int64_t failed = factor_panel(target, call_.rules, call_.limits, counts, work_);
    if (failed != 0) {
      states_.fail(s, call_.matrix_row(target, failed));
      return false;
    }
    states_.finish(s);
    if (call_.factor_diagonal != nullptr) keep_factor_diagonal(target);
    return true;
  }

  // From the list's entry `next` on, as far as sources stand before `end`.
  bool update(const panel<T, I>& target, I s, position& next, I end) {
    for (; next < call_.updates.start[s] && call_.updates.source[next] < end; ++next) {
      const I source = call_.updates.source[next];
      if (!call_.has(source)) continue;
      if (!states_.wait_for(source, end)) return false;
      update_panel(target, call_.at(source), call_.updates.rows[next], call_.rules, call_.all.shape, map_, places_, work_);
    }
    return !states_.gives_up(end);
  }

  void keep_factor_diagonal(const panel<T, I>& p) const {
    T* const to = call_.factor_diagonal + call_.all.shape.before(p.first_column);
    for (position c = 0; c < p.width; ++c) {
      const T value = p.values[c * (p.height + 1)];
      to[c] = call_.rules.positive ? value * value : value;
    }
  }

  const Call& call_;
  panel_states<I>& states_;
  factor_progress& progress_;
  bool reports_;
  position *map_, *places_;
  T* work_;
  pivot_counts counts_;
};

}  // namespace nuq::solver
