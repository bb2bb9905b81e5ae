// Prepares a handle for the calls that its hints announce.

#include "platform/kernels/registry.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/optimize/inspectors.hpp"
#include "sparse_handle/storage/services.hpp"

namespace nuq {
namespace {

template <class I>
const inspector_table<I>& inspectors() {
  if constexpr (sizeof(I) == 4)
    return nuq_sparse_inspectors_i4;
  else
    return nuq_sparse_inspectors_i8;
}
int provide_transposed(sparse_matrix_handle<std::int32_t>* handle, int operation) {
  return nuq_sparse_transposeMatrix_i4(handle, operation);
}
int provide_transposed(sparse_matrix_handle<std::int64_t>* handle, int operation) {
  return nuq_sparse_transposeMatrix_i8(handle, operation);
}

// Symmetric matrices and triangles are read in place, whatever the operation; in blocks that is only true of symmetric ones.
template <class I>
bool reads_transposed(storage_format format, int kind, const hint_node<I>& node) {
  if (node.operation == NUQ_SPARSE_AS_IS || kind == sm_hint) return false;
  switch (node.descriptor.type) {
    case NUQ_SPARSE_GENERAL: return true;
    case NUQ_SPARSE_TRIANGULAR:
    case NUQ_SPARSE_BLOCK_TRIANGULAR: return format == storage_format::bsr;
    default: return false;
  }
}

// Products take their usual way when memory is short.
constexpr bool is_failure(int kind, int status) {
  return status != NUQ_SPARSE_NOT_SUPPORTED && !(kind <= mm_hint && status == NUQ_SPARSE_NO_MEMORY);
}

// A hint that nothing serves isn't a failure: its calls take their usual way. Other hints are served after a failure too.
template <class I>
int optimize(sparse_matrix_handle<I>* matrix) {
  if (!matrix) return NUQ_SPARSE_MISSING;
  int first_failure = NUQ_SPARSE_SUCCESS;
  for (int kind = 0; kind < hint_kinds; ++kind) {
    inspector<I>* const inspect = inspectors<I>().of[kind][static_cast<int>(matrix->format)];
    if (!inspect) continue;
    for (hint_node<I>* node = matrix->hints[kind].get(); node; node = node->next.get()) {
      int status = NUQ_SPARSE_SUCCESS;
      if (reads_transposed(matrix->format, kind, *node)) status = provide_transposed(matrix, node->operation);
      if (status == NUQ_SPARSE_SUCCESS) status = inspect(matrix, node);
      if (is_failure(kind, status) && first_failure == NUQ_SPARSE_SUCCESS) first_failure = status;
    }
  }
  return first_failure;
}

const kernel_rows kernels{NUQ_KERNEL(nuq_sparse_optimize_i4, optimize<std::int32_t>),
                          NUQ_KERNEL(nuq_sparse_optimize_i8, optimize<std::int64_t>)};

}  // namespace
}  // namespace nuq
