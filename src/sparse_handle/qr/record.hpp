#pragma once

#include "platform/core/solver/analysis/elimination.hpp"
#include "sparse_handle/storage/lines.hpp"

// The factorization A P = Q R of a sparse matrix with at least as many rows as columns, by fronts. A front is a small dense
// matrix for a few neighbouring columns, its pivots: the rows of A that begin there, below each other with what its children
// have left over. Reflectors turn the pivots into rows of R; the rest of the front, its contribution, goes to the parent.
//
// Columns without entries take no part. The others are numbered in the order of their elimination.
namespace nuq {

// Fronts are dense matrices by columns, with zeros below each column, so that vectors of 32 bytes may reach beyond the last
// row.
template <class T>
inline constexpr int rows_below_front = 32 / sizeof(T) - 1;

template <class I>
struct qr_front {
  void* r_values;  // num_pivots rows of R, and before each what was left of its column when it was judged; the type is that of
                   // the record
  void* v_values;  // the reflectors one after the other, in each its scalar in place of the leading 1
  I* cols;         // the front's columns, increasing: first the pivots
  I* row_labels;   // the slots of the contribution buffer that belong to its rows
  I* row_sources;  // the row of A behind each row. It stays with it from child to parent
  I* pivot_rejected;  // nonzero for pivots that depend on earlier columns, or had no row left
  I* staircase;       // only the first staircase[j] rows can be nonzero in column j
  I* children;
  I num_children;
  I num_pivots, num_rows, num_cols;
  I num_accepted;
  std::int64_t v_size;

  I num_rejected() const { return num_pivots - num_accepted; }
  // A contribution with more rows than columns is reduced to a triangle, to which each column adds a row.
  bool is_tall() const { return num_cols - num_rejected() < num_rows; }
  I contribution_rows() const { return std::max<I>(is_tall() ? num_cols - num_pivots : num_rows - num_accepted, 0); }
  I first_column_of(I contribution_row) const { return num_pivots + (is_tall() ? contribution_row : 0); }

  std::int64_t r_size() const { return (std::int64_t{num_cols} + 1) * num_pivots; }
  template <class T>
  T* row_of_r(I pivot) const {
    return static_cast<T*>(r_values) + (std::int64_t{num_cols} + 1) * pivot + 1;
  }

  template <class T>
  std::int64_t leading_dimension() const {
    return std::int64_t{num_rows} + rows_below_front<T>;
  }

  // visit(column, row, height) for each reflector: it makes that column zero below that row.
  template <class Visit>
  void for_each_reflector(const Visit& visit) const {
    I row = 0;
    for (I j = 0, end = is_tall() ? num_cols : num_pivots; j < end; ++j) {
      if (j < num_pivots && pivot_rejected[j]) continue;
      visit(j, row, std::max<I>(staircase[j] - row, 1));
      ++row;
    }
  }
};

template <class I>
struct qr_analysis_arrays {
  held_array<I> csc_col_start, csc_row_index;  // the entries by columns, counted from index_base
  // Before they have an order, columns have numbers: first those with one entry, last those without any.
  held_array<I> compressed_number, compressed_column;
  solver::symmetric_graph<I> pattern;  // which of them meet in a row, from 1
  solver::elimination<I> elimination;  // places and tree, from 1

  held_array<I> col_order, col_position;
  held_array<I> row_order, col_row_start;  // rows by their first column
  held_array<I> row_position;              // the row of R that a row of A has become; the others follow behind

  held_array<qr_front<I>> fronts;  // children before their parents
  held_array<I> front_first_col, front_parent, front_children_index, front_order, front_pivot_rejected;
  held_array<I> front_col_index, front_staircase, front_row_label, front_row_source;
  held_array<std::int64_t> cb_row_offset;  // where each slot of the contribution buffer begins
};

// What the pattern alone decides. The first base counts the memory of some arrays of the second.
template <class I>
struct qr_analysis : solver::memory_use, qr_analysis_arrays<I> {
  std::int64_t num_rows, num_cols, num_empty_cols, index_base, nnz;
  std::int64_t num_fronts, front_cols_total, front_rows_total;
  std::int64_t max_front_size, max_front_rows, max_front_cols;
  std::int64_t max_front_room;  // with the blocks of its reflectors
  std::int64_t r_values_total, v_values_total, cb_values_total;
  double operations;                                     // of a factorization without rejected pivots
  const I *csr_row_start, *csr_row_end, *csr_col_index;  // the handle's
  std::uint32_t alloc_stage;                             // what the next call of the allocator provides
  bool pivoting;                                         // reject columns that depend on earlier ones
  bool expects_rejected_pivots;                          // fronts have room for what their children reject

  // The caller's, in whose order his new values are, though other calls may have put a sorted copy in their place. They may
  // have been replaced since the last look.
  template <class T>
  const T* take_arrays(const storage_record<T, I>& matrix) {
    const storage_arrays<T, I>& arrays = matrix.given();
    index_base = matrix.base;
    csr_row_start = arrays.starts.get();
    csr_row_end = arrays.ends();
    csr_col_index = arrays.indices.get();
    return arrays.values.get();
  }

  std::int64_t factored_cols() const { return num_cols - num_empty_cols; }
  line_view<float, I> rows() const {
    return {num_rows, num_cols, static_cast<I>(index_base), 1, csr_row_start, csr_row_end, csr_col_index, nullptr};
  }
  line_view<float, I> columns() const {
    const I* const starts = this->csc_col_start.get();
    return {num_cols, num_rows, static_cast<I>(index_base), 1, starts, starts + 1, this->csc_row_index.get(), nullptr};
  }
  // Rows of A that begin in the columns from `first` up to `end`: places in row_order.
  range rows_from(I first, I end) const {
    return {this->col_row_start[first], this->col_row_start[end] - this->col_row_start[first]};
  }
};

template <class T>
struct qr_factor_arrays {
  held_array<T> r_values_store, v_values_store;
  held_array<T> col_lengths;                // of A's columns in the order of their elimination
  held_array<T> pivot_limits;               // what rounding may leave of each, if it depends on earlier ones
  held_array<T> solve_qtb, solve_row_work;  // for those who solve by steps of their own
};

enum class qr_solve_kind { q_multiply, r_solve, whole };

template <class T>
struct qr_solve_call {
  qr_solve_kind kind;
  T* solution;
  const T* rhs;
};

template <class T, class I>
struct sparse_qr_record : qr_analysis<I>, qr_factor_arrays<T> {
  bool factor_data_ready, solve_data_ready;  // the arrays are there
  bool is_factored;
  std::int64_t rank;
  T pivot_tol;  // one limit for all, for those who factor the fronts by themselves
  T max_col_norm;
  const T* values;        // of the last factorization
  qr_solve_call<T> call;  // for those who run the steps by themselves. Callers of a handle may solve at the same time

  // The caller has said so, or the last factorization had some.
  bool expects_dependent_columns() const {
    return this->pivoting || (this->expects_rejected_pivots && rank < this->factored_cols());
  }
};

}  // namespace nuq
