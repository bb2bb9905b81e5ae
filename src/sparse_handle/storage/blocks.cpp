// Rows of entries to rows of blocks and back, in arrays of the caller; blocks of a handle as entries; blocks within larger
// ones.

#include "sparse_handle/storage/blocks.hpp"

#include "sparse_handle/exports.hpp"
#include "sparse_handle/storage/services.hpp"

namespace nuq {
namespace {

// The integers that tell the array routine what to do.
enum control { direction, index_base, block_layout, drop_zeros, unused, selection };

// Two calls: the first counts each row's blocks, and their sum stands at starts[0] then. The second, for which the caller has
// made room, fills them. The matrix is square once its order has been rounded up to whole blocks: entries may stand anywhere in
// the last block column.
template <class T, class I>
int merge_arrays(const I* control, index_t order, index_t stride, const line_view<T, I>& rows, T* values, I* columns,
                 I* starts) {
  const block_merger<T, I> merger(rows, {1, 1, false, rows.values}, order);
  const auto markers = merger.make_markers();
  if (!markers) return NUQ_SPARSE_NO_MEMORY;
  if (control[selection] != -1) {
    starts[0] = rows.base;
    const bool wants_values = control[selection] > 0;
    return merger.fill(markers.get(), starts, columns,
                       {order, stride, control[block_layout] != 0, wants_values ? values : nullptr}, repeated::last_counts);
  }
  const int status = merger.count(markers.get(), starts + 1);
  if (status != NUQ_SPARSE_SUCCESS) return status;
  starts[0] = rows.base;
  for (index_t row = 0; row < merger.rows(); ++row) starts[row + 1] += starts[row];
  starts[0] = starts[merger.rows()] - rows.base;
  return status;
}

template <class T, class I>
int convert_arrays(const I* control, const I* size, const I* block_size, const I* block_stride, T* values, I* columns,
                   I* starts, T* block_values, I* block_columns, I* block_starts) {
  const index_t n = std::max<I>(*size, 0), order = *block_size, stride = *block_stride;
  if (control[direction] == 0) {
    if (order < 1 || order * order > stride) return NUQ_SPARSE_INVALID;
    const index_t width = quotient_up(n, order) * order;
    const line_view<T, I> rows{n, width, control[index_base], 1, starts, starts + 1, columns, values};
    return merge_arrays(control, order, stride, rows, block_values, block_columns, block_starts);
  }
  const line_view<T, I> rows{n, n, control[index_base], order, block_starts, block_starts + 1, block_columns, block_values};
  const block_splitter<T, I> splitter(rows, {order, stride, control[block_layout] != 0, block_values}, order,
                                      control[drop_zeros] == 1);
  splitter.arrange(starts);
  splitter.fill(starts, columns, {1, 1, false, control[selection] != 0 ? values : nullptr});
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int entries_of_handle(const sparse_matrix_handle<I>* handle, I** starts, I** columns, T** values) {
  const typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix || !matrix->storage) return NUQ_SPARSE_INTERNAL;
  record_ptr<storage_record<T, I>> entries;
  const int status = split_blocks(*matrix->storage, matrix->storage->block_size, false, entries);
  if (status == NUQ_SPARSE_SUCCESS) hand_over<T, I>(std::move(*entries), starts, columns, values);
  return status;
}

template <class T, class I>
int transpose_blocks_of_handle(const sparse_matrix_handle<I>* handle, I, int, int operation,
                               sparse_matrix_handle<I>** created) {
  const typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix || !matrix->storage) return NUQ_SPARSE_INTERNAL;
  *created = make_handle(transposed_copy(*matrix->storage, operation == NUQ_SPARSE_CONJUGATED)).release();
  return *created ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
}

// Where a small block begins in a large one; `across` counts along the lines.
template <class I>
index_t place_in_large(I second, I third, I small, I large, I layout) {
  const index_t line = layout ? second : third, across = layout ? third : second;
  return (line * large + across) * small;
}

template <class T, class I>
void put_into_large(T* large_block, I second, I third, const T* small_block, I small, I large, I layout) {
  T* const target = large_block + place_in_large(second, third, small, large, layout);
  for (index_t line = 0; line < small; ++line)
    std::copy_n(small_block + line * small, small, target + line * static_cast<index_t>(large));
}

template <class T, class I>
void take_from_large(T* small_block, I second, I third, const T* large_block, I large, I small, I layout) {
  const T* const source = large_block + place_in_large(second, third, small, large, layout);
  for (index_t line = 0; line < small; ++line)
    std::copy_n(source + line * static_cast<index_t>(large), small, small_block + line * small);
}

}  // namespace
}  // namespace nuq

NUQ_SPARSE_EXPORT(csrbsr, convert_arrays)

NUQ_SPARSE_EXPORT(convert_bsr_to_csr, entries_of_handle)
NUQ_SPARSE_EXPORT(convert_bsr_transpose, transpose_blocks_of_handle)

NUQ_SPARSE_EXPORT(put_block_in_bsr_lower2huge, put_into_large)
NUQ_SPARSE_EXPORT(put_block_in_bsr_huge2lower, take_from_large)
