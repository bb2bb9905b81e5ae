#pragma once

#include "direct_solver/disk/ooc_record.hpp"
#include "platform/core/solver/supernode/assemble.hpp"
#include "platform/core/solver/supernode/sweep.hpp"

namespace nuq::solver {

// A factorisation whose factor goes to disk. All arrays are the caller's. Each thread has a stretch of its own in those that
// say so; `record` knows how long some of them are.
template <class T, class I>
struct ooc_factor_call {
  ooc_record<I>* record = nullptr;
  factor_rules rules;
  I panels = 0;
  I order = 0;  // at least the number of columns: how long `maps`, `places` and a half of `scaling` are
  int threads = 0;
  std::int64_t factor_entries = 0;  // of L, all panels together
  bool prints = false;

  const I* first_column = nullptr;
  const I* column_supernode = nullptr;
  const position* column_start = nullptr;
  const position* u_column_start = nullptr;  // null but for LU, as everything of U
  const I* node_pairs = nullptr;             // first and last panel of each node of the dissection

  // The matrix. Its lists come from disk, for some panels at a time.
  const T* a_values = nullptr;
  const I* a_columns = nullptr;         // of each entry; null: not scaled
  const real_of<T>* scaling = nullptr;  // the same
  const I* matrix_column = nullptr;     // behind each column of the factor
  const I* entry_start = nullptr;
  const I* u_entry_start = nullptr;
  position* targets = nullptr;  // by thread, in slices of `entry_slice`
  position* u_targets = nullptr;
  I* sources = nullptr;        // by thread, in slices of twice that for LU: first those of L
  I* scale_indices = nullptr;  // the same

  // Which panels update each one. The lists are filled from disk before anything else.
  const position* update_start = nullptr;    // of each panel, from 1
  position* update_fill = nullptr;           // gets the end of each list
  const position* ancestor_start = nullptr;  // from 1
  I* ancestors = nullptr;                    // by thread, in slices of `row_slot`: a buffer
  I* ancestor_rows = nullptr;
  I* update_column = nullptr;  // first column of the source
  I* update_rows = nullptr;

  // What stands in memory.
  I* row_buffer = nullptr;
  T* value_buffer = nullptr;
  T* u_value_buffer = nullptr;
  position* maps = nullptr;    // by thread, `order` numbers each
  position* places = nullptr;  // the same
  T* work = nullptr;           // by thread
  position work_length = 0;

  // Results besides the panels.
  I* pivots = nullptr;
  I* column_pivots = nullptr;
  pivot_limits limits = {};      // below 0: pivots stay as they are
  T* matrix_diagonal = nullptr;  // both null, or both wanted
  T* factor_diagonal = nullptr;
  bool squares_diagonal = false;
  pivot_counts* counts = nullptr;

  // One right-hand side may get its forward step on the way.
  I rhs_count = 0;
  T* rhs = nullptr;
  solve_rules solve;

  I columns() const { return first_column[panels] - 1; }
  supernodes<I> structure() const { return {.count = panels, .first_column = first_column, .column_start = column_start}; }
  // Once the lists are filled, counted from 0. Only `update_fill` has it for the last panel.
  position update_end(I panel) const { return update_fill[panel - 1] - 1; }
  panel_store<I>& store() const { return *record->store; }
  T* pivot_values() const { return static_cast<T*>(const_cast<void*>((*record->arrays)[kept_arrays::pivot_values])); }
  bool solves_forward() const {
    const std::int64_t phase = record->phase;
    return (phase == phase::all || phase == phase::factor_and_solve) && record->forbids_forward == 0 && rhs_count == 1;
  }

  // As it stands in the buffers. The caller sets what it needs of the rest.
  panel<T, I> panel_at(I s, const I* rows, T* values, T* u_values) const {
    const I first = first_column[s - 1];
    panel<T, I> p;
    p.first_column = first;
    p.column_count = first_column[s] - first;
    p.width = p.column_count;
    p.row_count = structure().rows_of(s);
    p.height = p.row_count;
    p.rows = rows;
    p.values = values;
    p.u_values = u_values;
    p.pivots = pivots + (first - 1);
    if (column_pivots != nullptr) p.column_pivots = column_pivots + (first - 1);
    return p;
  }
  panel<T, I> panel_in_buffers(I s) const {
    const auto at = [&](panel_data kind, auto* buffer) { return buffer + (store()[kind].place(s) - 1); };
    return panel_at(s, at(panel_data::rows, row_buffer), at(panel_data::values, value_buffer),
                    rules.unsymmetric ? at(panel_data::u_values, u_value_buffer) : nullptr);
  }
};

}  // namespace nuq::solver
