#pragma once

#include <numeric>

#include "sparse_blas/split.hpp"
#include "threading/work_array.hpp"

// Which rows of a triangular system may be solved at the same time. Rows that follow each other form blocks, and blocks that
// follow each other form colours: whoever takes a colour solves its blocks in their order and only waits for blocks of others.
// The graph depends on the pattern alone, so that any number of threads may walk it.
namespace nuq {

// For each block some others.
template <class I>
struct block_edges {
  work_array<I> starts, list;

  range of(index_t block) const { return {starts[block], index_t{starts[block + 1]} - starts[block]}; }
};

template <class I>
struct task_graph {
  index_t blocks = 0, colors = 0;
  work_array<I> first_row;            // of each block, and the number of rows
  work_array<I> first_block, length;  // of each colour
  work_array<I> color;                // of each block
  // What a solve waits for, from the first row on or from the last one back. One edge stands for all those between a colour and
  // a block: the colour's last block that this one needs is finished after the others.
  block_edges<I> before, after;

  explicit operator bool() const { return blocks > 0; }
  range rows(index_t block) const { return {first_row[block], index_t{first_row[block + 1]} - first_row[block]}; }
  index_t edges() const { return before.starts[blocks]; }
  // Signals cost time too: with too many of them, or nothing to do side by side, one thread is faster alone.
  bool pays(index_t elements) const { return colors > 1 && first_row[blocks] >= 4 * colors && 32 * edges() <= elements; }
};

// The columns of a matrix, row by row. Those without a row of their own don't count.
template <class I>
struct square_pattern {
  index_t rows;
  I base;
  const I *starts, *ends, *columns;

