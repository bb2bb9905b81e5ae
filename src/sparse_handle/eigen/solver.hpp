#pragma once

#include <nuq/direct_solver.h>

#include "platform/core/solver/records.hpp"
#include "sparse_handle/eigen/handles.hpp"
#include "sparse_handle/eigen/settings.hpp"

// How the eigensolvers use the direct solver: for one real symmetric matrix at a time.
namespace nuq {

inline constexpr int solver_words = 64;  // of the solver's handle, and of its parameters

template <class T, class I>
void set_parameters(I* parameters) {
  std::fill_n(parameters, solver_words, I{});
  parameters[NUQ_PDS_ARE_SET] = 1;
  parameters[solver::parameter::factored_once] = -1;
  parameters[NUQ_PDS_SOLUTION_REPLACES_B] = 1;
  parameters[NUQ_PDS_PIVOT_DIGITS] = 13;
  parameters[NUQ_PDS_PIVOTING] = 1;  // shifted matrices have no sign that pivots on the diagonal could rely on
  parameters[NUQ_PDS_SINGLE_PRECISION] = sizeof(T) == 4;
}

// The answer is the solver's error, 0 for none.
template <class T, class I>
I call_solver(const b_factor_record<T, I>& matrix, I phase, I n, I right_sides = 1, T* b = nullptr, T* x = nullptr,
              I kind = NUQ_PDS_REAL_INDEFINITE) {
  static constexpr driver::family<nuq_pds_zarelo, nuq_pds_lp64_zarelo> solver;
  const I one = 1, silent = 0;
  I error = 0;
  solver(matrix.solver, &one, &one, &kind, &phase, &n, matrix.values, matrix.rows, matrix.columns, matrix.permutation,
         &right_sides, matrix.parameters, &silent, b, x, &error);
  return error;
}

// One-based rows of a handle's upper triangle.
template <class T, class I>
struct triangle_rows {
  work_array<I> rows, columns;
  work_array<T> values;

  // A handle in blocks is taken apart first. `ones` stand on the diagonal of a matrix that has 1 there whatever is stored. The
  // answer is a status.
  int take(sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, T ones = T{1}) {
    handles::own<I> as_rows;
    if (const int status = handles::use_rows(a, as_rows)) return status;
    I *new_rows = nullptr, *new_columns = nullptr;
    T* new_values = nullptr;
    const int status = eigen_routines<T, I>::convert_to_upper_tr(a, of_a, &new_rows, &new_columns, &new_values);
    rows.reset(new_rows);
    columns.reset(new_columns);
    values.reset(new_values);
    if (status != NUQ_SPARSE_SUCCESS || of_a.type == NUQ_SPARSE_GENERAL || of_a.diagonal != NUQ_SPARSE_UNIT) return status;
    return set_diagonal(a->rows, ones) ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
  }

 private:
  bool set_diagonal(index_t n, T value) {
    const index_t most = rows[n] - 1 + n;
    auto new_columns = make_work<I>(most);
    auto new_values = make_work<T>(most);
    if (!new_columns || !new_values) return false;
    I end = 0;
    const auto append = [&](I column, T element) {
      new_columns[end] = column;
      new_values[end++] = element;
    };
    for (index_t i = 0, from = 0; i < n; ++i) {
      append(static_cast<I>(i + 1), value);
      for (const index_t to = rows[i + 1] - 1; from < to; ++from)
        if (columns[from] != i + 1) append(columns[from], values[from]);
      rows[i + 1] = end + 1;
    }
    columns = std::move(new_columns);
    values = std::move(new_values);
    return true;
  }
};

}  // namespace nuq
