#pragma once

#include "platform/core/solver/array.hpp"

namespace nuq::solver {

// An undirected graph without loops: each edge stands in the lists of both its ends, which increase.
template <class I>
struct neighbour_lists {
  I count = 0;
  array<I> start;  // count + 1
  array<I> nodes;
  array<I> start_with_diagonal;  // rows of the pattern that the graph stands for, with a diagonal entry in each
};

// The pattern while the parallel analysis looks for an order: first a graph of rows, then one of blocks of similar rows.
// Numbers count from 0, unlike the rest of the record.
template <class I>
struct row_graph {
  I threads = 1;  // that the analysis may use

  // The caller's pattern: columns increase in each row, all diagonal entries are there. Symmetric matrices have their upper
  // triangle only.
  I rows = 0;
  bool is_whole = false;
  const I *input_start = nullptr, *input_columns = nullptr;
  array<I> transposed_start, transposed_rows;

  neighbour_lists<I> graph;          // what is ordered
  neighbour_lists<I> graph_of_rows;  // after the rows have been gathered in blocks; its lists are gone
  array<I> block_of_row, block_start;
  array<I> input_block_start, input_block_columns;  // the caller's pattern in blocks, where it is whole
  array<I> stands_alone;                            // 1: a row that shares no block while the Schur complement is wanted

  // The matrix's values in these blocks: each block row is dense, by rows.
  array<std::int64_t> block_value_start;
  value_array block_values;

  array<I> node_at, place_of;  // the order of `graph`
  array<I> parent;             // its elimination tree, by places
  array<I> column_counts;      // nonzeros of the factor, the diagonal included

  array<I> row_at;           // the order of the rows
  array<I> ordered_columns;  // whole rows of the pattern in that order, one behind the other; columns keep their numbers
};

}  // namespace nuq::solver
