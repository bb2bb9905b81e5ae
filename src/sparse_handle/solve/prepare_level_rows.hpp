/*
 * Makes the rows of one triangle in level order when they are first asked for, and keeps them with
 * the record's optimized data, where later calls find them.
 */
#pragma once

#include "sparse_handle/optimize/ways.hpp"
#include "sparse_handle/solve/level_rows.hpp"
#include "sparse_handle/solve/prepare_rows.hpp"
#include "sparse_handle/storage/services.hpp"

namespace nuq {

// A stored upper triangle under a transposing operation gives true == false: the solve goes
// through the lower one of the transposed record.
constexpr bool solves_upper(int operation, const sparse_matrix_descriptor& of) {
  return is_upper(of.fill) == (operation == NUQ_SPARSE_AS_IS);
}

// Whether the caller leaves memory for copies, and calls often enough to pay for an analysis.
template <class T, class I>
bool may_copy(const typed_handle<T, I>& matrix, const hint_node<I>& node) {
  constexpr int least_calls = 4;
  return matrix.memory_hint == NUQ_SPARSE_MEMORY_AGGRESSIVE && node.expected_calls >= least_calls;
}

template <class T, class I>
record_ptr<level_rows<T, I>>& level_rows_of(const storage_record<T, I>& record, bool upper) {
  return upper ? record.optimized->upper_rows : record.optimized->lower_rows;
}

// On a record with a usable diagonal.
template <class T, class I>
int provide_level_rows(storage_record<T, I>& record, bool upper) {
  if (!provide_optimized(record)) return NUQ_SPARSE_NO_MEMORY;
  auto& rows = level_rows_of(record, upper);
  if (rows) return NUQ_SPARSE_SUCCESS;
  auto made = make_level_rows(view_of(record), upper, record.diagonal->diagonal_values.get());
  if (!made) return NUQ_SPARSE_NO_MEMORY;
  // No rows means that this way doesn't suit the pattern; nothing is kept, and inspect_rows turns
  // to row_trsv.
  if (made->rows() < 1) return NUQ_SPARSE_NOT_SUPPORTED;
  rows = std::move(made);
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace nuq
