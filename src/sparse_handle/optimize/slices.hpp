#pragma once

#include <limits>

#include "sparse_handle/optimize/filler.hpp"
#include "sparse_handle/optimize/partition.hpp"
#include "sparse_handle/optimize/sliced.hpp"
#include "sparse_handle/storage/lines.hpp"
#include "sparse_handle/storage/transpose.hpp"

// Work on slices of rows, for those who make sliced storages and who judge them.
namespace nuq {

constexpr index_t slices_of(index_t rows) { return (rows + slice_height - 1) / slice_height; }
inline range rows_of_slice(index_t slice, index_t rows) { return clipped(slice * slice_height, slice_height, rows); }

template <class T, class I>
index_t longest_row(const line_view<T, I>& a, index_t slice) {
  index_t longest = 0;
  const range rows = rows_of_slice(slice, a.lines);
  for (index_t row = rows.start; row < rows.end(); ++row) longest = std::max(longest, a.last(row) - a.first(row));
  return longest;
}

// visit(slices, marks) for pieces that make up all slices. `marks` has a place for each diagonal that a slice may have, from 1
// - slice_height on; it belongs to the thread and begins with zeros. False when memory is short.
template <class T, class I, class Visit>
bool visit_slices(const line_view<T, I>& a, const Visit& visit) {
  const index_t slices = slices_of(a.lines), width = a.width + slice_height;
  const int threads = paying_for<T, I>(nuq_serv_get_max_threads(), a.entries());
  const work_array<I> marks = make_work<I>(threads * width);
  if (!marks) return false;
  run_team(threads, [&](int rank, int size) {
    I* const own = &marks[rank * width];
    std::fill_n(own, width, I{0});
    // Rows may be longest at one end: everyone takes pieces from everywhere.
    for (int part = rank; part < 8 * size; part += size)
      visit(split::proportional(slices, 8 * size, part), own + slice_height - 1);
  });
  return true;
}

// found(diagonal) for each diagonal of the slice, once.
template <class T, class I, class Found>
void for_each_diagonal(const line_view<T, I>& a, index_t slice, I* marks, const Found& found) {
  const range rows = rows_of_slice(slice, a.lines);
  const I mark = static_cast<I>(slice + 1);
  for (index_t row = rows.start; row < rows.end(); ++row)
    for (index_t p = a.first(row); p < a.last(row); ++p) {
      const index_t diagonal = static_cast<index_t>(a.indices[p]) - a.base - (row - rows.start);
      if (marks[diagonal] == mark) continue;
      marks[diagonal] = mark;
      found(diagonal);
    }
}

template <class T, class I>
index_t count_diagonals(const line_view<T, I>& a, index_t slice, I* marks) {
  index_t count = 0;
  for_each_diagonal(a, slice, marks, [&](index_t) { ++count; });
  return count;
}

// Turns lengths in places 1 to `slices` into starts. False when `scale` times their sum doesn't fit the index width.
template <class I>
bool add_up(I* starts, index_t slices, index_t scale) {
  starts[0] = 0;
  index_t sum = 0;
  for (index_t slice = 1; slice <= slices; ++slice) {
    sum += starts[slice];
    if (sum > std::numeric_limits<I>::max() / scale) return false;
    starts[slice] = static_cast<I>(sum);
  }
  return true;
}

// The record that serves products with the operation: null if nobody has made it.
template <class T, class I>
storage_record<T, I>* record_serving(const typed_handle<T, I>& matrix, int operation) {
  return operation == NUQ_SPARSE_AS_IS ? matrix.storage.get() : matrix.transposed_for(operation).get();
}

// provide(record) on the record that serves the operation.
template <class T, class I>
int provide_for(sparse_matrix_handle<I>* handle, int operation, int (*provide)(storage_record<T, I>&)) {
  if (!handle) return NUQ_SPARSE_MISSING;
  typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix) return NUQ_SPARSE_INVALID;
  storage_record<T, I>* const record = record_serving(*matrix, operation);
  return record ? provide(*record) : NUQ_SPARSE_INTERNAL;
}

// Leaves a sliced storage on the record, built by build(lines, data).
template <class T, class I, class Data, class Build>
int provide_sliced(storage_record<T, I>& record, record_ptr<Data> optimized_data<T, I>::* slot, const Build& build) {
  if (record.format != storage_format::csr || !record.is_packed()) return NUQ_SPARSE_NOT_SUPPORTED;
  optimized_data<T, I>* const optimized = provide_optimized(record);
  if (!optimized) return NUQ_SPARSE_NO_MEMORY;
  if (optimized->*slot) return NUQ_SPARSE_SUCCESS;
  if (record.lacks_values()) return NUQ_SPARSE_NOT_SUPPORTED;
  record_ptr<Data> data = make_record<Data>();
  if (!data) return NUQ_SPARSE_NO_MEMORY;
  const int status = build(view_of(record), *data);
  if (status == NUQ_SPARSE_SUCCESS) optimized->*slot = std::move(data);
  return status;
}

}  // namespace nuq
