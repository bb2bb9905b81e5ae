// Arrays of its own for a handle that stands on the caller's: packed, or ready to be sorted.

#include "sparse_handle/exports.hpp"
#include "sparse_handle/storage/packed_copy.hpp"
#include "sparse_handle/storage/services.hpp"

namespace nuq {
template <class T, class I>
int pack_lines(typed_handle<T, I>& handle) {
  if (!handle.storage) return NUQ_SPARSE_INTERNAL;
  return handle.storage->is_packed() || renew_arrays(handle) ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
}

template <class T, class I>
int own_arrays(typed_handle<T, I>& handle) {
  if (!handle.storage) return NUQ_SPARSE_INTERNAL;
  const bool has_own = handle.storage->is_packed() && handle.storage->indices.is_owned();
  return has_own || renew_arrays(handle) ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
}

#define NUQ_INSTANTIATE(p, T, w, I)             \
  template int pack_lines(typed_handle<T, I>&); \
  template int own_arrays(typed_handle<T, I>&);
NUQ_SPARSE_EACH_TYPE(NUQ_INSTANTIATE)

namespace {

template <class T, class I>
int pack_handle(sparse_matrix_handle<I>* handle) {
  if (!handle) return NUQ_SPARSE_INTERNAL;
  typed_handle<T, I>* const matrix = typed<T>(handle);
  return matrix ? pack_lines(*matrix) : NUQ_SPARSE_INVALID;
}

template <class T, class I>
int own_handle(sparse_matrix_handle<I>* handle) {
  if (!handle) return NUQ_SPARSE_INTERNAL;
  typed_handle<T, I>* const matrix = typed<T>(handle);
  return matrix ? own_arrays(*matrix) : NUQ_SPARSE_INVALID;
}

template <class I>
int own_any_handle(sparse_matrix_handle<I>* handle) {
  if (!handle) return NUQ_SPARSE_INTERNAL;
  return with_type(*handle, [](auto& matrix) { return own_arrays(matrix); });
}

}  // namespace
}  // namespace nuq

NUQ_SPARSE_EXPORT(convert_4arrays_format, pack_handle)
NUQ_SPARSE_EXPORT(copy_sparse_matrix, own_handle)
NUQ_SPARSE_EXPORT_UNTYPED(copy_sparse_matrix, own_any_handle)
