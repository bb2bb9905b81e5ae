// Arrays of its own for a handle that stands on the caller's, who may release his afterwards.

#include "sparse_handle/exports.hpp"
#include "sparse_handle/storage/packed_copy.hpp"
#include "sparse_handle/storage/services.hpp"
#include "sparse_handle/storage/transpose.hpp"

namespace nuq {
namespace {

// A packed copy takes the place of the arrays that callers know. A sorted one that stands before them stays, with what has been
// prepared for it.
template <class T, class I>
int renew_given_arrays(typed_handle<T, I>& handle) {
  storage_record<T, I>& record = *handle.storage;
  storage_arrays<T, I>& given = record.given();
  storage_arrays<T, I> copy = packed_copy(view_of<T, I>(record, given));
  if (!copy.starts) return NUQ_SPARSE_NO_MEMORY;
  if (&given != &record.replaced) handle.drop_derived(matrix_change::places);
  given = std::move(copy);
  renew_conjugated_values(handle);
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace

template <class T, class I>
int pack_lines(typed_handle<T, I>& handle) {
  if (!handle.storage) return NUQ_SPARSE_INTERNAL;
  return handle.storage->given().is_packed() ? NUQ_SPARSE_SUCCESS : renew_given_arrays(handle);
}

template <class T, class I>
int own_arrays(typed_handle<T, I>& handle) {
  if (!handle.storage) return NUQ_SPARSE_INTERNAL;
  const storage_arrays<T, I>& given = handle.storage->given();
  return given.is_packed() && given.indices.is_owned() ? NUQ_SPARSE_SUCCESS : renew_given_arrays(handle);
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
