#pragma once

#include <nuq/export.h>

#include "sparse_handle/records.hpp"

// What operations ask of a handle's storage before they begin. All answer with a status.
namespace nuq {

// Leaves the transposed record on the handle, with the values that the operation needs: conjugated ones for a complex matrix
// and NUQ_SPARSE_CONJUGATED.
template <class T, class I>
int provide_transposed(typed_handle<T, I>& handle, int operation);

// Gives the matrix arrays in which the lines follow each other; nothing to do if they do.
template <class T, class I>
int pack_lines(typed_handle<T, I>& handle);

// Gives the matrix such arrays of its own, so that its entries may be moved; nothing to do if it has them.
template <class T, class I>
int own_arrays(typed_handle<T, I>& handle);

}  // namespace nuq

// The same for the kernel library and for tests.
extern "C" {
#define NUQ_DECLARE(p, T, w, I)                                                                                            \
  NUQ_VISIBLE int nuq_sparse_##p##_transposeMatrix_##w(nuq::sparse_matrix_handle<I>* handle, int operation);               \
  NUQ_VISIBLE int nuq_sparse_##p##_convert_4arrays_format_##w(nuq::sparse_matrix_handle<I>* handle);                       \
  NUQ_VISIBLE int nuq_sparse_##p##_copy_sparse_matrix_##w(nuq::sparse_matrix_handle<I>* handle);                           \
  NUQ_VISIBLE int nuq_sparse_##p##_transpose_matrix_##w(I columns, I rows, I entries, int operation, I base, I block_size, \
                                                        const I* starts, const I* ends, const I* indices, const T* values, \
                                                        I* new_starts, I* new_indices, T* new_values, I* counters);
NUQ_SPARSE_EACH_TYPE(NUQ_DECLARE)
#undef NUQ_DECLARE
#define NUQ_DECLARE(w, I)                                                                              \
  NUQ_VISIBLE int nuq_sparse_transposeMatrix_##w(nuq::sparse_matrix_handle<I>* handle, int operation); \
  NUQ_VISIBLE int nuq_sparse_copy_sparse_matrix_##w(nuq::sparse_matrix_handle<I>* handle);
NUQ_SPARSE_EACH_WIDTH(NUQ_DECLARE)
#undef NUQ_DECLARE
}
