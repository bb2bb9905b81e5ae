#pragma once

#include <cstdint>

#include "graph/types.hpp"

// One function type for each family of graph kernels, over the types of pointers, indices and values. Everything goes by value;
// rows, columns and counts are 64-bit. A part reaches from `first` up to `last`, `last` excluded, and an array named with it
// begins at its first row, column or entry.
namespace nuq::family::graph {

using count = std::int64_t;

// Matrix times dense vector, by rows into y, and by columns into the calling thread's whole output.
template <class Result, class P, class I, class V>
using mxv = count(count first, count last, Result* y_part, const V* x, const V* values_part, const P* rows_part,
                  const I* columns_part);
template <class P, class I, class V> using mxv_fp32 = mxv<float, P, I, V>;
template <class P, class I, class V> using mxv_i32 = mxv<std::int32_t, P, I, V>;
template <class Result, class P, class I, class V>
using mxv_csc = count(count first, count last, Result* y, const V* x_part, const V* values_part, const P* columns_part,
                      const I* rows_part);
template <class P, class I, class V> using mxv_csc_fp32 = mxv_csc<float, P, I, V>;
template <class P, class I, class V> using mxv_csc_i32 = mxv_csc<std::int32_t, P, I, V>;
template <class P, class I, class V> using merge = count(count first, count last, count rows, int buffers, const V* buffer,
                                                         V* y);

// Parts of equal work, and sorting; a nonzero result is a failure.
template <class P, class I, class V> using balance = int(count items, int parts, const P* work_before, count* borders,
                                                         count* idle);
template <class P, class I, class V> using sort1 = int(count length, I* keys);
template <class P, class I, class V> using sort2 = int(count length, I* keys, V* values);
// 1 when the ascending keys have `key`; `place` is the first position whose key isn't below it.
template <class P, class I, class V> using binary_search = count(I key, I length, const I* keys, count* place);

// Blocks of rows with similar patterns.
template <class P, class I, class V> using vbsr_rows = count(count rows, const P* starts, const I* columns, P* borders,
                                                             count* blocks, count parameter);
template <class P, class I, class V> using vbsr_starts = count(count rows, const P* starts, const I* columns, const P* borders,
                                                               count blocks, count parameter, P* block_starts, P* auxiliary,
                                                               count* block_length, count* fill_scratch, count* dot_scratch);
template <class P, class I, class V> using vbsr_fill = count(count rows, count length, const P* starts, const I* columns,
                                                             const V* values, I* scratch1, I* scratch2, I* block_columns,
                                                             V* block_values);
template <class P, class I, class V> using sparse_dot = count(count length, const I* row_columns, const V* row_values,
                                                              const P* b_starts, const I* b_rows, const V* b, V* results);
template <class P, class I, class V> using vbsr_sparse_dot = count(count length, count rows, const I* block_columns,
                                                                   const V* block_values, const P* b_starts, const I* b_rows,
                                                                   const V* b, I* scratch1, V* scratch2, const P* c_starts,
                                                                   const I* c_columns, V* c);

// Masked products of two matrices, row by column, and those above keep memory for the calling thread's next rows. An empty part
// gives it back. Entries that leave the result get a negative column if `mark` isn't 0; the result is their number. `mark` can
// also say that columns of B, and rows of A where the mask has fewer entries, ascend if they are long (long_lines.hpp).
template <class T, class P, class I, class V>
using dot_fallback = count(count first, count last, const void* mask, const P* a_starts, const I* a_columns, const V* a,
                           const P* b_starts, const I* b_rows, const V* b, const P* c_starts, I* c_columns, T* c, int mark);
template <class P, class I, class V> using dot_fallback_i32 = dot_fallback<std::int32_t, P, I, V>;
template <class P, class I, class V> using dot_fallback_i64 = dot_fallback<std::int64_t, P, I, V>;
template <class P, class I, class V> using dot_fallback_fp32 = dot_fallback<float, P, I, V>;
template <class T, class P, class I, class V>
using dot_aliased = count(I first, I last, const P* a_starts, const I* a_columns, const V* a, const P* b_starts,
                          const I* b_rows, const V* b, I* c_columns_part, T* c_part, int mark);
template <class P, class I, class V> using dot_aliased_i32 = dot_aliased<std::int32_t, P, I, V>;
template <class P, class I, class V> using dot_aliased_i64 = dot_aliased<std::int64_t, P, I, V>;

// Products of two matrices, row by row: lengths of the rows, then the rows. `marks` belongs to the calling thread.
template <class P, class I, class V> using gustavson_count = int(count first, count last, const P* a_starts, const I* a_columns,
                                                                 const P* b_starts, const I* b_columns, P* c_starts,
                                                                 count* marks);
template <class T, class P, class I, class V>
using gustavson_fill = int(count first, count last, const P* a_starts, const I* a_columns, const V* a, const P* b_starts,
                           const I* b_columns, const V* b, const P* c_starts, I* c_columns, T* c, count* marks);
template <class P, class I, class V> using gustavson_fill_i32 = gustavson_fill<std::int32_t, P, I, V>;
template <class P, class I, class V> using gustavson_fill_i64 = gustavson_fill<std::int64_t, P, I, V>;
template <class P, class I, class V> using gustavson_fill_fp32 = gustavson_fill<float, P, I, V>;

}  // namespace nuq::family::graph
