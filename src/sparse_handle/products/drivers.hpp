#pragma once

#include "sparse_handle/descriptor.hpp"
#include "sparse_handle/exports.hpp"

// The threaded drivers of products, over bare arrays. In a name, ng is a general matrix, nt a triangle, nblt a triangle of
// whole blocks; n works on the lines as they stand, t on anything else. `partition` may be null.
namespace nuq {

template <class T, class I>
using lines_mv = int(int operation, I lines, I length, sparse_matrix_descriptor of, I base, const T* values, const I* indices,
                     const I* starts, const I* ends, const T* x, T* y, T alpha, T beta);
template <class T, class I>
using block_lines_mv = int(int operation, I rows, I columns, sparse_matrix_descriptor of, I block_layout, I block_size, I base,
                           const T* values, const I* indices, const I* starts, const I* ends, const T* x, T* y, T alpha,
                           T beta);
template <class T, class I>
using rows_mv = int(I rows, I columns, const I* starts, const I* indices, const T* values, const T* x, T* y, const I* partition,
                    I base, T alpha, T beta);
template <class T, class I>
using rows_dotmv = int(I rows, I columns, const I* starts, const I* indices, const T* values, const T* x, T* y, T* d,
                       const I* partition, I base, T alpha, T beta);
template <class T, class I>
using blocks_mv = int(I rows, I columns, I block_size, const I* starts, const I* indices, const T* values, const T* x, T* y,
                      const I* partition, I base, I block_layout, T alpha, T beta);
template <class T, class I>
using triangle_mv = int(I rows, I columns, I block_size, const I* starts, const I* indices, const T* values, const T* x, T* y,
                        const I* partition, I base, I block_layout, sparse_matrix_descriptor of, T alpha, T beta);
template <class T, class I>
using rows_mm = int(I rows, I columns, I n, const T* values, const I* indices, const I* starts, const I* ends, const T* b,
                    I ldb, T* c, I ldc, I base, const I* partition, T alpha, T beta);
template <class T, class I>
using blocks_mm = int(I rows, I columns, I n, I block_size, I block_layout, const I* starts, const I* indices, const T* values,
                      I by_columns, const T* b, I ldb, T* c, I ldc, const I* partition, I base, T alpha, T beta);

// Lines of csr or csc that each write their own places of the result, or any.
template <storage_format format>
struct compressed_lines {
  template <class T, class I>
  static lines_mv<T, I> own_mv;
  template <class T, class I>
  static lines_mv<T, I> scattered_mv;
};
using csr_lines = compressed_lines<storage_format::csr>;
using csc_lines = compressed_lines<storage_format::csc>;

// X(name, function type), for each driver that answers with a status.
#define NUQ_PRODUCT_DRIVERS(X)     \
  X(xbsr_mv_n_def, block_lines_mv) \
  X(xbsr_mv_t_def, block_lines_mv) \
  X(xcsr_ng_n_mv, rows_mv)         \
  X(xcsr_ng_t_mv, rows_mv)         \
  X(xcsr_ng_n_dotmv, rows_dotmv)   \
  X(xbsr_ng_n_mv, blocks_mv)       \
  X(bsr_nt_n_mv, triangle_mv)      \
  X(xbsr_nblt_n_mv, triangle_mv)   \
  X(csr_ng_n_mm_c, rows_mm)        \
  X(csr_ng_n_mm_f, rows_mm)        \
  X(bsr_ng_n_mm, blocks_mm)

#define NUQ_DECLARE(name, type) \
  template <class T, class I>   \
  type<T, I> name;
NUQ_PRODUCT_DRIVERS(NUQ_DECLARE)
#undef NUQ_DECLARE

}  // namespace nuq
