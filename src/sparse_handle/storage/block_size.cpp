// A new handle with the same matrix in larger or smaller blocks.

#include "sparse_handle/codes.hpp"
#include "sparse_handle/exports.hpp"
#include "sparse_handle/storage/blocks.hpp"
#include "sparse_handle/storage/order.hpp"
#include "sparse_handle/storage/services.hpp"

namespace nuq {
namespace {

// Rebuilds a block matrix with another block order and returns it under a new handle, leaving the
// source handle unchanged. The exported entry unwraps the handle, and one routine then validates
// the sizes and either splits blocks or merges them. Merging first checks that no place holds two
// blocks.
enum status {
  done = 0,
  no_matrix = NUQ_SPARSE_INTERNAL,
  no_work_memory = -2,
  sizes_dont_divide = -9,
  rows_dont_divide = -10,
  failed = -20
};

// A matrix with two blocks in one place is refused rather than merged.
template <class T, class I>
int find_repeated(const storage_record<T, I>& source) {
  const line_view<T, I> lines = view_of(source);
  // With factor 1 each old block is its own new block, so the count is the number of distinct
  // valid columns in a row.
  const block_merger<T, I> distinct(lines, block_values_of(source), 1, outside::left_out);
  const auto markers = distinct.make_markers(), counts = make_work<I>(source.rows);
  if (!markers || !counts) return no_work_memory;
  if (distinct.count(markers.get(), counts.get()) != NUQ_SPARSE_SUCCESS) return failed;
  for (index_t row = 0; row < source.rows; ++row) {
    // Blocks outside the width aren't counted either, so a difference alone proves no repetition.
    // With width 3, columns 0, 2, 7 give 2 distinct and 2 inside, which passes; 0, 2, 2 give 2
    // against 3 and fail.
    if (counts[row] == lines.last(row) - lines.first(row)) continue;
    index_t inside = 0;
    lines.for_each_entry({row, 1}, [&](index_t, index_t column, index_t) { inside += column >= 0 && column < lines.width; });
    if (counts[row] != inside) return failed;
  }
  return done;
}

template <class T, class I>
int change(const storage_record<T, I>& source, index_t order, int layout, record_ptr<storage_record<T, I>>& result) {
  // From order 2 to 6 the factor is 3 and blocks merge; from 6 to 2 it is 0 and they split by 3; 4
  // to 6 is refused.
  const index_t old_order = source.block_size, factor = order / old_order;
  if (order < 1 || (order % old_order != 0 && old_order % order != 0)) return sizes_dont_divide;
  // Merging would otherwise round the sizes up and enlarge the matrix.
  if (factor > 0 && (source.rows % factor != 0 || source.columns % factor != 0)) return rows_dont_divide;
  if (!is_dense_layout(layout)) return failed;
  const bool by_columns = layout == NUQ_SPARSE_COLUMN_MAJOR;
  if (factor == 0) {
    if (split_blocks(source, old_order / order, by_columns, result) != NUQ_SPARSE_SUCCESS) return failed;
    // Splitting down to order 1 yields a CSR record without the column layout, so both are set
    // again.
    result->format = storage_format::bsr;
    result->block_layout = by_columns;
    // Split rows keep the order of the old blocks, whereas merged rows come out sorted.
    sort_lines(*result);
    return done;
  }
  const int status = find_repeated(source);
  if (status != done) return status;
  const int merged = merge_blocks(source, factor, by_columns, repeated::added, result, outside::left_out);
  return merged == NUQ_SPARSE_SUCCESS ? done : failed;
}

template <class T, class I>
I change_block_size(const sparse_matrix_handle<I>* handle, I order, int layout, int, sparse_matrix_handle<I>** created) {
  const typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix || !matrix->storage) return no_matrix;
  record_ptr<storage_record<T, I>> result;
  const int status = change(*matrix->storage, order, layout, result);
  // On failure *created stays untouched; on success the caller owns the handle.
  if (status != done) return status;
  *created = make_handle(std::move(result)).release();
  return *created ? done : failed;
}

}  // namespace
}  // namespace nuq

NUQ_SPARSE_EXPORT(bsrbsr, change_block_size)
