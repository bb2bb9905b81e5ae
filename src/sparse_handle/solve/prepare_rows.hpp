#pragma once

#include "sparse_handle/optimize/partition.hpp"
#include "sparse_handle/solve/diagonal.hpp"
#include "sparse_handle/solve/levels.hpp"
#include "sparse_handle/storage/order.hpp"

// What inspectors of triangular solves leave on the record that a solve reads row by row: the caller's matrix or its transpose.
namespace nuq {

// A transposed triangle is the other one of the transposed record; diagonals need no such record.
constexpr bool has_triangle(int type) { return type != NUQ_SPARSE_DIAGONAL && type != NUQ_SPARSE_BLOCK_DIAGONAL; }
constexpr bool reads_transposed(int operation, int type) { return operation != NUQ_SPARSE_AS_IS && has_triangle(type); }

template <class T, class I>
storage_record<T, I>& record_of_solve(const typed_handle<T, I>& matrix, int operation, int type) {
  return reads_transposed(operation, type) ? *matrix.transposed_for(operation) : *matrix.storage;
}

template <class T, class I>
record_ptr<triangular_structure<I>>& levels_of(const storage_record<T, I>& record, bool upper) {
  return upper ? record.optimized->upper_levels : record.optimized->lower_levels;
}

template <class T, class I>
int provide_levels(storage_record<T, I>& record, bool upper) {
  if (!provide_optimized(record)) return NUQ_SPARSE_NO_MEMORY;
  auto& levels = levels_of(record, upper);
  if (!levels) levels = make_levels(view_of(record), upper);
  return levels ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
}

// On the matrix itself or on its transpose, whose lines are sorted already. Data made for a unit diagonal serve a stored one
// too: their counts are looked at for each hint.
template <class T, class I>
int provide_usable_diagonal(typed_handle<T, I>& matrix, storage_record<T, I>& record, const sparse_matrix_descriptor& of) {
  if (!record.sorted && !sort_if_required(matrix)) return NUQ_SPARSE_NO_MEMORY;
  const bool whole = record.format == storage_format::bsr && counts_whole_blocks(of.type);
  if (const int status = provide_diagonal(record, whole)) return status;
  const I unusable = whole ? record.diagonal->singular_blocks : record.diagonal->zero_diagonals;
  if (of.diagonal != NUQ_SPARSE_NON_UNIT) return NUQ_SPARSE_SUCCESS;
  if (unusable > 0) return NUQ_SPARSE_INVALID;
  const I lost = whole ? record.diagonal->lost_blocks : record.diagonal->lost_diagonals;
  return lost > 0 ? NUQ_SPARSE_NOT_SUPPORTED : NUQ_SPARSE_SUCCESS;
}

template <class I, class Procedure>
int install(hint_node<I>* node, Procedure* procedure) {
  node->procedure = reinterpret_cast<typename hint_node<I>::any_function>(procedure);
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace nuq
