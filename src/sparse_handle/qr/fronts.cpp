// Which columns share a front, and which other columns each front has.

#include <numeric>

#include "platform/core/solver/analysis/supernode_partition.hpp"
#include "sparse_handle/qr/steps.hpp"

namespace nuq {
namespace {

// Parents and lists of children. `front_of` has the front of each column.
template <class I>
void link_fronts(qr_analysis<I>& qr, const I* front_of) {
  const I count = static_cast<I>(qr.num_fronts);
  for (I s = 0; s < count; ++s) {
    const I above = qr.elimination.parent[qr.front_first_col[s + 1] - 1];  // from 1
    qr.front_parent[s] = above == 0 ? -1 : front_of[above - 1];
    if (above != 0) ++qr.fronts[qr.front_parent[s]].num_children;
  }
  I* list = qr.front_children_index.get();
  for (I s = 0; s < count; ++s) {
    qr.fronts[s].children = list;
    list += std::exchange(qr.fronts[s].num_children, 0);
  }
  for (I s = 0; s < count; ++s) {
    if (qr.front_parent[s] < 0) continue;
    qr_front<I>& parent = qr.fronts[qr.front_parent[s]];
    parent.children[parent.num_children++] = s;
  }
}

// First all fronts without children, then each one after the last of its children: a thread that takes the next front seldom
// waits for those that others have taken.
template <class I>
void order_fronts(qr_analysis<I>& qr, I* waits_for) {
  I end = 0;
  for (I s = 0; s < qr.num_fronts; ++s) {
    waits_for[s] = qr.fronts[s].num_children;
    if (waits_for[s] == 0) qr.front_order[end++] = s;
  }
  for (I k = 0; k < end; ++k) {
    const I parent = qr.front_parent[qr.front_order[k]];
    if (parent >= 0 && --waits_for[parent] == 0) qr.front_order[end++] = parent;
  }
}

}  // namespace

template <class I>
int find_snode(qr_analysis<I>& qr) {
  const I columns = static_cast<I>(qr.factored_cols());
  solver::supernode_partition<I> partition;
  const auto front_of = make_work<I>(columns);
  if (!front_of || !partition.build(qr.elimination, qr)) return NUQ_SPARSE_NO_MEMORY;
  qr.num_fronts = partition.count;
  if (const int status = provide_stage(qr, qr_fronts_stage)) return status;

  qr.front_cols_total = 0;
  std::fill_n(qr.front_pivot_rejected.get(), columns, I{0});
  for (I s = 0; s <= partition.count; ++s) qr.front_first_col[s] = partition.first[s] - 1;
  for (I s = 0; s < partition.count; ++s) {
    const I first = qr.front_first_col[s], end = qr.front_first_col[s + 1];
    std::fill(front_of.get() + first, front_of.get() + end, s);
    qr_front<I>& front = qr.fronts[s] = {};
    front.pivot_rejected = qr.front_pivot_rejected.get() + first;
    front.num_pivots = end - first;
    // Behind the pivots, the last pivot's row of R has all columns that the front's other rows have.
    front.num_cols = front.num_pivots + qr.elimination.nonzeros[end - 1] - 1;
    qr.front_cols_total += front.num_cols;
  }
  link_fronts(qr, front_of.get());
  order_fronts(qr, front_of.get());
  qr.elimination = {};
  return provide_stage(qr, qr_front_columns_stage);
}

// A front has the columns of its rows of A, and those that its children leave over.
template <class I>
int elimination_game(qr_analysis<I>& qr) {
  const line_view<float, I> rows = qr.rows();
  const auto listed_by = make_work<I>(qr.factored_cols());  // the last front that has listed each column, from 1
  if (!listed_by) return NUQ_SPARSE_NO_MEMORY;
  std::fill_n(listed_by.get(), qr.factored_cols(), I{0});
  std::int64_t begin = 0;
  qr.max_front_cols = 0;
  for (I s = 0; s < qr.num_fronts; ++s) {
    qr_front<I>& front = qr.fronts[s];
    const I first = qr.front_first_col[s], end = qr.front_first_col[s + 1];
    front.cols = qr.front_col_index.get() + begin;
    front.staircase = qr.front_staircase.get() + begin;
    begin += front.num_cols;
    std::iota(front.cols, front.cols + front.num_pivots, first);
    I* next = front.cols + front.num_pivots;
    const auto list = [&](I column) {
      if (column < end || listed_by[column] == s + 1) return;
      listed_by[column] = s + 1;
      *next++ = column;
    };
    const range own = qr.rows_from(first, end);
    for (index_t i = own.start; i < own.end(); ++i)
      rows.for_each_entry({qr.row_order[i], 1}, [&](index_t, index_t column, index_t) { list(qr.col_position[column]); });
    for (I c = 0; c < front.num_children; ++c) {
      const qr_front<I>& child = qr.fronts[front.children[c]];
      std::for_each(child.cols + child.num_pivots, child.cols + child.num_cols, list);
    }
    std::sort(front.cols + front.num_pivots, next);
    front.num_cols = static_cast<I>(next - front.cols);
    qr.max_front_cols = std::max<std::int64_t>(qr.max_front_cols, front.num_cols);
  }
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace nuq

NUQ_QR_EXPORT_PATTERN_STEP(find_snode, find_snode)
NUQ_QR_EXPORT_PATTERN_STEP(elimination_game, elimination_game)
