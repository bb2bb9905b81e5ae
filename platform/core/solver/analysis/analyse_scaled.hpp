#pragma once

#include <numeric>

#include "platform/core/solver/analysis/analyse.hpp"
#include "platform/core/solver/analysis/matching.hpp"

// What happens to a matrix before its analysis, where its pivots can't be relied on. `matrix` and the record get to know it.
namespace nuq::solver {

// Large entries are brought to the diagonal, or, where rows and columns have to move together, pairs of rows with a large entry
// in common stay neighbours; and the matrix is scaled. With that, pivots within a panel are as good as always enough. Only for
// matrices without blocks. A structurally singular one is invalid. `group` is room that `matrix` needs.
template <class T, class I>
int match_and_scale(solver_record<I>& record, matrix_pattern<I>& matrix, array<I>& group, const T* values) {
  const I n = matrix.order;
  if (!is_valid(matrix) || matrix.block_size != 1 || matrix.group != nullptr) return status::invalid;
  const bool exchanges_rows = is_unsymmetric(matrix.kind);
  if (!record.second_permutation.allocate(n, record.memory) ||
      !record.scaling.template allocate<real_of<T>>((exchanges_rows ? 2 : 1) * std::int64_t{n}, record.memory)) {
    return status::out_of_memory;
  }
  real_of<T>* const scaling = record.scaling.template values<real_of<T>>();
  if (!exchanges_rows && !group.allocate(n, record.memory)) return status::out_of_memory;
  const I paired = exchanges_rows
                       ? match_rows(n, matrix.start, matrix.columns, values, record.second_permutation.data(), scaling)
                       : match_pairs(n, matrix.start, matrix.columns, values, group.data(), scaling);
  if (paired != n) return paired < 0 ? status::out_of_memory : status::invalid;
  if (exchanges_rows) {
    matrix.row_at = record.second_permutation.data();
  } else {
    std::iota(record.second_permutation.begin(), record.second_permutation.end(), I{1});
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
  const work_array<real_of<T>> unused = make_work<real_of<T>>(2 * std::int64_t{n});
  if (!unused || match_rows(n, matrix.start, matrix.columns, values, row_at, unused.get()) < 0) return status::out_of_memory;
  matrix.row_at = row_at;
  return status::done;
}

// On the diagonal.
template <class T, class I>
bool has_gaps(const matrix_pattern<I>& matrix, const T* values) {
  for (I row = 1; row <= matrix.order; ++row) {
    I e = matrix.start[row - 1];
    while (e < matrix.start[row] && matrix.columns[e - 1] != row) ++e;
    if (e == matrix.start[row] || (values != nullptr && values[e - 1] == T(0))) return true;
  }
  return false;
}

// Whatever of this the matrix needs. Only sound `values` say how to scale; null: there are none. No row that callers see apart
// from the others may take another's place.
template <class T, class I>
int prepare_pivots(solver_record<I>& record, matrix_pattern<I>& matrix, array<I>& group, const T* values, bool scales) {
  if (is_positive(matrix.kind) || matrix.last != nullptr) return status::done;
  if (scales && values != nullptr) return match_and_scale(record, matrix, group, values);
  return is_unsymmetric(matrix.kind) && has_gaps(matrix, values) ? fill_diagonal(record, matrix, values) : +status::done;
}

template <class T, class I>
int analyse_scaled(solver_record<I>& record, matrix_pattern<I> matrix, const T* values, const analysis_settings& settings) {
  array<I> group;
  const int error = match_and_scale(record, matrix, group, values);
  return error != status::done ? error : analyse(record, matrix, settings);
}

}  // namespace nuq::solver
