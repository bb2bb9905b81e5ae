#pragma once

#include "direct_solver/out_of_core/ooc_record.hpp"
#include "platform/core/solver/supernode/assemble.hpp"
#include "platform/core/solver/supernode/sweep.hpp"

namespace nuq::solver {

// A factorisation whose factor goes to disk. All arrays are the caller's. Each thread has a stretch of its own in those that
// say so; `record` knows how long some of them are.
template <class T, class I>
struct ooc_factor_call {
  ooc_record<I>* record;
  factor_rules rules;
  I panels, order;
  int threads;
  std::int64_t factor_entries;  // of L, all panels together
  bool prints;

  const I* first_column;
  const I* column_supernode;
  const position* row_start;
  const position* column_start;
  const position* u_column_start;  // null but for LU, as everything of U
  const I* node_pairs;             // first and last panel of each node of the dissection

  // The matrix. Its lists come from disk, for some panels at a time.
  const T* a_values;
  const I* a_columns;         // of each entry; null: not scaled
  const real_of<T>* scaling;  // the same
  const I* matrix_column;     // behind each column of the factor
  const I* entry_start;
  const I* u_entry_start;
  position* targets;  // by thread, in slices of `entry_slice`
  position* u_targets;
  I* sources;        // by thread, in slices of twice that for LU: first those of L
  I* scale_indices;  // the same

  // Which panels update each one. The lists are filled from disk before anything else.
  const position* update_start;    // from 1
  const position* ancestor_start;  // from 1
  I* ancestors;                    // by thread, in slices of `row_slot`: a buffer
  I* ancestor_rows;
  I* update_column;  // first column of the source
  I* update_rows;

  // What stands in memory.
  I* row_buffer;
  T* value_buffer;
  T* u_value_buffer;
  position* maps;    // by thread, `order` numbers each
  position* places;  // the same
  T* work;           // by thread
  position work_length;

  // Results besides the panels.
  I* pivots;
  I* column_pivots;
  real_of<T> smallest_pivot;  // below 0: pivots stay as they are
  T* matrix_diagonal;         // both null, or both wanted
  T* factor_diagonal;
  pivot_counts* counts;

  // One right-hand side may get its forward step on the way.
  I rhs_count;
  T* rhs;
  solve_rules solve;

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
    p.row_count = static_cast<I>(row_start[s] - row_start[s - 1]);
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
