// What a handle holds: its arrays as they lie, or a copy of it.

#include <algorithm>

#include "platform/kernels/registry.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/make_handle.hpp"
#include "sparse_handle/storage/packed_copy.hpp"

namespace nuq {
namespace {

// Null is looked for in the outputs before any of them is written.
template <class... Outputs>
bool any_missing(const Outputs*... outputs) {
  return (... || !outputs);
}

// The record if the handle is of that type and format, else a status.
template <class T, class I>
int find_record(const sparse_matrix_handle<I>* matrix, storage_format format, const storage_record<T, I>*& record) {
  // The order of the checks decides the answer: no handle, another type, another format, and last
  // a handle of the right format without storage. `record` is set only after the first three have
  // passed, so callers may use it on success alone.
  if (!matrix) return NUQ_SPARSE_MISSING;
  const typed_handle<T, I>* const handle = typed<T>(matrix);
  if (!handle) return NUQ_SPARSE_INVALID;
  if (handle->format != format) return NUQ_SPARSE_NOT_SUPPORTED;
  record = handle->storage.get();
  return record ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_INTERNAL;
}

// Hands out pointers into the record's own arrays. Nothing is copied: what the caller changes
// there changes the matrix, and the pointers must not be used once the record has let go of its
// arrays.
template <class T, class I>
void hand_out(const storage_record<T, I>& record, int* base, I* rows, I* columns, I** starts, I** ends, I** indices,
              T** values) {
  *base = static_cast<int>(record.base);
  *rows = record.rows;
  *columns = record.columns;
  const storage_arrays<T, I>& arrays = record.given();
  *starts = arrays.starts.get();
  *ends = arrays.ends();
  *indices = arrays.indices.get();
  *values = arrays.values.get();
}

template <class T, class I, storage_format format>
int export_lines(const sparse_matrix_handle<I>* matrix, int* base, I* rows, I* columns, I** starts, I** ends, I** indices,
                 T** values) {
  // Missing outputs are answered first, even where the handle would not fit either.
  if (any_missing(base, rows, columns, starts, ends, indices, values)) return NUQ_SPARSE_MISSING;
  const storage_record<T, I>* record;
  const int status = find_record(matrix, format, record);
  // With any other status the outputs keep what they held.
  if (status == NUQ_SPARSE_SUCCESS) hand_out(*record, base, rows, columns, starts, ends, indices, values);
  return status;
}

template <class T, class I>
int export_bsr(const sparse_matrix_handle<I>* matrix, int* base, int* block_layout, I* block_rows, I* block_columns,
               I* block_size, I** starts, I** ends, I** columns, T** values) {
  if (any_missing(base, block_layout, block_rows, block_columns, block_size, starts, ends, columns, values))
    return NUQ_SPARSE_MISSING;
  const storage_record<T, I>* record;
  const int status = find_record(matrix, storage_format::bsr, record);
  if (status != NUQ_SPARSE_SUCCESS) return status;
  // The same outputs as for plain lines, with the layout and size of the blocks added. Dimensions
  // go out as the record has them, not multiplied by the block size.
  hand_out(*record, base, block_rows, block_columns, starts, ends, columns, values);
  *block_layout = record->block_layout ? NUQ_SPARSE_COLUMN_MAJOR : NUQ_SPARSE_ROW_MAJOR;
  *block_size = record->block_size;
  return status;
}

// Null when memory is short.
template <class X>
work_array<X> copy_array(const X* source, index_t count) {
  auto copy = make_work<X>(count);
  if (copy) std::copy_n(source, count, copy.get());
  return copy;
}

template <class T, class I>
record_ptr<typed_handle<T, I>> copy_of(const coo_record<T, I>& matrix) {
  // Shape and base are taken over, and the arrays stay empty until they are copied one by one.
  coo_record<T, I> copy{matrix.rows, matrix.columns, matrix.nonzeros, matrix.base, {}, {}, {}};
  copy.row_indices = copy_array(matrix.row_indices.get(), matrix.nonzeros);
  copy.column_indices = copy_array(matrix.column_indices.get(), matrix.nonzeros);
  // A matrix may come without values, and its copy then has none either.
  if (matrix.values) copy.values = copy_array(matrix.values.get(), matrix.nonzeros);
  // Values that are missing count as a failure only where the source has some. One array that
  // could not be had gives up the whole copy.
  if (!copy.row_indices || !copy.column_indices || (matrix.values && !copy.values)) return {};
  return make_handle(std::move(copy));
}

template <class T, class I>
record_ptr<typed_handle<T, I>> copy_of(const storage_record<T, I>& record) {
  storage_arrays<T, I> arrays = packed_copy(view_of(record));
  // Without starts there is no copy, and the empty result becomes NUQ_SPARSE_NO_MEMORY in the end.
  if (!arrays.starts) return {};
  auto copy = make_handle<T, I>(record, std::move(arrays));
  // What is known about the order of the entries is carried over by hand, after the handle has
  // been made.
  if (copy) copy->storage->sorted = record.sorted;
  return copy;
}

// The whole matrix, whatever it is taken for: a copy serves every descriptor that its source serves.
template <class I>
int copy(const sparse_matrix_handle<I>* source, sparse_matrix_descriptor, sparse_matrix_handle<I>** created) {
  if (!source || !created) return NUQ_SPARSE_MISSING;
  *created = with_type(*source, [](const auto& matrix) -> sparse_matrix_handle<I>* {
    // A handle without coordinates must have storage, which is read unchecked. `release` gives the
    // new handle to the caller, who owns it from then on.
    return (matrix.coo ? copy_of(*matrix.coo) : copy_of(*matrix.storage)).release();
  });
  // Whatever made the copy fail is reported as a lack of memory, and *created is null then.
  return *created ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
}

// CSR and CSC differ in nothing but the format that the handle must have.
#define NUQ_READ(p, T, w, I)                                                                \
  NUQ_KERNEL(nuq_sparse_##p##_export_csr_##w, export_lines<T, I, storage_format::csr>),     \
      NUQ_KERNEL(nuq_sparse_##p##_export_csc_##w, export_lines<T, I, storage_format::csc>), \
      NUQ_KERNEL(nuq_sparse_##p##_export_bsr_##w, export_bsr<T, I>),
// A copy is chosen by index width alone: with_type finds the type of the values when it runs.
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_READ) NUQ_KERNEL(nuq_sparse_copy_i4, copy<std::int32_t>),
                          NUQ_KERNEL(nuq_sparse_copy_i8, copy<std::int64_t>)};

}  // namespace
}  // namespace nuq
