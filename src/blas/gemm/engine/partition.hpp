#pragma once

#include <nuq/service.h>

#include "blas/gemm/engine/records.hpp"
#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "threading/barrier.hpp"

// Each thread cuts its block out of its own copies of the operand descriptors; nothing but the descriptors changes.
namespace nuq {

inline constexpr int round_even = 0, round_balanced = 1;  // any other rounding mode: whole granules of the kernel

inline range share_of_side(index_t total, index_t granule, const thread_info& ti) {
  range share = ti.rounding == round_even       ? split::even(total, ti.team, ti.index)
                : ti.rounding == round_balanced ? split::balanced(total, ti.team, ti.index)
                                                : split::whole_granules(total, ti.team, ti.index, granule);
  if (share.length == 0) share.start = 0;  // an empty block's address stays inside the matrix
  return share;
}

inline blas_matrix rows_of(const blas_matrix& x, range rows) { return block_of(x, rows.start, 0, rows.length, x.cols); }
inline blas_matrix columns_of(const blas_matrix& x, range columns) {
  return block_of(x, 0, columns.start, x.rows, columns.length);
}

// Splits the rows of X (partition_m) or its columns (partition_n). Any other kind leaves X whole.
template <class T>
void cut_side(blas_matrix* x, thread_info* ti, const kernel_info<T>& ki) {
  if (ti->partition != partition_m && ti->partition != partition_n) return;
  const bool by_rows = ti->partition == partition_m;
  const index_t total = by_rows ? x->rows : x->cols;
  if (ti->rounding == round_balanced) ti->remainder = total % ti->team;
  const range share = share_of_side(total, by_rows ? ki.map.mr : ki.map.nr, *ti);
  *x = by_rows ? rows_of(*x, share) : columns_of(*x, share);
}

// Whole granules, of which the last may be short: the parts differ by one at most, and the longer ones come first.
inline range balanced_granules(index_t total, index_t parts, index_t part, index_t granule) {
  const range granules = split::balanced(quotient_up(total, granule), parts, part);
  const index_t start = std::min(granules.start * granule, total);
  return {start, std::min(granules.length * granule, total - start)};
}

// How one side of C is cut by a grid of threads.
struct grid_side {
  index_t total;
  index_t parts;
  index_t granule;
  index_t block;  // length of every part but the last; 0: the parts differ by one granule at most

  range part(index_t i) const {
    return block > 0 ? split::chunks(total, parts, i, block) : balanced_granules(total, parts, i, granule);
  }
};

// With a fixed number of threads every one of them gets work while there are rows; otherwise a side may take fewer parts,
// which then keep whole granules (rounding 2) or one length.
inline grid_side side_in_granules(index_t total, index_t parts, index_t granule, bool fixed_threads) {
  if (fixed_threads && quotient_up(total, granule) < parts) granule = 1;
  return {total, std::min(parts, quotient_up(total, granule)), granule, 0};
}
inline grid_side side_in_elements(index_t total, index_t parts, bool fixed_threads, bool longer_blocks) {
  const index_t share = total / parts, last = total - share * (parts - 1);
  if (last <= share + 1) return {total, parts, 1, share};
  if (fixed_threads) return {total, parts, 1, 0};
  const index_t block = share + 1 + (longer_blocks ? 1 : 0);
  return {total, quotient_up(total, block), 1, block};
}

// Threads that share packed panels: subset 0 is a row of the grid, subset 1 a column. Their barriers and buffers stand in
// two arrays of the call, rows first.
inline void form_subsets(thread_info* ti, int row, int column, bool inside) {
  ti->subset0_group = ti->subset1_group = -1;
  ti->group_count = 0;
  if (ti->copy != copy_shared_a && ti->copy != copy_shared_ab) return;
  ti->index = inside ? column : ti->grid_columns;  // a rank outside the subset: the thread stays idle
  ti->team = ti->a_sharers = ti->grid_columns;
  ti->subset0_group = row;
  ti->group_count = ti->grid_rows;
  ti->subset1_rank = ti->subset1_size = ti->b_sharers = -1;
  if (ti->copy != copy_shared_ab) return;
  ti->subset1_rank = row;
  ti->subset1_size = ti->b_sharers = ti->grid_rows;
  ti->subset1_group = ti->grid_rows + column;
  ti->group_count += ti->grid_columns;
}

// Lays the team over C as a grid, which may turn out smaller than asked. `panel_height` receives the rows of the tallest
// block, by which the threads of a grid column keep step.
template <class T>
void cut_into_grid(blas_matrix* a, blas_matrix* b, blas_matrix* c, thread_info* ti, const kernel_info<T>& ki) {
  const bool fixed_threads = !nuq_serv_get_dynamic(), in_granules = ti->rounding > round_balanced;
  const auto side = [&](index_t total, index_t parts, index_t granule, bool is_rows) {
    if (in_granules) return side_in_granules(total, parts, granule, fixed_threads);
    const bool long_last_part = total - total / parts * (parts - 1) > parts;
    return side_in_elements(total, parts, fixed_threads, is_rows && long_last_part);
  };
  const grid_side rows = side(c->rows, ti->grid_rows, ki.map.mr, true);
  const grid_side columns = side(c->cols, ti->grid_columns, ki.map.nr, false);
  ti->grid_rows = static_cast<std::int32_t>(rows.parts);
  ti->grid_columns = static_cast<std::int32_t>(columns.parts);
  ti->team = ti->grid_rows * ti->grid_columns;
  ti->panel_height = std::max(rows.part(0).length, rows.part(rows.parts - 1).length);

  const bool along_rows = ti->partition == partition_grid_3, inside = ti->index < ti->team;
  const int row = along_rows ? ti->index / ti->grid_columns : ti->index % ti->grid_rows;
  const int column = along_rows ? ti->index % ti->grid_columns : ti->index / ti->grid_rows;
  const range my_rows = inside ? rows.part(row) : range{0, 0}, my_columns = inside ? columns.part(column) : range{0, 0};
  *a = rows_of(*a, my_rows);
  *b = columns_of(*b, my_columns);
  *c = block_of(*c, my_rows.start, my_columns.start, my_rows.length, my_columns.length);
  form_subsets(ti, row, column, inside);
}

struct thread_subset {
  nuq_barrier* barrier;
  int rank;
  int size;
  void meet() const { nuq_barrier_wait(barrier, rank, size); }
};

inline thread_subset subset_of(const thread_info& ti, int which) {
  if (which == 0) return {ti.subset0_barrier, ti.index, ti.team};
  if (which == 1) return {ti.subset1_barrier, ti.subset1_rank, ti.subset1_size};
  return {nullptr, -1, -1};
}

// All threads at work, whatever subsets they form. Their barrier follows those of the subsets.
inline thread_subset whole_team(const thread_info& ti) {
  const bool grid = ti.partition == partition_grid || ti.partition == partition_grid_3;
  return {ti.subset0_barrier - ti.subset0_group + ti.group_count, ti.subset0_group * ti.team + ti.index,
          (grid ? ti.grid_rows : 1) * ti.team};
}

}  // namespace nuq
