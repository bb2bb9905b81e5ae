#pragma once

#include "sparse_handle/storage/blocks.hpp"
#include "sparse_handle/storage/from_coo.hpp"
#include "sparse_handle/storage/packed_copy.hpp"

namespace nuq {

// The lines of CSR or CSC arrays as rows of a record of its own, of the matrix or of its transpose. In one of the two cases
// they only have to be copied.
template <class T, class I>
record_ptr<storage_record<T, I>> copy_as_rows(const storage_record<T, I>& source, int operation) {
  const bool conjugated = operation == NUQ_SPARSE_CONJUGATED;
  record_ptr<storage_record<T, I>> result;
  if ((operation == NUQ_SPARSE_AS_IS) == (source.format == storage_format::csc)) {
    result = transposed_copy(source, conjugated);
  } else if (storage_arrays<T, I> arrays = packed_copy(view_of(source)); arrays.starts) {
    result = make_storage<T, I>(source, std::move(arrays));
    if (result && result->values && conjugated && is_complex<T>)
      std::transform(result->values.get(), result->values.get() + result->entries(), result->values.get(), conjugate<T>);
  }
  if (!result) return result;
  const I rows = result->lines(), columns = result->width();
  result->format = storage_format::csr;
  result->rows = rows;
  result->columns = columns;
  return result;
}

// Entries of coordinates or blocks as rows.
template <class T, class I>
int gather_rows(const typed_handle<T, I>& handle, record_ptr<storage_record<T, I>>& result) {
  if (!handle.coo) return split_blocks(*handle.storage, handle.storage->block_size, false, result);
  storage_arrays<T, I> arrays;
  const int status = rows_from_coo(*handle.coo, arrays);
  if (status != NUQ_SPARSE_SUCCESS) return status;
  result =
      make_storage<T, I>({storage_format::csr, handle.coo->rows, handle.coo->columns, handle.coo->base}, std::move(arrays));
  if (!result) return NUQ_SPARSE_NO_MEMORY;
  result->sorted = true;
  return NUQ_SPARSE_SUCCESS;
}

// The matrix of any handle, or its transpose, as a CSR record of its own. The handle is only read. When only the transposition
// fails, the record is that of the matrix.
template <class T, class I>
int make_csr_record(const typed_handle<T, I>& handle, int operation, record_ptr<storage_record<T, I>>& result) {
  if (!handle.coo && !handle.storage) return NUQ_SPARSE_INTERNAL;
  if (handle.format == storage_format::csr || handle.format == storage_format::csc) {
    result = copy_as_rows(*handle.storage, operation);
    return result ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
  }
  const int status = gather_rows(handle, result);
  if (status != NUQ_SPARSE_SUCCESS || operation == NUQ_SPARSE_AS_IS) return status;
  auto transposed = transposed_copy(*result, operation == NUQ_SPARSE_CONJUGATED);
  if (!transposed) return NUQ_SPARSE_NO_MEMORY;
  result = std::move(transposed);
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace nuq
