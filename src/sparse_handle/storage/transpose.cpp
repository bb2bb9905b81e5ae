// The transposed storage of a handle, and transposition of arrays.

#include "sparse_handle/storage/transpose.hpp"

#include <nuq/service.h>

#include "sparse_handle/exports.hpp"
#include "sparse_handle/make_handle.hpp"
#include "sparse_handle/storage/services.hpp"

namespace nuq {

// `counters` has room for `columns` elements for each thread that a call may use. How many entries there are, the lines tell.
template <class T, class I>
int transpose_matrix(I columns, I rows, I, int operation, I base, I block_size, const I* starts, const I* ends,
                     const I* indices, const T* values, I* new_starts, I* new_indices, T* new_values, I* counters) {
  // A block size of 0 counts as 1, so plain entries move with one value each.
  const line_view<T, I> source{rows, columns, base, std::max<I>(block_size, 1), starts, ends, indices, values};
  const index_t entries = source.entries();
  const int threads = threads_for_scattering<T, I>(entries, source.block_elements());
  const index_t segments = line_counters<I>::segments(threads, columns, entries);
  // Operations other than NUQ_SPARSE_CONJUGATED leave the values unconjugated. With base 1 and 2,
  // 0 and 1 entries in three columns, new_starts becomes 1, 3, 3, 4.
  transpose_lines(source, operation == NUQ_SPARSE_CONJUGATED, threads, segments, counters, new_starts, new_indices, new_values);
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int provide_transposed(const typed_handle<T, I>& handle, int operation) {
  if (handle.format == storage_format::coo) return NUQ_SPARSE_NOT_SUPPORTED;
  if (!handle.storage) return NUQ_SPARSE_INTERNAL;
  const auto& wanted = handle.transposed_for(operation);
  // Nothing is locked between this test and the offer below, so two readers may both build the
  // record.
  if (wanted) return NUQ_SPARSE_SUCCESS;
  // The chosen slot decides, not the operation: slot 0 holds plain values, slot 1 conjugated ones.
  const bool conjugated = &wanted != &handle.transposed[0];
  // If the other slot is filled, only values are computed. The new record borrows that one's index
  // arrays, which must therefore outlive it.
  const storage_record<T, I>* const other = handle.transposed[!conjugated].get();
  auto made = other ? with_conjugated_values(*other) : transposed_copy(*handle.storage, conjugated);
  // The slot stays empty, so a later call can try again.
  if (!made) return NUQ_SPARSE_NO_MEMORY;
  wanted.offer(std::move(made));
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int transpose_handle(const sparse_matrix_handle<I>* handle, int operation) {
  if (!handle) return NUQ_SPARSE_MISSING;
  const typed_handle<T, I>* const matrix = typed<T>(handle);
  return matrix ? provide_transposed(*matrix, operation) : NUQ_SPARSE_INVALID;
}

template <class I>
int transpose_any_handle(const sparse_matrix_handle<I>* handle, int operation) {
  if (!handle) return NUQ_SPARSE_MISSING;
  return with_type(*handle, [&](auto& matrix) { return provide_transposed(matrix, operation); });
}

// Other sources see only the declaration in services.hpp and link to these instances.
#define NUQ_INSTANTIATE(p, T, w, I) template int provide_transposed(const typed_handle<T, I>&, int);
NUQ_SPARSE_EACH_TYPE(NUQ_INSTANTIATE)

}  // namespace nuq

NUQ_SPARSE_EXPORT(transpose_matrix, transpose_matrix)
NUQ_SPARSE_EXPORT(transposeMatrix, transpose_handle)
NUQ_SPARSE_EXPORT_UNTYPED(transposeMatrix, transpose_any_handle)
