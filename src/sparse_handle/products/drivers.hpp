#pragma once

#include "sparse_handle/descriptor.hpp"
#include "sparse_handle/exports.hpp"

// The threaded drivers of products, over bare arrays. In a name, ng is a general matrix, nt a triangle, nblt a triangle of
// whole blocks; n works on the lines as they stand, t on anything else. `partition` may be null.
#define NUQ_SPARSE_ARGS_any_lines(T, I)                                                                           \
  int operation, I lines, [[maybe_unused]] I length, ::nuq::sparse_matrix_descriptor of, I base, const T *values, \
      const I *indices, const I *starts, const I *ends, const T *x, T *y, T alpha, T beta
#define NUQ_SPARSE_PASS_any_lines operation, lines, length, of, base, values, indices, starts, ends, x, y, alpha, beta
#define NUQ_SPARSE_ARGS_any_blocks(T, I)                                                                                  \
  int operation, I rows, [[maybe_unused]] I columns, ::nuq::sparse_matrix_descriptor of, [[maybe_unused]] I block_layout, \
      I block_size, I base, const T *values, const I *indices, const I *starts, const I *ends, const T *x, T *y, T alpha, \
      T beta
#define NUQ_SPARSE_ARGS_rows_mv(T, I)                                                                       \
  I rows, [[maybe_unused]] I columns, const I *starts, const I *indices, const T *values, const T *x, T *y, \
      const I *partition, I base, T alpha, T beta
#define NUQ_SPARSE_ARGS_rows_dotmv(T, I)                                                                          \
  I rows, [[maybe_unused]] I columns, const I *starts, const I *indices, const T *values, const T *x, T *y, T *d, \
      const I *partition, I base, T alpha, T beta
#define NUQ_SPARSE_ARGS_blocks_mv(T, I)                                                                                   \
  I rows, [[maybe_unused]] I columns, I block_size, const I *starts, const I *indices, const T *values, const T *x, T *y, \
      const I *partition, I base, [[maybe_unused]] I block_layout, T alpha, T beta
#define NUQ_SPARSE_ARGS_triangle_mv(T, I)                                                                                 \
  I rows, [[maybe_unused]] I columns, I block_size, const I *starts, const I *indices, const T *values, const T *x, T *y, \
      const I *partition, I base, [[maybe_unused]] I block_layout, ::nuq::sparse_matrix_descriptor of, T alpha, T beta
#define NUQ_SPARSE_PASS_triangle_mv \
  rows, columns, block_size, starts, indices, values, x, y, partition, base, block_layout, of, alpha, beta
#define NUQ_SPARSE_ARGS_rows_mm(T, I)                                                                                     \
  I rows, [[maybe_unused]] I columns, I n, const T *values, const I *indices, const I *starts, const I *ends, const T *b, \
      I ldb, T *c, I ldc, I base, const I *partition, T alpha, T beta
#define NUQ_SPARSE_PASS_rows_mm rows, columns, n, values, indices, starts, ends, b, ldb, c, ldc, base, partition, alpha, beta
#define NUQ_SPARSE_ARGS_blocks_mm(T, I)                                                                                      \
  I rows, [[maybe_unused]] I columns, I n, I block_size, [[maybe_unused]] I block_layout, const I *starts, const I *indices, \
      const T *values, I by_columns, const T *b, I ldb, T *c, I ldc, const I *partition, I base, T alpha, T beta
#define NUQ_SPARSE_ARGS_dot(T, I) I n, const T *x, const T *y, T *d

// X(name, arguments), for each driver that answers with a status.
#define NUQ_PRODUCT_DRIVERS(X)   \
  X(xcsr_mv_n_def, any_lines)    \
  X(xcsr_mv_t_def, any_lines)    \
  X(xcsc_mv_n_def, any_lines)    \
  X(xcsc_mv_t_def, any_lines)    \
  X(xbsr_mv_n_def, any_blocks)   \
  X(xbsr_mv_t_def, any_blocks)   \
  X(xcsr_ng_n_mv, rows_mv)       \
  X(xcsr_ng_t_mv, rows_mv)       \
  X(xcsr_ng_n_dotmv, rows_dotmv) \
  X(xbsr_ng_n_mv, blocks_mv)     \
  X(bsr_nt_n_mv, triangle_mv)    \
  X(xbsr_nblt_n_mv, triangle_mv) \
  X(csr_ng_n_mm_c, rows_mm)      \
  X(csr_ng_n_mm_f, rows_mm)      \
  X(bsr_ng_n_mm, blocks_mm)

namespace nuq {

#define NUQ_DECLARE(name, arguments) \
  template <class T, class I>        \
  int name(NUQ_SPARSE_ARGS_##arguments(T, I));
NUQ_PRODUCT_DRIVERS(NUQ_DECLARE)
#undef NUQ_DECLARE

}  // namespace nuq
