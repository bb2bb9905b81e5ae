#pragma once

#include "sparse_handle/optimize/partition.hpp"
#include "sparse_handle/optimize/ways.hpp"
#include "sparse_handle/solve/sweep_record.hpp"
#include "sparse_handle/storage/general_copy.hpp"

namespace nuq {

// On which record of a handle the sweeps' data hang: with one triangle stored, on the copy that has both.
template <class T, class I>
storage_record<T, I>* analysed_record(const typed_handle<T, I>& matrix, int fill) {
  return fill == NUQ_SPARSE_FULL ? matrix.storage.get() : matrix.general_for(NUQ_SPARSE_SYMMETRIC, fill).get();
}

template <class T, class I>
const symgs_optimal_data<T, I>& sweeps_of(const sparse_matrix_handle<I>* handle, int fill) {
  return *analysed_record(*typed<T>(handle), fill)->optimized->symgs;
}

// Unsorted rows are sorted in a copy: on the handle, other operations would add in another order than before.
template <class T, class I>
bool fill_sweeps_sorted(const storage_record<T, I>& record, symgs_optimal_data<T, I>& sweeps) {
  if (record.sorted || is_sorted(view_of(record))) return fill_sweeps(view_of(record), sweeps);
  storage_record<T, I> sorted{static_cast<const storage_shape<I>&>(record), packed_copy(view_of(record))};
  if (!sorted.starts) return false;
  sort_lines(sorted);
  return fill_sweeps(view_of(sorted), sweeps);
}

// Leaves complete data on the handle or none; `for_lines`: only if its rows are those of a grid or like them.
template <class T, class I>
int provide_sweeps(typed_handle<T, I>& matrix, const sparse_matrix_descriptor& of, bool for_lines = false) {
  if (!matrix.storage) return NUQ_SPARSE_INTERNAL;
  if (matrix.rows != matrix.columns) return NUQ_SPARSE_INVALID;
  if (matrix.storage->lacks_values()) return NUQ_SPARSE_NOT_SUPPORTED;
  storage_record<T, I>* record = analysed_record(matrix, of.fill);
  record_ptr<storage_record<T, I>> made;
  if (!record) {
    if (const int status = make_general_copy(*matrix.storage, {is_upper(of.fill), false, false}, made)) return status;
    record = made.get();
  }
  optimized_data<T, I>* const data = provide_optimized(*record);
  if (!data) return NUQ_SPARSE_NO_MEMORY;
  if (!data->symgs) {
    auto sweeps = make_sweep_graph(view_of(*record), of.fill != NUQ_SPARSE_FULL, for_lines);
    if (!sweeps) return NUQ_SPARSE_NO_MEMORY;
    if (for_lines && !sweeps->graph.has_lines) return NUQ_SPARSE_NOT_SUPPORTED;
    if (!fill_sweeps_sorted(*record, *sweeps)) return NUQ_SPARSE_NO_MEMORY;
    data->symgs = std::move(sweeps);
  }
  if (made) matrix.general_for(NUQ_SPARSE_SYMMETRIC, of.fill).offer(std::move(made));
  if (for_lines && !data->symgs->graph.has_lines) return NUQ_SPARSE_NOT_SUPPORTED;
  if (of.diagonal != NUQ_SPARSE_NON_UNIT) return NUQ_SPARSE_SUCCESS;
  if (data->symgs->zero_diagonals > 0) return NUQ_SPARSE_INVALID;
  return data->symgs->lost_reciprocals > 0 ? NUQ_SPARSE_NOT_SUPPORTED : NUQ_SPARSE_SUCCESS;
}

}  // namespace nuq
