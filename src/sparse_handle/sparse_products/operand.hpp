#pragma once

#include "sparse_handle/sparse_products/drivers.hpp"
#include "sparse_handle/storage/lines.hpp"

namespace nuq {

// Products of two sparse matrices take all stored entries as they are.
constexpr bool is_as_stored(const sparse_matrix_descriptor& of) {
  return of.type == NUQ_SPARSE_GENERAL && of.diagonal == NUQ_SPARSE_NON_UNIT;
}

// The lines of op(A), from a transposed record that stays on the handle for later calls.
template <class T, class I>
int find_operand(const typed_handle<T, I>& handle, int operation, bool with_values, line_view<T, I>& lines) {
  if (handle.format == storage_format::coo) return NUQ_SPARSE_NOT_SUPPORTED;
  if (!handle.storage) return NUQ_SPARSE_INTERNAL;
  if (with_values && handle.storage->lacks_values()) return NUQ_SPARSE_NOT_SUPPORTED;
  lines = view_of(*handle.storage);
  if (operation == NUQ_SPARSE_AS_IS) return NUQ_SPARSE_SUCCESS;
  const int status = product_drivers<T, I>::transpose(&handle, operation);
  if (status == NUQ_SPARSE_SUCCESS) lines = view_of(*handle.transposed_for(operation));
  return status;
}

}  // namespace nuq
