// The order in which columns are eliminated, chosen for few entries in R, and the rows in the order of their first columns.

#include <nuq/direct_solver.h>
#include <nuq/service.h>

#include <numeric>

#include "platform/core/solver/ordering/approximate_degree.hpp"
#include "sparse_handle/qr/steps.hpp"

namespace nuq {
namespace {

// Overloading picks the routine whose integers are as wide as the graph's, so `order_columns`
// needs no branch on `I`. Node numbers count from 1 here, as `find_sym_ptrn` writes them.
void dissect(const std::int32_t* count, const solver::symmetric_graph<std::int32_t>& graph, const std::int32_t* options,
             std::int32_t* node_at, std::int32_t* place_of, std::int32_t* tree, std::int32_t* error) {
  const std::int32_t from_one = 1, threads = nuq_serv_get_max_threads();
  std::int32_t parts = 4;
  nuq_pds_lp64_metis_nodend_zarelo_hcx(count, graph.start.data(), graph.neighbours.data(), &from_one, options, node_at,
                                       place_of, &threads, tree, &parts, error);
}
void dissect(const std::int64_t* count, const solver::symmetric_graph<std::int64_t>& graph, const std::int64_t* options,
             std::int64_t* node_at, std::int64_t* place_of, std::int64_t* tree, std::int64_t* error) {
  const std::int64_t from_one = 1, threads = nuq_serv_get_max_threads();
  std::int64_t parts = 4;
  nuq_pds_metis_nodend_zarelo_hcx(count, graph.start.data(), graph.neighbours.data(), &from_one, options, node_at, place_of,
                                  &threads, tree, &parts, error);
}

// False: no memory.
template <class I>
bool order_columns(qr_analysis<I>& qr) {
  const solver::symmetric_graph<I>& graph = qr.pattern;
  solver::elimination<I>& order = qr.elimination;
  std::fill_n(order.domain.data(), order.count, I{0});
  // Starts count from 1, so a last start of 1 means that every list is empty.
  if (graph.start[order.count] == 1) {  // no two columns meet
    std::iota(order.node_at.begin(), order.node_at.end(), I{1});
    std::iota(order.place_of.begin(), order.place_of.end(), I{1});
    return true;
  }
  // Only when this returns false does the dissection below set the order.
  if (solver::ordering::order_by_degree(order.count, graph.start.data(), graph.neighbours.data(), order.node_at.data(),
                                        order.place_of.data()))
    return true;
  I most_neighbours = 1;
  for (I k = 0; k < order.count; ++k) most_neighbours = std::max(most_neighbours, graph.start[k + 1] - graph.start[k]);
  // Columns that meet very many others come last: separators would otherwise have to go around them.
  constexpr I defaults[8] = {}, hubs_last[8] = {1, 3, 1, 2, 0, 1, 200, 1};
  I tree[64] = {}, error = 0;
  // With 80 columns the limit is 10 neighbours. Below 16 columns the division gives at most 1, so
  // `hubs_last` is always taken.
  dissect(&order.count, graph, most_neighbours >= order.count / 8 ? hubs_last : defaults, order.node_at.data(),
          order.place_of.data(), tree, &error);
  return error == 0;
}

// A counting sort by the first place that each row has in the column order. Rows with the same
// first column keep their order, and `col_row_start` ends up with where each column's rows begin.
template <class I>
void order_rows(qr_analysis<I>& qr) {
  const line_view<float, I> rows = qr.rows();
  const I no_column = static_cast<I>(qr.factored_cols());
  I* const first_column = qr.row_position.get();  // not needed yet
  I* const start = qr.col_row_start.get();
  std::fill_n(start, no_column + 2, I{0});
  for (I r = 0; r < qr.num_rows; ++r) {
    // A row without entries keeps this value and so lands behind all others.
    I first = no_column;
    rows.for_each_entry({r, 1}, [&](index_t, index_t column, index_t) { first = std::min(first, qr.col_position[column]); });
    first_column[r] = first;
    ++start[first + 1];
  }
  std::partial_sum(start, start + no_column + 2, start);
  // Placing rows moves each start to the end of its group, which is where the next group starts;
  // the shift by one below restores them. First columns 1, 0, 1 of two give starts 0, 1, 3, 3,
  // then 1, 3, 3, 3, and after the shift 0, 1, 3, 3 again.
  for (I r = 0; r < qr.num_rows; ++r) qr.row_order[start[first_column[r]]++] = r;
  std::copy_backward(start, start + no_column + 1, start + no_column + 2);
  start[0] = 0;
}

}  // namespace

template <class I>
int prepare_perm(qr_analysis<I>& qr) {
  solver::elimination<I>& order = qr.elimination;
  if (!order.allocate(static_cast<I>(qr.factored_cols()), qr) || !order_columns(qr) || !order.analyse(qr.pattern, qr))
    return NUQ_SPARSE_NO_MEMORY;
  qr.pattern = {};
  for (I place = 0; place < order.count; ++place) {
    // From a place to a compressed number, then to the column of A: if `node_at[0]` is 3 and
    // `compressed_column[2]` is 7, column 7 comes first.
    const I column = qr.compressed_column[order.node_at[place] - 1];
    qr.col_order[place] = column;
    qr.col_position[column] = place;
  }
  // Needs the finished `col_position`, by which it finds each row's first column.
  order_rows(qr);
  // The loop above was the last here to read `compressed_column`; `elimination` stays, since
  // `find_snode` reads its parents and counts.
  for (auto* array : {&qr.csc_col_start, &qr.csc_row_index, &qr.compressed_number, &qr.compressed_column}) array->reset();
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace nuq

NUQ_QR_EXPORT_PATTERN_STEP(prepare_perm, prepare_perm)
