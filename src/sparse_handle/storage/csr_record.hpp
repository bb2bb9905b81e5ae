#pragma once

#include "sparse_handle/storage/blocks.hpp"
#include "sparse_handle/storage/from_coo.hpp"
#include "sparse_handle/storage/packed_copy.hpp"

namespace nuq {

// The matrix of any handle as a CSR record of its own. The handle is only read. Without success there is none.
template <class T, class I>
int make_csr_record(const typed_handle<T, I>& handle, record_ptr<storage_record<T, I>>& result) {
  if (handle.coo) {
    storage_arrays<T, I> arrays;
    const int status = rows_from_coo(*handle.coo, arrays);
    if (status != NUQ_SPARSE_SUCCESS) return status;
    result =
        make_storage<T, I>({storage_format::csr, handle.coo->rows, handle.coo->columns, handle.coo->base}, std::move(arrays));
    if (result) result->sorted = true;
  } else if (!handle.storage) {
    return NUQ_SPARSE_INTERNAL;
  } else if (handle.format == storage_format::bsr) {
    return split_blocks(*handle.storage, handle.storage->block_size, false, result);
  } else if (handle.format == storage_format::csc) {
    // The columns of the transpose are the matrix's rows.
    result = transposed_copy(*handle.storage, false);
    if (!result) return NUQ_SPARSE_NO_MEMORY;
    result->format = storage_format::csr;
    std::swap(result->rows, result->columns);
  } else if (storage_arrays<T, I> arrays = packed_copy(*handle.storage); arrays.starts) {
    result = make_storage<T, I>(*handle.storage, std::move(arrays));
  }
  return result ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
}

template <class T, class I>
int transpose_record(bool conjugated, record_ptr<storage_record<T, I>>& record) {
  auto transposed = transposed_copy(*record, conjugated);
  if (!transposed) return NUQ_SPARSE_NO_MEMORY;
  record = std::move(transposed);
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace nuq
