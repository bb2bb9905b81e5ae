// The graph that is ordered, from the caller's pattern, and afterwards the whole pattern in the new order. A symmetric matrix
// and its upper triangle have the same graph: each row joined with the column of the same number.

#include "direct_solver/analysis/record_routines.hpp"
#include "platform/core/solver/analysis/pattern_rows.hpp"

namespace nuq::solver {
namespace {

// Joins each row with its column by way of the transposed pattern. Everything is built in local
// arrays and moved to the record at the end, which is what leaves the record untouched after a
// failure.
template <class I>
std::int32_t make_graph(solver_record<I>& record) {
  row_graph<I>& rows = record.rows_to_order;
  const pattern_rows<I> input{rows.rows, rows.input_start, rows.input_columns};
  const int threads = threads_for(rows.threads, input.entries());
  array<I> transposed_start, transposed_rows;
  neighbour_lists<I> graph;
  graph.count = rows.rows;
  const std::int64_t starts = rows.rows + std::int64_t{1};
  // The transposition stands last, so it runs only once all the arrays it writes to exist.
  if (!transposed_start.allocate(starts, record.memory) || !transposed_rows.allocate(input.entries(), record.memory) ||
      !graph.start.allocate(starts, record.memory) || !graph.start_with_diagonal.allocate(starts, record.memory) ||
      !transpose(input, threads, transposed_start.data(), transposed_rows.data())) {
    return status::out_of_memory;
  }
  const pattern_rows<I> columns{rows.rows, transposed_start.data(), transposed_rows.data()};
  // The neighbours of a row, without the row itself. From an upper triangle with the rows {0, 1},
  // {1, 2}, {2}, row 1 gets 0 from its column and 2 from its row.
  const auto neighbours = [&] {
    return always_ready{[&](I row, const auto& take) {
      for_each_in_either(input, columns, row, [&](I column) {
        if (column != row) take(column);
      });
    }};
  };
  // The size of the lists is known only after counting, so their array is allocated on demand;
  // null stands for no memory.
  const auto reserve = [&](I total) { return graph.nodes.allocate(total, record.memory) ? graph.nodes.data() : nullptr; };
  if (!write_lists(rows.rows, threads, graph.start.data(), neighbours, reserve)) return status::out_of_memory;
  // Room for the diagonal adds one entry for each earlier row: the starts 0, 2, 3 become 0, 3, 5.
  // A whole input has starts of its own, which are taken as they are.
  for (I row = 0; row <= rows.rows; ++row)
    graph.start_with_diagonal[row] = rows.is_whole ? rows.input_start[row] : graph.start[row] + row;

  // The transposed pattern is kept because order_pattern joins rows and columns once more.
  rows.transposed_start = std::move(transposed_start);
  rows.transposed_rows = std::move(transposed_rows);
  rows.graph = std::move(graph);
  // gather_rows takes a filled block_of_row as a sign that its work is done, and would skip the
  // new graph.
  rows.block_of_row.release();  // of an earlier graph
  return status::done;
}

// Needs the transposed pattern that make_graph left in the record, and row_at filled with the
// order. The rows are visited in their new order, while the columns handed on keep their old
// numbers.
template <class I>
std::int32_t order_pattern(solver_record<I>& record) {
  row_graph<I>& rows = record.rows_to_order;
  const pattern_rows<I> input{rows.rows, rows.input_start, rows.input_columns};
  const pattern_rows<I> columns{rows.rows, rows.transposed_start.data(), rows.transposed_rows.data()};
  array<I> start, ordered;
  if (!start.allocate(rows.rows + std::int64_t{1}, record.memory)) return status::out_of_memory;
  // Unlike in make_graph, a diagonal entry isn't dropped. A whole input already has both triangles
  // in each row; otherwise the part below the diagonal comes from the transposed pattern.
  const auto whole_row = [&] {
    return always_ready{[&](I place, const auto& take) {
      const I row = rows.row_at[place];
      if (rows.is_whole)
        input.for_each_in(row, take);
      else
        for_each_in_either(input, columns, row, take);
    }};
  };
  const auto reserve = [&](I total) { return ordered.allocate(total, record.memory) ? ordered.data() : nullptr; };
  const int threads = threads_for(rows.threads, input.entries());
  if (!write_lists(rows.rows, threads, start.data(), whole_row, reserve)) return status::out_of_memory;
  // Only the columns are kept; the starts go when the function returns.
  rows.ordered_columns = std::move(ordered);
  return status::done;
}

}  // namespace
}  // namespace nuq::solver

// Both steps are defined for each build, so the prefixes differ in the integers of their record,
// not in the method.
#define NUQ_PATTERN_GRAPH(prefix, I)                                                                        \
  extern "C" std::int32_t prefix##pds_create_pattern_for_metis_omp(nuq::solver::solver_record<I>* record) { \
    return nuq::solver::make_graph(*record);                                                                \
  }                                                                                                         \
  extern "C" std::int32_t prefix##pds_create_full_ja_omp(nuq::solver::solver_record<I>* record) {           \
    return nuq::solver::order_pattern(*record);                                                             \
  }
NUQ_FOR_EACH_SOLVER_BUILD(NUQ_PATTERN_GRAPH)
