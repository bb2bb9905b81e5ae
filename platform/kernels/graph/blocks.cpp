// A matrix in blocks of neighbouring rows, for products whose mask is the matrix itself: a thread copies a block close to hand,
// then computes its rows. A block's entries stand there as in the matrix, row after row.

#include <algorithm>

#include "graph/kernels/stubs.hpp"
#include "graph/names.hpp"
#include "platform/kernels/graph/spread_line.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq::graph {
namespace {

using family::graph::count;

// A block has `most_rows` rows at most, and ends early once it has this many entries: rows with more stand alone.
constexpr count enough_entries = 4096;

template <class P, class I>
count choose_blocks(count rows, const P* starts, const I*, P* borders, count* blocks, count most_rows) {
  count found = 0, first = 0;
  borders[0] = 0;
  for (count row = 0; row < rows; ++row) {
    const bool full = row + 1 - first >= most_rows || starts[row + 1] - starts[first] >= enough_entries;
    const bool next_is_long = row + 1 < rows && starts[row + 2] - starts[row + 1] >= enough_entries;
    if (!full && !next_is_long && row + 1 < rows) continue;
    first = row + 1;
    borders[++found] = static_cast<P>(first);
  }
  *blocks = found;
  return 0;
}

// Only the copy of a block needs memory; the dot products have their own.
template <class P, class I>
count measure_blocks(count, const P* starts, const I*, const P* borders, count blocks, count, P* block_starts, P* row_lengths,
                     count* block_length, count* fill_scratch, count* dot_scratch) {
  count longest = 0;
  block_starts[0] = row_lengths[0] = 0;
  for (count b = 0; b < blocks; ++b) {
    const P length = starts[borders[b + 1]] - starts[borders[b]];
    block_starts[b + 1] = block_starts[b] + length;
    row_lengths[b + 1] = length / (borders[b + 1] - borders[b]);
    longest = std::max<count>(longest, length);
  }
  *block_length = longest;
  *fill_scratch = *dot_scratch = 0;
  return 0;
}

template <class P, class I, class V>
count copy_block(count, count length, const P* starts, const I* columns, const V* values, I*, I*, I* block_columns,
                 V* block_values) {
  std::copy_n(columns + starts[0], length, block_columns);
  std::copy_n(values + starts[0], length, block_values);
  return 0;
}

template <class P, class I, class V>
void multiply_row(count length, const I* columns, const V* values, const P* b_starts, const I* b_rows, const V* b, V* results,
                  bool long_lines_ascend) {
  spread_line<std::int32_t, I, V> row({length, columns, values}, length, long_lines_ascend);
  for (count j = 0; j < length; ++j) {
    const P start = b_starts[columns[j]], end = b_starts[columns[j] + 1];
    results[j] = static_cast<V>((row * line<I, V>{end - start, b_rows + start, b + start}).sum);
  }
}

template <class P, class I, class V>
count one_row(count entries, const I* columns, const V* values, const P* b_starts, const I* b_rows, const V* b, V* results) {
  if (entries == 0) spread_entries<std::int32_t, I>::of_this_thread().give_back();
  const bool ascend = entries < 0;
  multiply_row(ascend ? entries_in_ascending_lines(entries) : entries, columns, values, b_starts, b_rows, b, results, ascend);
  return 0;
}

// The result has the matrix's own pattern, so that its pointers tell where each row of the block begins.
template <class P, class I, class V>
count several_rows(count entries, count rows, const I* columns, const V* values, const P* b_starts, const I* b_rows, const V* b,
                   I*, V*, const P* c_starts, const I*, V* c) {
  for (count row = 0; row < rows; ++row) {
    const count before = c_starts[row] - c_starts[0];
    multiply_row(c_starts[row + 1] - c_starts[row], columns + before, values + before, b_starts, b_rows, b, c + c_starts[row],
                 entries < 0);
  }
  return 0;
}

#define NUQ_BLOCKS(p, i, v)                                                                                         \
  NUQ_KERNEL(nuq_graph_vbsr_compute_row_blocking_def_##p##_##i##_##v, choose_blocks<token::p, token::i>),           \
      NUQ_KERNEL(nuq_graph_vbsr_compute_ia_arrays_def_##p##_##i##_##v, measure_blocks<token::p, token::i>),         \
      NUQ_KERNEL(nuq_graph_vbsr_fill_block_def_##p##_##i##_##v, copy_block<token::p, token::i, token::v>),          \
      NUQ_KERNEL(nuq_graph_plus_times_int32_sparse_dot_def_##p##_##i##_##v, one_row<token::p, token::i, token::v>), \
      NUQ_KERNEL(nuq_graph_plus_times_int32_vbsr_sparse_dot_def_##p##_##i##_##v, several_rows<token::p, token::i, token::v>),

const kernel_rows blocks = {NUQ_GRAPH_TUPLES(NUQ_BLOCKS)};

}  // namespace
}  // namespace nuq::graph
