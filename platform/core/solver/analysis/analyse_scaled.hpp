#pragma once

#include <numeric>

#include "platform/core/solver/analysis/analyse.hpp"
#include "platform/core/solver/analysis/matching.hpp"

namespace nuq::solver {

// The analysis of a matrix whose pivots can't be relied on. Large entries are brought to the diagonal first, or, where rows and
// columns have to move together, pairs of rows with a large entry in common stay neighbours; and the matrix is scaled. With
// that, pivots within a panel are as good as always enough. Only for matrices without blocks. A structurally singular one is
// invalid.
template <class T, class I>
int analyse_scaled(solver_record<I>& record, matrix_pattern<I> matrix, const T* values, const analysis_settings& settings) {
  const I n = matrix.order;
  if (!is_valid(matrix) || matrix.block_size != 1 || matrix.group != nullptr) return status::invalid;
  const bool exchanges_rows = is_unsymmetric(matrix.kind);
  if (!record.second_permutation.allocate(n, record.memory) ||
      !record.scaling.template allocate<real_of<T>>((exchanges_rows ? 2 : 1) * std::int64_t{n}, record.memory)) {
    return status::out_of_memory;
  }
  real_of<T>* const scaling = record.scaling.template values<real_of<T>>();
  array<I> partner;
  if (!exchanges_rows && !partner.allocate(n, record.memory)) return status::out_of_memory;
  const I paired = exchanges_rows
                       ? match_rows(n, matrix.start, matrix.columns, values, record.second_permutation.data(), scaling)
                       : match_pairs(n, matrix.start, matrix.columns, values, partner.data(), scaling);
  if (paired != n) return paired < 0 ? status::out_of_memory : status::invalid;
  if (exchanges_rows) {
    matrix.row_at = record.second_permutation.data();
  } else {
    std::iota(record.second_permutation.begin(), record.second_permutation.end(), I{1});
    // Numbers the pairs in place: a row's partner before it has its group already.
    for (I row = 1; row <= n; ++row) {
      const I other = partner[row - 1];
      partner[row - 1] = other < row ? partner[other - 1] : ++matrix.group_count;
    }
    matrix.group = partner.data();
  }
  return analyse(record, matrix, settings);
}

// The same for an unsymmetric matrix whose diagonal has gaps, without scale factors. `values` null: any entry is as good as
// another. Where no entry is left for a place, its pivot will have to be replaced.
template <class T, class I>
int analyse_exchanged(solver_record<I>& record, matrix_pattern<I> matrix, const T* values, const analysis_settings& settings) {
  const I n = matrix.order;
  if (!record.second_permutation.allocate(n, record.memory)) return status::out_of_memory;
  I* const row_at = record.second_permutation.data();
  const work_array<real_of<T>> unused = make_work<real_of<T>>(2 * std::int64_t{n});
  if (!unused || match_rows(n, matrix.start, matrix.columns, values, row_at, unused.get()) < 0) return status::out_of_memory;
  matrix.row_at = row_at;
  return analyse(record, matrix, settings);
}

}  // namespace nuq::solver
