#pragma once

#include "blas/gemm/engine/partition.hpp"
#include "blas/gemm/engine/reduce.hpp"
#include "blas/gemm/engine/shared_blocks.hpp"
#include "threading/work_array.hpp"

// For a small C and a long k. The team forms layers, each of which covers all of C with one share of k. The first layer
// writes into C, the others into work matrices, which all threads then add to C together.
namespace nuq {

struct layered_block {
  int layer;
  range rows;
  range columns;
  range depth;
};

inline layered_block block_in_layers(index_t m, index_t n, index_t k, const thread_info& ti) {
  const int layer_size = ti.grid_rows * ti.grid_columns;
  const int layer = ti.index / layer_size, place = ti.index % layer_size;
  return {layer, split::even(m, ti.grid_rows, place % ti.grid_rows), split::even(n, ti.grid_columns, place / ti.grid_rows),
          split::balanced(k, ti.grid_depth, layer)};
}

template <class T>
void multiply_in_layers(gemm_params<T>* params, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c,
                        thread_info* ti, const kernel_info<T>& ki, shared_block* blocks) {
  using R = typename summand<T>::type;
  const index_t size = c.element_size, summands = size / sizeof(R);
  const index_t ld = padded_ld(c.rows, size), stride = ld * c.cols;
  const layered_block block = block_in_layers(c.rows, c.cols, a.cols, *ti);
  const blas_matrix c_block = block_of(c, block.rows.start, block.columns.start, block.rows.length, block.columns.length);
  // On the many-core processor the first layer, too, computes apart from a C whose columns share cache sets.
  const bool apart = std::is_same_v<T, float> && ti->many_core == 1 && c.ld % 128 == 0 && ti->grid_depth > 1;
  const int layers_in_c = apart ? 0 : 1, parts = ti->grid_depth - layers_in_c;

  const thread_subset team = subset_of(*ti, 0);
  work_array<char> owned;
  char* work = nullptr;
  if (parts > 0) {
    if (team.rank == 0) {
      owned = make_work<char>(parts * stride * size, 4096);
      ti->subset0_buffers->base = owned.get();
    }
    team.meet();
    work = static_cast<char*>(ti->subset0_buffers->base);
    if (!work) {
      if (team.rank == 0) ki.entry(params, &a, &b, &c, nullptr, &ki);
      return;
    }
  }

  const blas_matrix a_block = block_of(a, block.rows.start, block.depth.start, block.rows.length, block.depth.length);
  const blas_matrix b_block = block_of(b, block.depth.start, block.columns.start, block.depth.length, block.columns.length);
  const index_t in_work = block.rows.start + block.columns.start * ld;
  const scalar_of<T> beta = params->beta;
  blas_matrix result = c_block;
  const bool in_c = block.layer < layers_in_c;
  if (!in_c) {
    const index_t part = block.layer - layers_in_c;
    result = work_view(c, work + (part * stride + in_work) * size, c_block.rows, c_block.cols, ld);
  }
  multiply_together<T>(blocks, team.rank, team.size, *params, a_block, b_block, result, in_c, nullptr, ki);
  if (parts == 0) return;

  team.meet();
  const range columns = split::balanced(c_block.cols, ti->grid_depth, block.layer);
  const partial_results<R> partial{reinterpret_cast<R*>(work + in_work * size), ld * summands, stride * summands, parts};
  R* const to = reinterpret_cast<R*>(c_block.base);
  if constexpr (std::is_same_v<T, float>) {
    if (apart) scale_and_add_partial_results(c_block.rows, columns, beta, to, c.ld, partial);
  }
  if (!apart) add_partial_results(c_block.rows * summands, columns, to, c.ld * summands, partial);
  team.meet();
}

}  // namespace nuq
