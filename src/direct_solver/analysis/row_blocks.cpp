// Gathers rows with nearly the same neighbours in blocks, so that the order is looked for in a smaller graph.

#include "direct_solver/analysis/record_routines.hpp"
#include "direct_solver/analysis/similar_rows.hpp"

namespace nuq::solver {
namespace {

// Rows are similar when they share a large part of their neighbours, themselves included.
template <class I>
struct neighbourhood_rule {
  // Its lists must be ascending, for the binary search below.
  const pattern_rows<I>& graph;
  double least_share;
  const I* stands_alone;  // null: no row does

  // Compares a row with the one before it, so it must not be asked about row 0.
  bool operator()(I row) const {
    const I before = row - 1;
    const double length = graph.length(row), length_before = graph.length(before);
    // An empty row goes only with another empty one. Past these tests both lengths are above 0,
    // and the division is defined.
    if ((length == 0) != (length_before == 0)) return false;
    if (stands_alone != nullptr && (stands_alone[row] == 1 || stands_alone[before] == 1)) return false;
    if (length == 0) return true;
    const double longer = std::max(length, length_before);
    // Settles very different lengths without comparing the lists: 3 and 10 neighbours give 0.3. It
    // can also be the stricter test, as it leaves the rows themselves out: 7 and 9 give 0.78 and
    // fail at 0.8.
    if (std::min(length, length_before) / longer < least_share) return false;
    // Neighbours of each other belong to both neighbourhoods, though neither stands in its own list.
    const bool are_neighbours = std::binary_search(graph.columns + graph.start[before], graph.columns + graph.start[row], row);
    // Rows 4 and 5 with the neighbours {5, 6, 7} and {4, 6, 7} have 2 in common, and 4 with
    // themselves: 4 / (3 + 1) is a share of 1. If both have {6, 7, 8} but not each other, the
    // share is 3 / 4.
    const double common = common_columns(graph, before, row) + (are_neighbours ? 2 : 0);
    return common / (longer + 1) >= least_share;
  }
};

// Numbers the blocks first, since their count gives the size of the other arrays, then derives the
// graph of the blocks from that of the rows. The record changes only after the last step that can
// fail.
template <class I>
std::int32_t gather_rows(solver_record<I>& record) {
  row_graph<I>& rows = record.rows_to_order;
  const neighbour_lists<I>& graph = rows.graph;
  if (rows.block_of_row || !graph.start) return status::done;  // they are gathered already, or even in order
  const pattern_rows<I> neighbours{graph.count, graph.start.data(), graph.nodes.data()};
  const pattern_rows<I> input{graph.count, rows.input_start, rows.input_columns};
  const int threads = threads_for(rows.threads, neighbours.entries());
  const bool some_stand_alone =
      record.parameters[parameter::schur_complement] != 0 || record.parameters[parameter::partial_solve] != 0;

  array<I> block_of, first_row, input_start, input_columns;
  neighbour_lists<I> blocks;
  memory_use& memory = record.memory;
  if (!block_of.allocate(graph.count, memory)) return status::out_of_memory;
  // The parameter holds the share as a negative percentage: -80 asks for 0.8.
  const neighbourhood_rule<I> rule{neighbours, -static_cast<double>(record.parameters[parameter::row_similarity]) / 100,
                                   some_stand_alone ? rows.stands_alone.data() : nullptr};
  blocks.count = number_blocks(graph.count, threads, block_of.data(), rule);
  // One more than there are blocks, so that the last block has an end too.
  const std::int64_t starts = blocks.count + std::int64_t{1};
  if (!first_row.allocate(starts, memory) || !blocks.start.allocate(starts, memory) ||
      !blocks.start_with_diagonal.allocate(starts, memory)) {
    return status::out_of_memory;
  }
  find_first_rows(graph.count, blocks.count, block_of.data(), first_row.data());

  // Replaces rows and columns by their blocks. `with_itself` tells whether a block is listed among
  // those it reaches: not in the graph to order, but in the input's pattern, which has its
  // diagonal.
  const auto gather = [&](const pattern_rows<I>& a, bool with_itself, I* start, array<I>& lists) {
    return write_lists(
        blocks.count, threads, start,
        [&] { return reached_blocks<I>(a, blocks.count, block_of.data(), first_row.data(), with_itself); },
        [&](I total) { return lists.allocate(total, memory) ? lists.data() : nullptr; });
  };
  constexpr int no_block_graph = -1;  // callers tell this from other memory failures
  if (!gather(neighbours, false, blocks.start.data(), blocks.nodes)) return no_block_graph;
  // Only a whole input gets a block pattern of its own; otherwise these two arrays stay empty.
  if (rows.is_whole && (!input_start.allocate(starts, memory) || !gather(input, true, input_start.data(), input_columns))) {
    return no_block_graph;
  }
  for (I block = 0; block <= blocks.count; ++block)
    blocks.start_with_diagonal[block] = rows.is_whole ? input_start[block] : blocks.start[block] + block;

  // The graph of the rows must be moved away before that of the blocks takes its place. Its lists
  // were needed until the blocks' were written; from here on its count and starts are enough.
  rows.graph_of_rows = std::move(rows.graph);
  rows.graph_of_rows.nodes.release();
  rows.graph = std::move(blocks);
  // From now on another call returns at once, until make_graph releases this array.
  rows.block_of_row = std::move(block_of);
  rows.block_start = std::move(first_row);
  rows.input_block_start = std::move(input_start);
  rows.input_block_columns = std::move(input_columns);
  return status::done;
}

}  // namespace
}  // namespace nuq::solver

#define NUQ_ROW_BLOCKS(prefix, I)                                                              \
  extern "C" std::int32_t prefix##pds_create_vbsr_omp(nuq::solver::solver_record<I>* record) { \
    return nuq::solver::gather_rows(*record);                                                  \
  }
NUQ_FOR_EACH_SOLVER_BUILD(NUQ_ROW_BLOCKS)
