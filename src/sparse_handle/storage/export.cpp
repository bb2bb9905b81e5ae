// A handle's matrix, or its transpose, as packed CSR arrays. Where the handle has or keeps such arrays, they stay its own,
// until the matrix gets other values.

#include "sparse_handle/exports.hpp"
#include "sparse_handle/storage/csr_record.hpp"
#include "sparse_handle/storage/services.hpp"

namespace nuq {
namespace {

template <class T, class I>
struct csr_outputs {
  I *rows, *columns;
  I **starts, **indices;
  T** values;
  I* handle_owns_arrays;
};

// Lines are rows of the answer, whatever they are in the handle.
template <class T, class I>
int lend(const storage_shape<I>& shape, const storage_arrays<T, I>& lines, T* values, const csr_outputs<T, I>& out) {
  *out.rows = shape.lines();
  *out.columns = shape.width();
  *out.starts = lines.starts.get();
  *out.indices = lines.indices.get();
  *out.values = values;
  *out.handle_owns_arrays = 1;
  return NUQ_SPARSE_SUCCESS;
}

// Only arrays that stay when the handle is ordered or optimized.
template <class T, class I>
int lend_lines(typed_handle<T, I>& handle, int operation, const csr_outputs<T, I>& out) {
  const storage_shape<I>& shape = *handle.storage;
  const storage_arrays<T, I>& given = handle.storage->given();
  const bool by_columns = handle.format == storage_format::csc;
  if ((operation == NUQ_SPARSE_AS_IS) != by_columns) {  // the lines as they are
    if (!is_complex<T> || operation != NUQ_SPARSE_CONJUGATED || !given.values)
      return lend(shape, given, given.values.get(), out);
    held_array<T>& values = handle.conjugated_values;
    if (!values) values = conjugates_of(given.values.get(), values_end(shape, given));
    return values ? lend(shape, given, values.get(), out) : NUQ_SPARSE_NO_MEMORY;
  }
  const int status = provide_transposed(handle, operation);
  if (status != NUQ_SPARSE_SUCCESS) return status;
  const storage_record<T, I>& transposed = *handle.transposed_for(operation);
  return lend<T, I>(transposed, transposed, transposed.values.get(), out);
}

// When only the transposition fails, the caller gets the arrays that there are.
template <class T, class I>
int give(const typed_handle<T, I>& handle, int operation, const csr_outputs<T, I>& out) {
  record_ptr<storage_record<T, I>> record;
  const int status = make_csr_record(handle, operation, record);
  if (!record) return status;
  *out.rows = record->rows;
  *out.columns = record->columns;
  hand_over<T, I>(std::move(*record), out.starts, out.indices, out.values);
  return status;
}

template <class T, class I>
int export_rows(sparse_matrix_handle<I>* handle, int operation, I* rows, I* columns, I** starts, I** indices, T** values,
                I* handle_owns_arrays) {
  *handle_owns_arrays = 0;
  typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix || !(matrix->coo || matrix->storage)) return NUQ_SPARSE_INTERNAL;
  const csr_outputs<T, I> out{rows, columns, starts, indices, values, handle_owns_arrays};
  *starts = *indices = nullptr;
  *values = nullptr;
  // Also for blocks, of which the caller gets new arrays: after any export he may release those that had gaps.
  const int packed = matrix->storage ? pack_lines(*matrix) : int{NUQ_SPARSE_SUCCESS};
  if (packed != NUQ_SPARSE_SUCCESS) return packed;
  const bool has_lines = matrix->format == storage_format::csr || matrix->format == storage_format::csc;
  return has_lines ? lend_lines(*matrix, operation, out) : give(*matrix, operation, out);
}

}  // namespace
}  // namespace nuq

NUQ_SPARSE_EXPORT(export_csr_data, export_rows)
