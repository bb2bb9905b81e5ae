#pragma once

#include <cstring>

#include "blas/gemm/engine/records.hpp"

// The cost models: from the shape of a product and the size of the team to the way in which the team shares the work. They
// read team size, reproducibility and the permission to split k from `thread_info` and store their decision there. Every
// thread runs them on its own copy; the same input gives the same answer everywhere.
namespace nuq {

struct product_shape {
  index_t m;
  index_t n;
  index_t k;
  char transa;  // upper case, N without a letter
  char transb;
  index_t lda;
  index_t ldb;
  index_t ldc;
};

template <class Params>
product_shape shape_of(const Params& params, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c) {
  const auto letter = [](const char* trans) { return trans ? upper(*trans) : 'N'; };
  return {c.rows, c.cols, a.cols, letter(params.transa), letter(params.transb), a.ld, b.ld, c.ld};
}

// Blocks of the split in three dimensions. They stand in the area that otherwise holds the look-ahead state.
struct block_sizes {
  index_t mb;
  index_t nb;
  index_t kb;
};
inline constexpr std::size_t block_sizes_offset = 5 * sizeof(index_t);
inline block_sizes get_block_sizes(const thread_info& ti) {
  block_sizes blocks;
  std::memcpy(&blocks, ti.shared_area + block_sizes_offset, sizeof blocks);
  return blocks;
}
inline void set_block_sizes(thread_info* ti, const block_sizes& blocks) {
  std::memcpy(ti->shared_area + block_sizes_offset, &blocks, sizeof blocks);
}

// Whether the call does without a team that meets: copy_3d, before any region is opened. ask_cost_model then fills the grid.
template <class T>
bool prefers_split_3d(const product_shape& shape, const thread_info& ti);

// The model of the processor class in `ti`.
template <class T>
void ask_cost_model(const gemm_params<T>& params, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c,
                    thread_info* ti);

}  // namespace nuq
