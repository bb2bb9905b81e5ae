#pragma once

#include <numeric>

#include "platform/core/solver/analysis/matching.hpp"
#include "platform/core/solver/analysis/matrix_pattern.hpp"
#include "platform/core/solver/analysis/matrix_rows.hpp"

// What happens to a matrix before its analysis, where its pivots can't be relied on. `matrix` and the record get to know it.
namespace nuq::solver {

// Large entries are brought to the diagonal, or, where rows and columns move together, pairs of rows with a large entry in
// common stay neighbours; and the matrix is scaled. With that, pivots within a panel are as good as always enough. Only for
// matrices without blocks. An unknown that nothing ties yet may be tied by later values: its pivot is replaced until then.
// `group` is room that `matrix` needs.
template <class T, class I>
int match_and_scale(solver_record<I>& record, matrix_pattern<I>& matrix, array<I>& group, const T* values) {
  const I n = matrix.order;
  if (!is_valid(matrix) || matrix.block_size != 1 || matrix.group != nullptr) return status::invalid;
  const bool is_whole = is_unsymmetric(matrix.kind);
  if (!record.second_permutation.allocate(n, record.memory) ||
      !record.scaling.template allocate<real_of<T>>((is_whole ? 2 : 1) * std::int64_t{n}, record.memory)) {
    return status::out_of_memory;
  }
  real_of<T>* const scaling = record.scaling.template values<real_of<T>>();
  I* const row_at = record.second_permutation.data();
  I paired = is_whole ? match_rows(n, matrix.start, matrix.columns, values, row_at, scaling) : wants_pairs;
  const bool has_pairs = paired == wants_pairs;
  if (has_pairs) {
    if (!group.allocate(n, record.memory)) return status::out_of_memory;
    paired = is_whole ? match_pairs_in_units(n, matrix.start, matrix.columns, values, matrix.kind, group.data(), scaling)
                      : match_pairs(n, matrix.start, matrix.columns, values, matrix.kind, group.data(), scaling);
  }
  if (paired < 0) return status::out_of_memory;
  if (paired < n && matrix.needs_all_pivots) return status::invalid;
  record.lacks_pivots = paired < n;
  if (!has_pairs) {
    matrix.row_at = row_at;
  } else {
    std::iota(row_at, row_at + n, I{1});
    // Numbers the pairs in place: a row's partner before it has its group already.
    for (I row = 1; row <= n; ++row) {
      const I other = group[row - 1];
      group[row - 1] = other < row ? group[other - 1] : ++matrix.group_count;
    }
    matrix.group = group.data();
  }
  return status::done;
}

// Rows of an unsymmetric matrix are exchanged so that its diagonal has no gaps. `values` null: any entry is as good as another.
// Where no entry is left for a place, its pivot will have to be replaced.
template <class T, class I>
int fill_diagonal(solver_record<I>& record, matrix_pattern<I>& matrix, const T* values) {
  const I n = matrix.order;
  if (!record.second_permutation.allocate(n, record.memory)) return status::out_of_memory;
  I* const row_at = record.second_permutation.data();
  if (match_rows<T>(n, matrix.start, matrix.columns, values, row_at, nullptr) < 0) return status::out_of_memory;
  matrix.row_at = row_at;
  return status::done;
}

// What is left of a matrix without its chosen rows and columns, which keep a 1 on the diagonal: so they stay where they are,
// whatever the others need. `values` null: all are 1. False: no memory.
template <class T, class I>
[[nodiscard]] bool leave_out_last_rows(const matrix_pattern<I>& a, const T* values, matrix_rows<T, I>& others) {
  return others.write(a.order, [&](const auto& take) {
    for (I row = 0; row < a.order; ++row) {
      if (a.last[row] == 1) {
        take(row, row, T(1));
        continue;
      }
      for (I e = a.start[row] - 1; e < a.start[row + 1] - 1; ++e) {
        const I column = a.columns[e] - 1;
        if (a.last[column] != 1) take(row, column, values != nullptr ? values[e] : T(1));
      }
    }
  });
}

// Whatever of this the matrix needs. Only sound `values` say how to scale; null: there are none. No row that callers see apart
// from the others may take another's place.
template <class T, class I>
int prepare_pivots(solver_record<I>& record, matrix_pattern<I>& matrix, array<I>& group, const T* values, bool scales) {
  if (is_positive(matrix.kind)) return status::done;
  const matrix_pattern<I> whole = matrix;
  matrix_rows<T, I> others;
  if (whole.last != nullptr) {
    if (!leave_out_last_rows(whole, values, others)) return status::out_of_memory;
    matrix.start = others.start.get();
    matrix.columns = others.columns.get();
    if (values != nullptr) values = others.values.get();
  }
  int error = status::done;
  if (scales && values != nullptr)
    error = match_and_scale(record, matrix, group, values);
  else if (is_unsymmetric(matrix.kind) && has_gaps(matrix.order, matrix.start, matrix.columns, values))
    error = fill_diagonal(record, matrix, values);
  matrix.start = whole.start;
  matrix.columns = whole.columns;
  // It doesn't know the chosen rows. Beside the others it makes small pivots look as good as large ones, which costs digits
  // that only refinement could bring back.
  if (whole.last != nullptr) record.scaling.release();
  return error;
}

}  // namespace nuq::solver
