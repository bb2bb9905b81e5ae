#pragma once

#include <algorithm>

#include "blas/gemm/engine/models/split_3d.hpp"
#include "blas/gemm/engine/models/split_k.hpp"
#include "blas/round_up.hpp"

// Processors with many small cores and fast memory on the package: threads stand on a grid that follows the kernel's own
// blocking and share packed copies of both operands.
namespace nuq::models {

// The kernel's blocking, which the many-core model fits its grid to.
struct kernel_blocking {
  index_t mr;
  index_t nr;
  index_t packed_columns;
  std::int32_t grid_rows;  // suggestion, negative without
  std::int32_t grid_columns;
  index_t thread_limit;
};

// As many rows as possible that leave whole packed blocks of op(B) to every column.
inline thread_grid grid_for_kernel(const product_shape& s, index_t team, const kernel_blocking& kernel) {
  const index_t limit = std::max<index_t>(kernel.thread_limit, 1);
  for (index_t rows = team / limit + 1; rows >= 1; --rows) {
    const index_t columns = team / rows;
    if (team % rows == 0 && columns <= limit && s.n % (columns * kernel.packed_columns) == 0) return {rows, columns, 1};
  }
  if (kernel.grid_rows >= 0 || kernel.grid_columns >= 0) return {kernel.grid_rows, kernel.grid_columns, 1};
  const index_t rows = std::min<index_t>(quotient_up(team, limit), 4);
  return {rows, team / rows, 1};
}

// No thread gets less than the kernel's smallest block.
inline void widen_blocks(const product_shape& s, index_t team, const kernel_blocking& kernel, thread_grid* grid) {
  if (s.n / grid->columns < 2 * kernel.nr) {
    grid->columns = std::max<index_t>(s.n / ((s.m < 4000 ? 2 : 8) * kernel.nr), 1);
    grid->rows = team / grid->columns;
  }
  if (s.m / grid->rows >= kernel.mr) return;
  grid->rows = quotient_up(s.m, kernel.mr);
  if (grid->rows * grid->columns > team) grid->rows = std::max<index_t>(s.m / kernel.mr, 1);
}

inline void set_grid(const thread_grid& grid, thread_info* ti) {
  ti->grid_rows = static_cast<std::int32_t>(grid.rows);
  ti->grid_columns = static_cast<std::int32_t>(grid.columns);
  ti->grid_depth = 1;
  ti->team = ti->a_sharers = ti->grid_rows * ti->grid_columns;
  if (grid.rows == 1 && grid.columns > 1) {
    ti->partition = partition_n;
    ti->copy = copy_shared_a;
    return;
  }
  ti->rounding = 2;
  ti->partition = grid.columns == 1 ? partition_m : partition_grid_3;
  ti->copy = grid.columns == 1 ? copy_none : copy_shared_ab;
}

// Divisor of the tile width with which every group of threads still finds enough tiles; 0: look-ahead doesn't pay.
inline int lookahead_divisor(const cost_constants& type, const product_shape& s, int cores, int group, index_t team) {
  const index_t tile = 896 / type.bytes;
  // Without this the team would be rounded down to no thread at all.
  if (group > team || s.m < 512) return 0;
  const bool wide_and_deep = 2 * s.n / tile > team && s.k / 336 >= 2;
  const bool huge = std::min(s.m, s.n) >= type.many_core.lookahead && team >= cores - 2;
  if (!wide_and_deep && (s.m < 1008 || (s.k < 1008 && !huge))) return 0;
  if ((s.n - 2 * tile) * group >= tile * team) return 1;
  return (2 * s.n - 2 * tile) * group >= tile * team ? 2 : 0;
}

inline void choose_for_many_cores(const cost_constants& type, const product_shape& s, const processor& cpu,
                                  const kernel_blocking& kernel, thread_info* ti) {
  const index_t team = ti->team;
  const index_t working_set =
      std::min(s.m, type.many_core.rows * team) * 672 * type.bytes + std::min(s.n, 448 / type.bytes * team) * 336 * type.bytes;
  const bool fits = static_cast<std::uint64_t>(working_set) < cpu.fast_memory;
  const int group = fits && s.k > 336 && !ti->many_core ? 2 : 4;
  ti->lookahead_height = fits;
  ti->panel_height = 80000 / type.bytes;
  ti->copy = copy_none;
  ti->rounding = 0;
  if (prefers_split_3d_on_many_cores(type, s, cpu.variant, *ti)) return size_split_3d_on_many_cores(type, s, ti);

  if (!ti->reproducible) {
    const auto panel = [](index_t length) { return length == 4096 || length == 9216; };
    if (type.has_split_3d && type.bytes == 4 && s.n == 256 && panel(s.m) && panel(s.k) && team >= 64 && team <= 72) {
      ti->team = 64;
      return split_k_on_grid(type, s, false, ti);
    }
    const index_t tiles = quotient_up(s.m, 1024 / type.bytes) * quotient_up(s.n, type.many_core.columns);
    if (s.k / std::max(s.m, s.n) > 4 && tiles < team / 2) return split_k_on_grid(type, s, false, ti);
  }

  thread_grid grid = grid_for_kernel(s, team, kernel);
  // Nearly square products in double precision keep the grid as it is.
  const bool double_real = type.has_split_3d && type.bytes == 8;
  const double difference = static_cast<double>(std::abs(s.m - s.n)), sum = static_cast<double>(s.m + s.n);
  if (!double_real || difference >= 0.2 * sum) widen_blocks(s, team, kernel, &grid);
  set_grid(grid, ti);

  const int divisor = lookahead_divisor(type, s, cpu.packages * cpu.cores, group, ti->team);
  if (divisor == 0) return;
  ti->partition = partition_lookahead;
  ti->copy = copy_lookahead;
  ti->lookahead_group = group;
  ti->lookahead_divisor = divisor;
  ti->team = ti->a_sharers = ti->team / group * group;
  ti->group_layout = group == 2 ? 1 : 0;
}

}  // namespace nuq::models
