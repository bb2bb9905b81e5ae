#pragma once

#include <algorithm>
#include <cmath>

#include "blas/gemm/engine/models/constants.hpp"
#include "blas/round_up.hpp"

// The split in three dimensions serves products that are small, or thin in one dimension: every thread multiplies a block of
// its own without packed copies that others would have to wait for. k is split too when C has fewer tiles than the team
// has threads.
namespace nuq::models {

// The counting loops below stop just beyond the number of threads wanted. This replaces their result by two factors of it,
// the smaller one near the square root.
inline void factorize(const cost_constants& type, const product_shape& s, index_t threads, thread_grid* grid) {
  const index_t root = static_cast<index_t>(std::sqrt(static_cast<double>(threads)));
  if (grid->rows > grid->columns) {
    grid->columns = divisor_up_to(threads, std::min(root, s.n));
    grid->rows = threads / grid->columns;
  } else {
    grid->rows = divisor_up_to(threads, std::min(root, quotient_up(s.m, 64 / type.bytes)));
    grid->columns = threads / grid->rows;
  }
}

inline void store(const cost_constants& type, const product_shape& s, thread_grid grid, thread_info* ti) {
  if (grid.depth == 1 && wants_whole_columns(s, grid.area())) grid = {1, grid.area(), 1};
  const block_sizes blocks = {round_up(quotient_up(s.m, grid.rows), 64 / type.bytes), quotient_up(s.n, grid.columns),
                              round_up(quotient_up(s.k, grid.depth), 4)};
  // Rounded blocks may reach the end of the matrix before the last thread.
  const auto without_empty = [](index_t parts, index_t block, index_t total) {
    return static_cast<std::int32_t>(parts * block > total ? quotient_up(total, block) : parts);
  };
  ti->copy = copy_3d;
  ti->rounding = 0;
  ti->grid_rows = without_empty(grid.rows, blocks.mb, s.m);
  ti->grid_columns = without_empty(grid.columns, blocks.nb, s.n);
  ti->grid_depth = without_empty(grid.depth, blocks.kb, s.k);
  set_block_sizes(ti, blocks);
}

// Shrinks or grows the grid to about `threads` threads. The longer side moves `aspect` times as often as the other one, so
// that tiles keep their shape. (While shrinking, the shorter side may reach 0; growing brings it back.)
inline void fit(const cost_constants& type, const product_shape& s, index_t threads, thread_grid* grid) {
  const auto [shorter, longer] = std::minmax(grid->rows, grid->columns);
  const index_t aspect = static_cast<index_t>(static_cast<float>(longer) / static_cast<float>(shorter));
  while (grid->area() > 4 * threads) {
    grid->rows = std::max<index_t>(grid->rows / 2, 1);
    grid->columns = std::max<index_t>(grid->columns / 2, 1);
  }
  index_t steps = 0;
  const auto move = [&](index_t by) {
    const bool other = steps == aspect;
    const bool columns = (grid->columns >= grid->rows) != other;
    (columns ? grid->columns : grid->rows) += by;
    steps = other ? 0 : steps + 1;
  };
  while (grid->area() > threads) move(-1);
  steps = 0;
  while (static_cast<double>(grid->area()) < 0.95 * static_cast<double>(threads)) move(1);
  if (grid->area() > threads) factorize(type, s, threads, grid);
}

inline index_t depth_of_thin(const cost_constants& type, const product_shape& s, index_t threads) {
  if (s.n > 128 || s.m > 256 / type.bytes * threads) return 1;
  return divisor_up_to(threads, std::min(threads / 4, s.k / 192));
}

inline thread_grid tiles_avx512(const cost_constants& type, const product_shape& s, index_t depth) {
  return {quotient_up(s.m, 128 / type.bytes), quotient_up(s.n, 64), depth};
}

inline void store_with_team(const cost_constants& type, const product_shape& s, const thread_grid& grid, thread_info* ti) {
  store(type, s, grid, ti);
  ti->team = ti->grid_rows * ti->grid_columns * ti->grid_depth;
}

// Shapes for which the many-core variant does better with shared copies.
inline bool is_panel_update(const product_shape& s) {
  if (s.transa == 'T') return false;
  if (s.transb == 'T') {
    return s.k == 256 && ((s.m == 9216 && s.n == 4096) || (s.m == 4096 && (s.n == 4096 || s.n == 1000)));
  }
  return (s.m == 9216 || s.m == 4096) && s.n == 256 && s.k == 4096;
}

inline bool prefers_split_3d_on_avx2(const cost_constants& type, const product_shape& s, const thread_info& ti) {
  if (!type.has_split_3d || ti.reproducible) return false;
  const index_t threads = ti.team, long_side = 378 * threads;
  const bool flat = s.m <= 378 && s.n <= 378;
  if (s.k >= long_side && (flat || s.m >= long_side)) return false;
  if (s.m <= 128 && s.n <= 128) return true;
  if (s.transb != 'N') return s.n <= threads || s.k <= threads;
  return s.n <= 16 * threads || s.k <= 2 * threads || (type.bytes == 4 && s.m <= 64);
}

inline bool prefers_split_3d_on_avx512(const cost_constants& type, const product_shape& s, const thread_info& ti) {
  if (!type.has_split_3d || ti.reproducible) return false;
  const index_t threads = ti.team, long_side = 378 * threads;
  const bool tall = s.m > 378, wide = s.n > 378, single = type.bytes == 4;
  bool large;  // then k alone doesn't keep the team busy: m must be long, too
  if (single && s.transa != 'N' && s.transb == 'N') {
    if (s.m <= 100)
      large = wide;
    else if (s.n <= 64)
      large = tall;
    else if (s.k <= 800 || (s.ldb % 256 != 0 && s.ldc % 256 != 0))
      large = tall || wide;
    else
      return false;
  } else if (!page_aligned(s)) {
    large = tall || wide;
  } else if (s.m < 32) {
    large = wide;
  } else if (s.n < 16 || (single && s.n == 16 && s.k < 6400 && s.transa == 'N' && s.m != 4096)) {
    large = tall;
  } else {
    return false;
  }
  if (s.k >= long_side && (!large || s.m >= long_side)) return false;
  if (s.n <= 28 * threads || s.k <= threads) return true;
  return s.m <= 28 * threads && (s.transb == 'N' || s.m >= s.n);
}

inline bool prefers_split_3d_on_many_cores(const cost_constants& type, const product_shape& s, bool variant,
                                           const thread_info& ti) {
  if (!type.has_split_3d || ti.reproducible || page_aligned(s)) return false;
  const index_t threads = ti.team;
  if (variant) {
    const bool wide_and_deep = 2 * s.n / (896 / type.bytes) > threads && s.k / 336 >= 2;
    if (is_panel_update(s) || (s.m >= 512 && wide_and_deep)) return false;
    if (s.k <= 8 * threads) return true;
    return s.transa == 'N' ? s.m <= 13 * threads || s.n <= 13 * threads : s.m <= 6 * threads || s.n <= 4 * threads;
  }
  const double m = static_cast<double>(s.m), n = static_cast<double>(s.n), k = static_cast<double>(s.k);
  if (type.bytes == 4 && (m + k) * (k + n) - k * k < 20000.0 * static_cast<double>(threads)) return true;
  if (s.k <= threads) return true;
  return s.transa == 'N' ? s.m <= 13 * threads || s.n <= 13 * threads : s.m <= 6 * threads || s.n <= threads;
}

inline void size_split_3d_on_avx2(const cost_constants& type, const product_shape& s, thread_info* ti) {
  const index_t team = ti->team;
  thread_grid grid = {quotient_up(s.m, 256 / type.bytes), quotient_up(s.n, 48), 1};
  const index_t tiles = grid.area();
  for (index_t f = 2; (f - 1) * tiles < team && s.k / f >= 385; ++f) {
    if (static_cast<double>(team / f * f) > 0.9 * static_cast<double>(team)) grid.depth = f;
  }
  const index_t threads = team / grid.depth;
  if (grid.rows == 1) grid.columns = threads;
  if (grid.columns == 1) grid.rows = threads;
  while (grid.area() > threads) --(grid.rows > grid.columns ? grid.rows : grid.columns);
  while (grid.area() < threads) ++(grid.rows < grid.columns ? grid.rows : grid.columns);
  if (grid.area() > threads) factorize(type, s, threads, &grid);
  store(type, s, grid, ti);
}

inline void size_split_3d_on_avx512(const cost_constants& type, const product_shape& s, const processor& cpu, thread_info* ti) {
  const index_t team = ti->team;
  const bool narrow = s.n >= 16 && s.n <= 64 && s.k <= 512 && s.transa != 'T' && team / 2 * (192 / type.bytes) <= s.m;
  thread_grid grid = tiles_avx512(type, s, depth_of_thin(type, s, team));
  // Each of two packages takes half of the columns.
  if (narrow && cpu.packages == 2 && cpu.cores < team) grid = {team / 2, 2, 1};
  fit(type, s, team / grid.depth, &grid);
  store_with_team(type, s, grid, ti);
}

inline void size_split_3d_on_many_cores(const cost_constants& type, const product_shape& s, thread_info* ti) {
  const index_t team = ti->team;
  if (s.m >= 1000 && s.n <= 256 && s.k >= 4096 && team >= 4) {
    store_with_team(type, s, {team / 4, 1, 4}, ti);
    return;
  }
  thread_grid grid = tiles_avx512(type, s, s.m >= 1000 && s.n > 256 ? 1 : depth_of_thin(type, s, team));
  fit(type, s, team / grid.depth, &grid);
  store_with_team(type, s, grid, ti);
}

}  // namespace nuq::models
