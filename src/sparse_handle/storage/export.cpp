// A handle's matrix, or its transpose, as packed CSR arrays. Where the handle has or keeps such arrays, they stay its own.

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

// Lines of the record are rows of the answer, whatever they are in the handle.
template <class T, class I>
int lend(const storage_record<T, I>& record, const csr_outputs<T, I>& out) {
  *out.rows = record.lines();
  *out.columns = record.width();
  *out.starts = record.starts.get();
  *out.indices = record.indices.get();
  *out.values = record.values.get();
  *out.handle_owns_arrays = 1;
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int lend_lines(typed_handle<T, I>& handle, int operation, const csr_outputs<T, I>& out) {
  const int packed = pack_lines(handle);
  if (packed != NUQ_SPARSE_SUCCESS) return packed;
  const bool conjugated = is_complex<T> && operation == NUQ_SPARSE_CONJUGATED;
  const bool by_columns = handle.format == storage_format::csc;
  if ((operation == NUQ_SPARSE_AS_IS) != by_columns) {  // the lines as they are
    if (!conjugated) return lend(*handle.storage, out);
    if (!handle.conjugated) {
      auto made = with_conjugated_values(*handle.storage);
      if (!made) return NUQ_SPARSE_NO_MEMORY;
      handle.conjugated.offer(std::move(made));
    }
    return lend(*handle.conjugated, out);
  }
  const int status = provide_transposed(handle, operation);
  return status == NUQ_SPARSE_SUCCESS ? lend(*handle.transposed_for(operation), out) : status;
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
  const bool has_lines = matrix->format == storage_format::csr || matrix->format == storage_format::csc;
  return has_lines ? lend_lines(*matrix, operation, out) : give(*matrix, operation, out);
}

}  // namespace
}  // namespace nuq

NUQ_SPARSE_EXPORT(export_csr_data, export_rows)