  // f(column) for the entries of one strict triangle.
  template <bool lower, class F>
  void for_each(index_t row, const F& f) const {
    for (index_t p = index_t{starts[row]} - base, end = index_t{ends[row]} - base; p < end; ++p)
      if (const index_t column = index_t{columns[p]} - base; lower ? column < row : column > row && column < rows) f(column);
  }
};

// Shorter blocks cost more signals than they give work to others; longer ones keep a grid in two dimensions on one thread.
struct block_limits {
  index_t shortest = 8, longest = 32;
};

namespace task_graph_details {

// pass(send) calls send(block, other) for each edge; it runs twice. Null lists when memory is short.
template <class I, class Pass>
block_edges<I> collect(index_t blocks, const Pass& pass) {
  block_edges<I> edges{make_work<I>(blocks + 2), nullptr};
  if (!edges.starts) return edges;
  I* const starts = edges.starts.get();
  std::fill_n(starts, blocks + 2, I{0});
  pass([&](index_t block, index_t) { ++starts[block + 2]; });
  std::partial_sum(starts, starts + blocks + 2, starts);
  edges.list = make_work<I>(starts[blocks + 1]);
  if (edges.list) pass([&](index_t block, index_t other) { edges.list[starts[block + 1]++] = static_cast<I>(other); });
  return edges;
}

template <class I>
block_edges<I> reversed(index_t blocks, const block_edges<I>& edges) {
  return collect<I>(blocks, [&](const auto& send) {
    for (index_t block = 0; block < blocks; ++block) {
      const range own = edges.of(block);
      for (index_t e = own.start; e < own.end(); ++e) send(edges.list[e], block);
    }
  });
}

// A block ends where the next rows don't need it at once: its last row's nearest entry to come is far away, or has none after
// others that had. The answer is the number of blocks; block_of tells where each row is.
template <class I>
index_t cut_rows(const square_pattern<I>& a, block_limits limits, I* block_of) {
  constexpr index_t far = 5;
  index_t block = 0, length = 0;
  bool pending = false;
  if (a.rows > 0) block_of[0] = 0;
  for (index_t row = 1; row < a.rows; ++row) {
    ++length;
    index_t nearest = a.rows;
    a.template for_each<false>(row - 1, [&](index_t column) { nearest = std::min(nearest, column); });
    const bool has_entries = nearest < a.rows, may_end = has_entries ? nearest > row + far : pending;
    if ((may_end && length >= limits.shortest) || length >= limits.longest) {
      ++block;
      length = 0;
      pending = false;
    } else if (has_entries) {
      pending = true;
    }
    block_of[row] = static_cast<I>(block);
  }
  return a.rows > 0 ? block + 1 : 0;
}

// The blocks that each block needs, perhaps some of them twice.
template <class I>
block_edges<I> needed_blocks(const square_pattern<I>& a, bool symmetric, index_t blocks, const I* first_row, const I* block_of,
                             I* marks) {
  return collect<I>(blocks, [&](const auto& send) {
    const auto distinct = [&]<bool lower>(std::bool_constant<lower>, const auto& found) {
      std::fill_n(marks, blocks, I{-1});
      for (index_t block = 0; block < blocks; ++block)
        for (index_t row = first_row[block]; row < first_row[block + 1]; ++row)
          a.template for_each<lower>(row, [&](index_t column) {
            const I other = block_of[column];
            if (other == block || marks[other] == block) return;
            marks[other] = static_cast<I>(block);
            found(block, other);
          });
    };
    distinct(std::true_type(), send);
    if (!symmetric) distinct(std::false_type(), [&](index_t block, index_t other) { send(other, block); });
  });
}

// Blocks get their colours in the order in which they could run. A block goes on with the colour of the one before it, unless
// it needs a later colour: so whoever takes the colours in their order never waits for one that nobody has taken.
template <class I>
index_t color_blocks(index_t blocks, const block_edges<I>& needs, const block_edges<I>& needed_by, I* color, I* missing,
                     I* queue) {
  index_t colors = 0, waiting = 0;
  for (index_t block = 0; block < blocks; ++block) {
    color[block] = -1;
    missing[block] = static_cast<I>(needs.of(block).length);
    if (missing[block] == 0) queue[waiting++] = static_cast<I>(block);
  }
  for (index_t next = 0; next < waiting; ++next) {
    const index_t block = queue[next];
    const range before = needs.of(block), after = needed_by.of(block);
    I own = block > 0 ? color[block - 1] : I{-1};
    for (index_t e = before.start; e < before.end(); ++e)
      if (color[needs.list[e]] > own) own = -1;
    color[block] = own >= 0 ? own : static_cast<I>(colors++);
    for (index_t e = after.start; e < after.end(); ++e)
      if (--missing[needed_by.list[e]] == 0) queue[waiting++] = needed_by.list[e];
  }
  return colors;
}

}  // namespace task_graph_details

// Without blocks when memory is short or there are no rows. A symmetric pattern is read by one triangle.
template <class I>
task_graph<I> make_task_graph(const square_pattern<I>& a, bool symmetric, block_limits limits = {}) {
  using namespace task_graph_details;
  const work_array<I> block_of = make_work<I>(a.rows);
  if (!block_of) return {};
  const index_t blocks = cut_rows(a, limits, block_of.get());
  task_graph<I> graph;
  graph.first_row = make_work<I>(blocks + 1);
  graph.color = make_work<I>(blocks);
  const work_array<I> marks = make_work<I>(blocks), queue = make_work<I>(blocks);
  if (blocks < 1 || !graph.first_row || !graph.color || !marks || !queue) return {};
  I* const color = graph.color.get();
  for (index_t row = a.rows - 1; row >= 0; --row) graph.first_row[block_of[row]] = static_cast<I>(row);
  graph.first_row[blocks] = static_cast<I>(a.rows);

  const block_edges<I> needs = needed_blocks(a, symmetric, blocks, graph.first_row.get(), block_of.get(), marks.get());
  if (!needs.list) return {};
  const block_edges<I> needed_by = reversed(blocks, needs);
  if (!needed_by.list) return {};
  graph.colors = color_blocks(blocks, needs, needed_by, color, marks.get(), queue.get());
  graph.first_block = make_work<I>(graph.colors);
  graph.length = make_work<I>(graph.colors);
  if (!graph.first_block || !graph.length) return {};
  std::fill_n(graph.length.get(), graph.colors, I{0});
  for (index_t block = 0; block < blocks; ++block)
    if (graph.length[color[block]]++ == 0) graph.first_block[color[block]] = static_cast<I>(block);

  graph.after = collect<I>(blocks, [&](const auto& send) {
    std::fill_n(marks.get(), blocks, I{-1});
    for (index_t c = 0; c < graph.colors; ++c)
      for (index_t i = graph.length[c] - 1; i >= 0; --i) {
        const index_t block = graph.first_block[c] + i;
        const range others = needed_by.of(block);
        for (index_t e = others.start; e < others.end(); ++e)
          if (const I other = needed_by.list[e]; color[other] != c && marks[other] != c) {
            marks[other] = static_cast<I>(c);
            send(block, other);
          }
      }
  });
  if (!graph.after.list) return {};
  graph.before = reversed(blocks, graph.after);
  if (!graph.before.list) return {};
  graph.blocks = blocks;
  return graph;
}

}  // namespace nuq
