/*
 * Sorts a handle's lines by index where they lie, for callers who name the value type and those
 * who leave it to the handle; both ways end in one routine.
 */
#include "sparse_handle/storage/order.hpp"

#include "sparse_handle/exports.hpp"
#include "sparse_handle/storage/transpose.hpp"

namespace nuq {
namespace {

// Moves the entries where they lie, in the caller's arrays too.
template <class T, class I>
int order(typed_handle<T, I>& handle) {
  if (handle.format == storage_format::coo) return NUQ_SPARSE_NOT_SUPPORTED;
  if (!handle.storage) return NUQ_SPARSE_INTERNAL;
  handle.return_to_given_arrays();
  // Repeated indices count as sorted, and then whatever was derived stays.
  if (is_sorted(view_of(*handle.storage))) return NUQ_SPARSE_SUCCESS;
  sort_lines(*handle.storage);
  handle.drop_derived(matrix_change::arrays);
  // Exports lend the conjugated values beside these same indices, so they must follow the entries
  // to their new places.
  renew_conjugated_values(handle);
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int order_handle(sparse_matrix_handle<I>* handle) {
  if (!handle) return NUQ_SPARSE_MISSING;
  typed_handle<T, I>* const matrix = typed<T>(handle);
  return matrix ? order(*matrix) : NUQ_SPARSE_INVALID;
}

template <class I>
int order_any_handle(sparse_matrix_handle<I>* handle) {
  if (!handle) return NUQ_SPARSE_MISSING;
  return with_type(*handle, [](auto& matrix) { return order(matrix); });
}

}  // namespace
}  // namespace nuq

NUQ_SPARSE_EXPORT(do_order, order_handle)
NUQ_SPARSE_EXPORT_UNTYPED(order, order_any_handle)
