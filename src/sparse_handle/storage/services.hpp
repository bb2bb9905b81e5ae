#pragma once

#include <nuq/export.h>

#include "sparse_handle/records.hpp"

// What operations ask of a handle's storage before they begin. All answer with a status.
namespace nuq {

// Leaves the transposed record on the handle that the operation needs: with conjugated values for a complex matrix and
// NUQ_SPARSE_CONJUGATED. Several readers of the handle may call this at the same time.
template <class T, class I>
int provide_transposed(const typed_handle<T, I>& handle, int operation);

// Sees to it that the lines follow each other in the arrays that callers know. If they don't, the handle gets arrays of its own
// for good.
template <class T, class I>
int pack_lines(typed_handle<T, I>& handle);

// Gives the handle such arrays in any case, unless it has them.
template <class T, class I>
int own_arrays(typed_handle<T, I>& handle);

}  // namespace nuq

// Exported: for the kernel library, for tests and for callers outside the public interface. Arrays of the caller begin with the
// routine's control integers; new arrays and handles pass to him.
extern "C" {
#define NUQ_DECLARE(p, T, w, I)                                                                                                \
  NUQ_VISIBLE int nuq_sparse_##p##_transposeMatrix_##w(const nuq::sparse_matrix_handle<I>* handle, int operation);             \
  NUQ_VISIBLE int nuq_sparse_##p##_convert_4arrays_format_##w(nuq::sparse_matrix_handle<I>* handle);                           \
  NUQ_VISIBLE int nuq_sparse_##p##_copy_sparse_matrix_##w(nuq::sparse_matrix_handle<I>* handle);                               \
  NUQ_VISIBLE int nuq_sparse_##p##_transpose_matrix_##w(I columns, I rows, I entries, int operation, I base, I block_size,     \
                                                        const I* starts, const I* ends, const I* indices, const T* values,     \
                                                        I* new_starts, I* new_indices, T* new_values, I* counters);            \
  NUQ_VISIBLE int nuq_sparse_##p##_export_csr_data_##w(nuq::sparse_matrix_handle<I>* handle, int operation, I* rows,           \
                                                       I* columns, I** starts, I** indices, T** values, I* is_lent);           \
  NUQ_VISIBLE int nuq_sparse_##p##_convert_coo_to_csr_##w(const nuq::sparse_matrix_handle<I>* handle, I** starts, I** columns, \
                                                          T** values);                                                         \
  NUQ_VISIBLE int nuq_sparse_##p##_convert_bsr_to_csr_##w(const nuq::sparse_matrix_handle<I>* handle, I** starts, I** columns, \
                                                          T** values);                                                         \
  NUQ_VISIBLE int nuq_sparse_##p##_convert_bsr_transpose_##w(const nuq::sparse_matrix_handle<I>* handle, I, int,               \
                                                             int operation, nuq::sparse_matrix_handle<I>** created);           \
  NUQ_VISIBLE I nuq_sparse_##p##_bsrbsr_##w(const nuq::sparse_matrix_handle<I>* handle, I block_size, int block_layout, int,   \
                                            nuq::sparse_matrix_handle<I>** created);                                           \
  NUQ_VISIBLE void nuq_sparse_##p##_coo_csr_new_omp_##w(const I* control, const I* rows, T* values, I* columns, I* starts,     \
                                                        I* entries, const T* coo_values, const I* coo_rows,                    \
                                                        const I* coo_columns, I* result);                                      \
  NUQ_VISIBLE void nuq_sparse_##p##_csrcoo_##w(const I* control, const I* rows, T* values, I* columns, I* starts, I* entries,  \
                                               T* coo_values, I* coo_rows, I* coo_columns, I* result);                         \
  NUQ_VISIBLE int nuq_sparse_##p##_csrbsr_##w(const I* control, const I* size, const I* block_size, const I* block_stride,     \
                                              T* values, I* columns, I* starts, T* blocks, I* block_columns, I* block_starts); \
  NUQ_VISIBLE void nuq_sparse_##p##_put_block_in_bsr_lower2huge_##w(T* large, I second, I third, const T* small, I small_size, \
                                                                    I large_size, I layout);                                   \
  NUQ_VISIBLE void nuq_sparse_##p##_put_block_in_bsr_huge2lower_##w(T* small, I second, I third, const T* large, I large_size, \
                                                                    I small_size, I layout);
NUQ_SPARSE_EACH_TYPE(NUQ_DECLARE)
#undef NUQ_DECLARE
#define NUQ_DECLARE(w, I)                                                                                    \
  NUQ_VISIBLE int nuq_sparse_transposeMatrix_##w(const nuq::sparse_matrix_handle<I>* handle, int operation); \
  NUQ_VISIBLE int nuq_sparse_copy_sparse_matrix_##w(nuq::sparse_matrix_handle<I>* handle);
NUQ_SPARSE_EACH_WIDTH(NUQ_DECLARE)
#undef NUQ_DECLARE
}
