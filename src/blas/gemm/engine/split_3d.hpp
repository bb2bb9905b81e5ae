#pragma once

#include "blas/gemm/engine/cost_model.hpp"
#include "blas/gemm/engine/partition.hpp"
#include "blas/gemm/engine/reduce.hpp"
#include "blas/gemm/engine/region.hpp"
#include "threading/work_array.hpp"

// Splits all three dimensions at once, for small or thin products that don't repay shared copies. The first depth slice of
// each tile goes straight into C, the others into work tiles that are added to C in strips of columns.
namespace nuq {

struct task_grid {
  index_t rows;
  index_t columns;
  index_t depth;
  block_sizes blocks;

  index_t tasks() const { return rows * columns * depth; }
  index_t tile(index_t task) const { return task % (rows * columns); }
  index_t slice(index_t task) const { return task / (rows * columns); }
};

template <class T>
struct split_3d {
  const blas_matrix& a;
  const blas_matrix& b;
  const blas_matrix& c;
  task_grid grid;
  index_t ld;  // of a work tile
  work_array<T> work;

  T* work_tile(index_t tile, index_t slice) const {
    return work.get() + ((grid.depth - 1) * tile + slice - 1) * ld * grid.blocks.nb;
  }
  // Two threads that write to one cache line take it from each other each time, so that the cuts lie between lines if possible.
  // Work tiles have no room for a longer last tile.
  index_t rows_before_first_line() const {
    constexpr index_t line = 64;
    const index_t behind = reinterpret_cast<std::uintptr_t>(c.base) % line;
    return grid.depth > 1 || c.ld * sizeof(T) % line != 0 || behind % sizeof(T) != 0 ? 0 : behind / sizeof(T);
  }
  range rows_of_tile(index_t tile) const {
    const index_t i = tile % grid.rows, skew = rows_before_first_line();
    const auto cut = [&](index_t next) {
      return next == 0 ? 0 : next == grid.rows ? c.rows : std::min(next * grid.blocks.mb - skew, c.rows);
    };
    return {cut(i), cut(i + 1) - cut(i)};
  }
  range columns_of_tile(index_t tile) const { return clipped(tile / grid.rows * grid.blocks.nb, grid.blocks.nb, c.cols); }
  blas_matrix c_tile(index_t tile) const {
    const range rows = rows_of_tile(tile), columns = columns_of_tile(tile);
    return block_of(c, rows.start, columns.start, rows.length, columns.length);
  }

  void multiply(index_t task, const gemm_params<T>& params, const kernel_info<T>& ki, shared_block* block) const {
    const index_t tile = grid.tile(task), slice = grid.slice(task);
    const range rows = rows_of_tile(tile), columns = columns_of_tile(tile);
    const range depth = clipped(slice * grid.blocks.kb, grid.blocks.kb, a.cols);
    if (rows.length < 1 || columns.length < 1) return;
    const blas_matrix a_block = block_of(a, rows.start, depth.start, rows.length, depth.length);
    const blas_matrix b_block = block_of(b, depth.start, columns.start, depth.length, columns.length);
    blas_matrix result = c_tile(tile);
    if (slice > 0) result = work_view(c, reinterpret_cast<char*>(work_tile(tile, slice)), rows.length, columns.length, ld);
    block->multiply(params, a_block, b_block, result, slice == 0, nullptr, ki);
  }

  // One strip of a tile for each of its slices. The strip's own slice comes first, then the others in order.
  void add_slices(index_t task) const {
    const index_t tile = grid.tile(task), first = grid.slice(task);
    const blas_matrix to = c_tile(tile);
    const range columns = split::balanced(to.cols, grid.depth, first);
    for (index_t j = columns.start; j < columns.end(); ++j) {
      const auto add = [&](index_t slice) {
        add_strip(reinterpret_cast<T*>(to.at(0, j)), work_tile(tile, slice) + j * ld, to.rows);
      };
      if (first > 0) add(first);
      for (index_t slice = 1; slice < grid.depth; ++slice) {
        if (slice != first) add(slice);
      }
    }
  }
};

template <class T>
void multiply_in_three_dimensions(const gemm_params<T>& params, const blas_matrix& a, const blas_matrix& b,
                                  const blas_matrix& c, const thread_info& ti, const kernel_info<T>& ki) {
  split_3d<T> split{a, b, c, {ti.grid_rows, ti.grid_columns, ti.grid_depth, get_block_sizes(ti)}, 0, nullptr};
  task_grid& grid = split.grid;
  if (grid.depth > 1) {
    constexpr std::size_t large_page = 2 << 20;
    split.ld = padded_ld(grid.blocks.mb, sizeof(T));
    split.work = make_work<T>(split.ld * grid.blocks.nb * grid.rows * grid.columns * (grid.depth - 1), large_page);
    if (!split.work) {
      grid.depth = 1;
      grid.blocks.kb = a.cols;
    }
  }
  nuq_barrier all_multiplied;
  shared_block* const blocks = NUQ_ON_STACK(shared_block, ti.budget);
  run_team(ti.budget, [&](int rank, int size) {
    for (index_t task = rank; task < grid.tasks(); task += size) split.multiply(task, params, ki, blocks + rank);
    help_others<T>(blocks, rank, size, params, nullptr, ki);
    if (grid.depth == 1) return;
    nuq_barrier_wait(&all_multiplied, rank, size);
    for (index_t task = rank; task < grid.tasks(); task += size) split.add_slices(task);
  });
}

}  // namespace nuq
