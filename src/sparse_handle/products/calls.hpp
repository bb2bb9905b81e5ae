#pragma once

#include "sparse_handle/descriptor.hpp"
#include "sparse_handle/records.hpp"

// The arguments of products behind handles, and the functions that take them: what `optimize` leaves in a hint's node has the
// entry's arguments behind the node.
namespace nuq {

#define NUQ_SPARSE_ARGS_mv(T, I)                                                                                            \
  int operation, T alpha, [[maybe_unused]] const ::nuq::sparse_matrix_handle<I>*handle, ::nuq::sparse_matrix_descriptor of, \
      const T *x, T beta, T *y
#define NUQ_SPARSE_PASS_mv operation, alpha, handle, of, x, beta, y
#define NUQ_SPARSE_ARGS_dotmv(T, I) NUQ_SPARSE_ARGS_mv(T, I), T* d
#define NUQ_SPARSE_PASS_dotmv NUQ_SPARSE_PASS_mv, d
#define NUQ_SPARSE_ARGS_mm(T, I)                                                                                            \
  int operation, T alpha, [[maybe_unused]] const ::nuq::sparse_matrix_handle<I>*handle, ::nuq::sparse_matrix_descriptor of, \
      [[maybe_unused]] int layout, const T *b, [[maybe_unused]] I n, I ldb, [[maybe_unused]] T beta, T *c, I ldc
#define NUQ_SPARSE_PASS_mm operation, alpha, handle, of, layout, b, n, ldb, beta, c, ldc

#define NUQ_SPARSE_ARGS_node_mv(T, I) [[maybe_unused]] const ::nuq::hint_node<I>*node, NUQ_SPARSE_ARGS_mv(T, I)
#define NUQ_SPARSE_PASS_node_mv node, NUQ_SPARSE_PASS_mv
#define NUQ_SPARSE_ARGS_node_dotmv(T, I) [[maybe_unused]] const ::nuq::hint_node<I>*node, NUQ_SPARSE_ARGS_dotmv(T, I)
#define NUQ_SPARSE_ARGS_node_mm(T, I) [[maybe_unused]] const ::nuq::hint_node<I>*node, NUQ_SPARSE_ARGS_mm(T, I)

template <class T, class I>
using mv_procedure = int(NUQ_SPARSE_ARGS_node_mv(T, I));
template <class T, class I>
using dotmv_procedure = int(NUQ_SPARSE_ARGS_node_dotmv(T, I));
template <class T, class I>
using mm_procedure = int(NUQ_SPARSE_ARGS_node_mm(T, I));

// The ways that need no preparation.
template <class T, class I>
int default_mv(NUQ_SPARSE_ARGS_mv(T, I));
template <class T, class I>
int coo_mv(const coo_record<T, I>& a, NUQ_SPARSE_ARGS_mv(T, I));
template <class T, class I>
int default_dotmv(NUQ_SPARSE_ARGS_dotmv(T, I));
template <class T, class I>
int default_mm(NUQ_SPARSE_ARGS_mm(T, I));
// The same as a node's procedure.
template <class T, class I>
int default_csr_mm(NUQ_SPARSE_ARGS_node_mm(T, I));

// Elements of op(A).
struct operand_sizes {
  index_t rows, columns;
};
template <class T, class I>
operand_sizes sizes_of(const typed_handle<T, I>& matrix, int operation) {
  const index_t block_size = matrix.storage ? matrix.storage->block_size : 1;
  const index_t rows = matrix.rows * block_size, columns = matrix.columns * block_size;
  return operation == NUQ_SPARSE_AS_IS ? operand_sizes{rows, columns} : operand_sizes{columns, rows};
}

// Mirrored entries and the ones of a triangle would reach beyond the operands of a matrix that isn't square.
template <class I>
bool is_meaningful(const sparse_matrix_descriptor& of, const sparse_matrix_handle<I>& handle) {
  if (handle.rows == handle.columns) return true;
  switch (of.type) {
    case NUQ_SPARSE_SYMMETRIC:
    case NUQ_SPARSE_HERMITIAN: return false;
    case NUQ_SPARSE_TRIANGULAR:
    case NUQ_SPARSE_BLOCK_TRIANGULAR: return of.diagonal != NUQ_SPARSE_UNIT;
    default: return true;
  }
}

}  // namespace nuq
