// New handles with the same matrix, or its transpose, in another format.

#include "platform/kernels/registry.hpp"
#include "sparse_handle/codes.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/storage/csr_record.hpp"

namespace nuq {
namespace {

// change(CSR record) may put another one in its place.
template <class I, class Change>
int convert(const sparse_matrix_handle<I>* source, bool target_exists, int operation, sparse_matrix_handle<I>** created,
            const Change& change) {
  if (!source || !created) return NUQ_SPARSE_MISSING;
  *created = nullptr;
  if (!target_exists || !is_operation(operation)) return NUQ_SPARSE_INVALID;
  return with_type(*source, [&]<class T>(const typed_handle<T, I>& matrix) -> int {
    record_ptr<storage_record<T, I>> record;
    int status = make_csr_record(matrix, operation, record);
    if (status == NUQ_SPARSE_SUCCESS) status = change(record);
    if (status != NUQ_SPARSE_SUCCESS) return status;
    *created = make_handle(std::move(record)).release();
    return *created ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
  });
}

template <class I>
int convert_csr(const sparse_matrix_handle<I>* source, int operation, sparse_matrix_handle<I>** created) {
  return convert(source, true, operation, created, [](auto&) { return NUQ_SPARSE_SUCCESS; });
}

// Rows and columns are rounded up to whole blocks; entries of one place are added up.
template <class I>
int convert_bsr(const sparse_matrix_handle<I>* source, I block_size, int block_layout, int operation,
                sparse_matrix_handle<I>** created) {
  const bool blocks_exist = block_size > 0 && is_dense_layout(block_layout);
  return convert(source, blocks_exist, operation, created, [&](auto& record) {
    const auto entries = std::move(record);
    return merge_blocks(*entries, block_size, block_layout == NUQ_SPARSE_COLUMN_MAJOR, repeated::added, record);
  });
}

const kernel_rows kernels{NUQ_KERNEL(nuq_sparse_convert_csr_i4, convert_csr<std::int32_t>),
                          NUQ_KERNEL(nuq_sparse_convert_csr_i8, convert_csr<std::int64_t>),
                          NUQ_KERNEL(nuq_sparse_convert_bsr_i4, convert_bsr<std::int32_t>),
                          NUQ_KERNEL(nuq_sparse_convert_bsr_i8, convert_bsr<std::int64_t>)};

}  // namespace
}  // namespace nuq
