// New handles with the same matrix, or its transpose, in another format.

#include "platform/kernels/registry.hpp"
#include "sparse_handle/codes.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/storage/csr_record.hpp"

namespace nuq {
namespace {

// make(matrix, record) leaves the new record.
template <class I, class Make>
int convert(const sparse_matrix_handle<I>* source, bool target_exists, int operation, sparse_matrix_handle<I>** created,
            const Make& make) {
  // Missing pointers are reported before anything is written. After that the result is cleared, so
  // that later failures leave a null handle and not an old one.
  if (!source || !created) return NUQ_SPARSE_MISSING;
  *created = nullptr;
  if (!target_exists || !is_operation(operation)) return NUQ_SPARSE_INVALID;
  return with_type(*source, [&]<class T>(const typed_handle<T, I>& matrix) -> int {
    record_ptr<storage_record<T, I>> record;
    // Any status but zero ends the conversion and is handed on; the record frees what it had.
    if (const int status = make(matrix, record)) return status;
    *created = make_handle(std::move(record)).release();
    return *created ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
  });
}

template <class I>
int convert_csr(const sparse_matrix_handle<I>* source, int operation, sparse_matrix_handle<I>** created) {
  return convert(source, true, operation, created,
                 [&](const auto& matrix, auto& record) { return make_csr_record(matrix, operation, record); });
}

// Rows and columns are rounded up to whole blocks; entries of one place are added up.
template <class I>
int convert_bsr(const sparse_matrix_handle<I>* source, I block_size, int block_layout, int operation,
                sparse_matrix_handle<I>** created) {
  // Worked out here but judged in `convert`, after its look at the pointers: a null source with a
  // bad block size is reported as missing.
  const bool blocks_exist = block_size > 0 && is_dense_layout(block_layout);
  return convert(source, blocks_exist, operation, created, [&](const auto& matrix, auto& record) -> int {
    const auto merge = [&](const auto& rows) {
      return merge_blocks(rows, block_size, block_layout == NUQ_SPARSE_COLUMN_MAJOR, repeated::added, record);
    };
    // A CSR matrix taken as it is can be merged straight from its own arrays, without a copy in
    // between.
    if (matrix.format == storage_format::csr && matrix.storage && operation == NUQ_SPARSE_AS_IS) return merge(*matrix.storage);
    if (const int status = make_csr_record(matrix, operation, record)) return status;
    // merge_blocks writes its result to `record`, so the rows in between move out of it first and
    // live until the merge is done.
    const auto rows = std::move(record);
    return merge(*rows);
  });
}

// Entries differ by the width of the indices alone; with_type finds the type of the values from
// the handle.
const kernel_rows kernels{NUQ_KERNEL(nuq_sparse_convert_csr_i4, convert_csr<std::int32_t>),
                          NUQ_KERNEL(nuq_sparse_convert_csr_i8, convert_csr<std::int64_t>),
                          NUQ_KERNEL(nuq_sparse_convert_bsr_i4, convert_bsr<std::int32_t>),
                          NUQ_KERNEL(nuq_sparse_convert_bsr_i8, convert_bsr<std::int64_t>)};

}  // namespace
}  // namespace nuq
