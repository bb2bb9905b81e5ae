#pragma once

#include "direct_solver/processes/analysis/together.hpp"
#include "platform/core/solver/analysis/prepare_pivots.hpp"

// How a spread matrix is scaled, and which of its rows are exchanged or stay together, if its pivots can't be relied on.
namespace nuq::solver {

// Before the analysis. Process 0 has the whole matrix for this step, the others may pass an empty one; everyone gets to know
// the result.
template <class T, class I>
int prepare_pivots(distributed_record<I>& record, matrix_pattern<I> matrix, const T* values, bool scales) {
  solver_record<I>& whole = record.whole;
  const distributed::group& all = record.processes;
  const bool is_root = all.rank() == 0;
  int error = status::done;
  if (is_root) {
    error = prepare_pivots(whole, matrix, record.group, values, scales);
    if (std::is_sorted(whole.second_permutation.begin(), whole.second_permutation.end())) whole.second_permutation.release();
  }
  all.wait_for(0);
  if ((error = agree_on(record, error)) != status::done) return error;
  std::int64_t found[] = {static_cast<bool>(whole.scaling), static_cast<bool>(whole.second_permutation), matrix.group_count};
  all.broadcast(found, 3);
  const std::int64_t n = record.order, factors = found[0] != 0 ? (is_unsymmetric(whole.kind) ? 2 : 1) * n : 0;
  const bool has_memory = is_root || ((factors == 0 || whole.scaling.template allocate<real_of<T>>(factors, whole.memory)) &&
                                      (found[1] == 0 || whole.second_permutation.allocate(n, whole.memory)) &&
                                      (found[2] == 0 || record.group.allocate(n, whole.memory)));
  if ((error = agree_on_memory(record, has_memory)) != status::done) return error;
  all.broadcast(whole.scaling.template values<real_of<T>>(), factors);
  all.broadcast(whole.second_permutation.data(), found[1] != 0 ? n : 0);
  all.broadcast(record.group.data(), found[2] != 0 ? n : 0);
  record.group_count = static_cast<I>(found[2]);
  return status::done;
}

// The same rows with the columns of the exchanged matrix: each has the number of the row that comes to its place. `columns` is
// room for them. False: no memory.
template <class I>
[[nodiscard]] bool exchange_columns(solver_record<I>& whole, own_rows<I>& rows, array<I>& columns) {
  if (!whole.second_permutation) return true;
  if (!columns.allocate(rows.entries(), whole.memory)) return false;
  for (std::int64_t e = 0; e < rows.entries(); ++e)
    columns[e] = whole.second_permutation[rows.columns[e] - rows.base] - 1 + rows.base;
  rows.columns = columns.data();
  return true;
}

// After an analysis of such rows: places of the factor belong to columns of the matrix again.
template <class I>
[[nodiscard]] bool restore_columns(solver_record<I>& whole) {
  if (!whole.second_permutation) return true;
  array<I> place_of;
  if (!place_of.allocate(whole.scalar_order, whole.memory)) return false;
  for (std::int64_t column = 0; column < whole.scalar_order; ++column) {
    place_of[column] = whole.inverse_permutation[whole.second_permutation[column] - 1];
    whole.permutation[place_of[column] - 1] = static_cast<I>(column + 1);
  }
  whole.inverse_permutation = std::move(place_of);
  return true;
}

}  // namespace nuq::solver
