#pragma once

#include "sparse_handle/descriptor.hpp"
#include "sparse_handle/records.hpp"

// The products behind handles: how they are called, and the ways that need no preparation.
namespace nuq {

template <class T, class I>
using mv_function = int(int operation, T alpha, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, const T* x,
                        T beta, T* y);
template <class T, class I>
using dotmv_function = int(int operation, T alpha, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of,
                           const T* x, T beta, T* y, T* d);
template <class T, class I>
using mm_function = int(int operation, T alpha, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, int layout,
                        const T* b, I n, I ldb, T beta, T* c, I ldc);

template <class T, class I>
using mv_procedure = procedure_of<mv_function<T, I>, I>;
template <class T, class I>
using dotmv_procedure = procedure_of<dotmv_function<T, I>, I>;
template <class T, class I>
using mm_procedure = procedure_of<mm_function<T, I>, I>;

template <class T, class I>
mv_function<T, I> default_mv;
template <class T, class I>
dotmv_function<T, I> default_dotmv;
template <class T, class I>
mm_function<T, I> default_mm;

// The caller's operands, for functions that get the record of A.
template <class T, class I>
struct vector_product {
  int operation;
  T alpha;
  sparse_matrix_descriptor of;
  const T* x;
  T beta;
  T* y;
};
template <class T, class I>
struct dense_product {
  int operation;
  T alpha;
  sparse_matrix_descriptor of;
  int layout;
  const T* b;
  I n, ldb;
  T beta;
  T* c;
  I ldc;
};

template <class T, class I>
int coo_mv(const coo_record<T, I>& a, vector_product<T, I> p);

// The same as a node's procedure.
template <class T, class I>
int default_csr_mm(const hint_node<I>* node, int operation, T alpha, const sparse_matrix_handle<I>* handle,
                   sparse_matrix_descriptor of, int layout, const T* b, I n, I ldb, T beta, T* c, I ldc);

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
