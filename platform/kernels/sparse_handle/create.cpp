// Handles over the caller's arrays, and their end.

#include "platform/kernels/registry.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/make_handle.hpp"

namespace nuq {
namespace {

// Ownership passes to the caller, who ends it with `destroy`. A null record means that memory ran
// out.
template <class T, class I>
int hand_over(sparse_matrix_handle<I>** created, record_ptr<typed_handle<T, I>> handle) {
  *created = handle.release();
  return *created ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
}

// Matrices without rows or columns are valid. The base must be 0 or 1, also because it picks a row
// of no_lines.
template <class I>
bool is_valid(int base, I rows, I columns) {
  return (base == 0 || base == 1) && rows >= 0 && columns >= 0;
}

// The pointers of a matrix without lines, by their base: callers have none where they keep them in vectors.
template <class I>
inline constinit I no_lines[2][2] = {{0, 0}, {1, 1}};

// Shared by the compressed and block formats. The arrays are borrowed, so they must outlive the
// handle; the shape must have been checked by the caller.
template <class T, class I>
int create_lines(sparse_matrix_handle<I>** created, const storage_shape<I>& shape, I* starts, I* ends, I* indices, T* values) {
  // Start and end are then both equal to the base, which makes zero entries: 1 and 1 with base 1.
  if (shape.lines() == 0) starts = no_lines<I>[shape.base], ends = starts + 1;
  if (!starts || !ends) return NUQ_SPARSE_MISSING;
  storage_arrays<T, I> arrays{
      held_array<I>::borrowed(starts), {}, held_array<I>::borrowed(indices), held_array<T>::borrowed(values)};
  // Usually the ends are the starts moved on by one, and a single array says it all. Ends of their
  // own are kept just where they lie elsewhere.
  if (ends != starts + 1) arrays.separate_ends = held_array<I>::borrowed(ends);
  auto handle = make_handle(shape, std::move(arrays));
  // Missing indices are fine for a matrix without entries. The entries are counted by the record,
  // so this waits until it exists; on return the record is released again.
  if (handle && !indices && handle->storage->entries() > 0) return NUQ_SPARSE_MISSING;
  return hand_over(created, std::move(handle));
}

// CSR and CSC differ in nothing but the format put into the shape, which knows what its lines are.
template <class T, class I, storage_format format>
int create_compressed(sparse_matrix_handle<I>** created, int base, I rows, I columns, I* starts, I* ends, I* indices,
                      T* values) {
  if (!created) return NUQ_SPARSE_MISSING;
  *created = nullptr;
  if (!is_valid(base, rows, columns)) return NUQ_SPARSE_INVALID;
  return create_lines(created, {format, rows, columns, base}, starts, ends, indices, values);
}

template <class T, class I>
int create_bsr(sparse_matrix_handle<I>** created, int base, int block_layout, I block_rows, I block_columns, I block_size,
               I* starts, I* ends, I* columns, T* values) {
  if (!created) return NUQ_SPARSE_MISSING;
  *created = nullptr;
  // Rows and columns are counted in blocks here, not in elements.
  if (!is_valid(base, block_rows, block_columns) || block_size < 1) return NUQ_SPARSE_INVALID;
  if (block_layout != NUQ_SPARSE_ROW_MAJOR && block_layout != NUQ_SPARSE_COLUMN_MAJOR) return NUQ_SPARSE_INVALID;
  const I by_columns = block_layout == NUQ_SPARSE_COLUMN_MAJOR;
  return create_lines(created, {storage_format::bsr, block_rows, block_columns, base, block_size, by_columns}, starts, ends,
                      columns, values);
}

template <class T, class I>
int create_coo(sparse_matrix_handle<I>** created, int base, I rows, I columns, I nonzeros, I* row_indices, I* column_indices,
               T* values) {
  if (!created) return NUQ_SPARSE_MISSING;
  *created = nullptr;
  if (!is_valid(base, rows, columns) || nonzeros < 0) return NUQ_SPARSE_INVALID;
  // Without entries both index arrays may be null.
  if (nonzeros > 0 && (!row_indices || !column_indices)) return NUQ_SPARSE_MISSING;
  return hand_over(created,
                   make_handle(coo_record<T, I>{rows, columns, nonzeros, base, held_array<I>::borrowed(row_indices),
                                                held_array<I>::borrowed(column_indices), held_array<T>::borrowed(values)}));
}

template <class I>
int destroy(sparse_matrix_handle<I>* matrix) {
  // The handle's type is restored first, so that the record is released as what it was made. A
  // null handle counts as success.
  if (matrix) with_type(*matrix, [](auto& handle) { release_record(&handle); });
  return NUQ_SPARSE_SUCCESS;
}

#define NUQ_CREATE(p, T, w, I)                                                                   \
  NUQ_KERNEL(nuq_sparse_##p##_create_coo_##w, create_coo<T, I>),                                 \
      NUQ_KERNEL(nuq_sparse_##p##_create_csr_##w, create_compressed<T, I, storage_format::csr>), \
      NUQ_KERNEL(nuq_sparse_##p##_create_csc_##w, create_compressed<T, I, storage_format::csc>), \
      NUQ_KERNEL(nuq_sparse_##p##_create_bsr_##w, create_bsr<T, I>),
// `destroy` needs no entry for each type of values, as the handle knows its own.
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_CREATE) NUQ_KERNEL(nuq_sparse_destroy_i4, destroy<std::int32_t>),
                          NUQ_KERNEL(nuq_sparse_destroy_i8, destroy<std::int64_t>)};

}  // namespace
}  // namespace nuq
