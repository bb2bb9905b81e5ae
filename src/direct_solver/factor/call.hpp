#pragma once

#include "direct_solver/factor/schur.hpp"
#include "platform/core/solver/supernode/assemble.hpp"

namespace nuq::solver {

// What one factorisation works on. All arrays are the caller's; each thread has a stretch of its own in the last three.
template <class T, class I>
struct factor_call {
  factor<T, I> all;
  I order;  // in blocks
  factor_rules rules;
  pivot_limits limits = {};
  value_map<I> entries = {};  // no column starts: the panels hold the matrix already
  matrix_values<T> from = {};
  const I* permutation = nullptr;
  update_lists<I> updates = {};
  const I* order_of_work = nullptr;  // negative numbers count by their size
  const I* parents = nullptr;        // of the panels, 0 for none; null: not known
  I* done = nullptr;                 // for each panel, not 0 once it is factored
  std::int64_t total_work = 0;
  bool prints = false;
  schur_part<T, I> schur = {};
  T* matrix_diagonal = nullptr;  // both null, or both wanted; an unsymmetric matrix keeps the first to itself
  T* factor_diagonal = nullptr;
  position* maps = nullptr;
  position* places = nullptr;
  T* work = nullptr;
  position work_length = 0;
  const I* stays = nullptr;               // for each panel, not 0: it is in the factor already; null: none
  pivot_counts* panel_counts = nullptr;   // what each panel that is factored counts, 0 before; null: only all together
  const position* next_update = nullptr;  // for each panel, from where on its list is still to do; null: all of it

  // Where a panel stands, and whether a source in the update lists counts. Processes that have only some panels say otherwise,
  // and may have them in memory only as long as the result lives.
  panel<T, I> at(I s) const { return panel_of(all, s); }
  panel<T, I> to_change(I s) const { return at(s); }
  static constexpr bool has(I) { return true; }

  // The matrix's row behind a scalar column of a panel, counted from 1; without a permutation the factor's. Rows count blocks
  // where all have the same size.
  I matrix_row(const panel<T, I>& p, std::int64_t column) const {
    std::int64_t row = all.shape.before(p.first_column) + column;
    if (all.shape.start == nullptr) row = (row - 1) / all.shape.size + 1;
    return permutation != nullptr ? permutation[row - 1] : static_cast<I>(row);
  }
};

}  // namespace nuq::solver
