#pragma once

#include <nuq/service.h>

#include "sparse_handle/solve/diagonal_block.hpp"
#include "sparse_handle/storage/lines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

// The diagonal blocks of a sorted matrix, ready for solves. Kinds of matrices that count triangles of them read
// `diagonal_values`, those that count them whole `factored_blocks`: each array is made when a kind first needs it. Blocks lie
// by rows there, whatever the matrix's layout.
namespace nuq {

// For each line the first position at the diagonal or after it.
template <class T, class I>
bool provide_lower_ends(const line_view<T, I>& a, diagonal_data<T, I>& data) {
  if (data.lower_end) return true;
  work_array<I> ends = make_work<I>(a.lines);
  if (!ends) return false;
  for (index_t line = 0; line < a.lines; ++line)
    ends[line] = static_cast<I>(
        std::lower_bound(a.indices + a.first(line), a.indices + a.last(line), static_cast<I>(line + a.base)) - a.indices);
  data.lower_end = std::move(ends);
  return true;
}

// For each line the last position at the diagonal, or the last one before it where it is missing. Null when memory is short.
template <class T, class I>
work_array<I> find_diagonal_positions(const line_view<T, I>& a, const diagonal_data<T, I>& data) {
  work_array<I> positions = make_work<I>(a.lines);
  if (!positions) return positions;
  for (index_t line = 0; line < a.lines; ++line) {
    index_t next = data.lower_end[line];
    while (next < a.last(line) && a.indices[next] - a.base == line) ++next;
    positions[line] = static_cast<I>(next - 1);
  }
  return positions;
}
template <class T, class I>
bool provide_diagonal_positions(const line_view<T, I>& a, diagonal_data<T, I>& data) {
  if (!data.diagonal_position) data.diagonal_position = find_diagonal_positions(a, data);
  return static_cast<bool>(data.diagonal_position);
}

// Blocks may be stored in several summands; a missing one is zero.
template <class T, class I>
void gather_block(const line_view<T, I>& a, bool by_columns, index_t line, index_t first, const diagonal_block<T>& block) {
  const index_t order = a.block_size;
  block.clear();
  for (index_t p = first; p < a.last(line) && a.indices[p] - a.base == line; ++p)
    for (index_t i = 0; i < order; ++i)
      for (index_t j = 0; j < order; ++j)
        block(i, j) += a.values[p * order * order + (by_columns ? j * order + i : i * order + j)];
}

// Counts the elements or blocks by which no system can be solved. All or nothing is left on the record.
template <class T, class I>
int provide_diagonal(storage_record<T, I>& record, bool whole_blocks) {
  if (!record.diagonal) record.diagonal = make_record<diagonal_data<T, I>>();
  if (!record.diagonal) return NUQ_SPARSE_NO_MEMORY;
  diagonal_data<T, I>& data = *record.diagonal;
  const line_view<T, I> a = view_of(record);
  if (!provide_lower_ends(a, data)) return NUQ_SPARSE_NO_MEMORY;
  if (whole_blocks ? !!data.factored_blocks : !!data.diagonal_values) return NUQ_SPARSE_SUCCESS;

  const index_t order = a.block_size, elements = a.block_elements();
  work_array<T> blocks = make_work<T>(a.lines * elements);
  work_array<std::int64_t> pivots = whole_blocks ? make_work<std::int64_t>(a.lines * order) : nullptr;
  if (!blocks || (whole_blocks && !pivots)) return NUQ_SPARSE_NO_MEMORY;
  std::atomic<index_t> unusable = 0, lost = 0;
  const double work = static_cast<double>(a.lines * elements * (whole_blocks ? order : 1));
  run_team(paying_threads(nuq_serv_get_max_threads(), work, 2 * work * sizeof(T)), [&](int rank, int size) {
    const range lines = split::proportional(a.lines, size, rank);
    index_t found = 0, own_lost = 0;
    for (index_t line = lines.start; line < lines.end(); ++line) {
      diagonal_block<T> block(order, &blocks[line * elements], whole_blocks ? &pivots[line * order] : nullptr);
      gather_block(a, record.block_layout != 0, line, data.lower_end[line], block);
      found += whole_blocks ? !block.factor() : block.invert_diagonal();
      own_lost += block.divides();
    }
    unusable += found;
    lost += own_lost;
  });
  (whole_blocks ? data.lost_blocks : data.lost_diagonals) = static_cast<I>(lost);
  (whole_blocks ? data.singular_blocks : data.zero_diagonals) = static_cast<I>(unusable);
  (whole_blocks ? data.factored_blocks : data.diagonal_values) = std::move(blocks);
  if (whole_blocks) data.block_pivots = std::move(pivots);
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace nuq
