/*
 * Declares how blocks of rows are prepared for a matrix and how a product then uses them. The
 * conversion picks its two steps from the tables by blocks_slot and leaves the result in the
 * matrix. A product must ask has_blocks_for before it calls multiply_blocks.
 */
#pragma once

#include <array>

#include "graph/names.hpp"
#include "graph/product/product.hpp"

namespace nuq::graph {

using row_blocking = nuq_graph_status(std::int64_t nrows, const void* row_ptr, const void* col_idx, void* row_blocks,
                                      std::int64_t* nblocks, std::int64_t parameter);
using block_measures = nuq_graph_status(std::int64_t nrows, const void* row_ptr, const void* col_idx, const void* row_blocks,
                                        std::int64_t nblocks, std::int64_t parameter, void* block_ia, void* block_ia_aux,
                                        std::int64_t* block_buf_size, std::int64_t* fill_buf_size, std::int64_t* dot_buf_size);
// The pointer type weighs 2 and the index type 1: 64-bit pointers with 32-bit indices give 0, and
// 32-bit pointers with 64-bit indices give 3.
constexpr int blocks_slot(std::uint32_t pointer, std::uint32_t index) {
  return wide_index(index) + 2 * narrow_pointer(pointer);
}

// A product of int32 values whose mask is A, in the blocks that A's preparation left. C's pattern is A's.
bool has_blocks_for(const nuq_graph_matrix& a, const nuq_graph_matrix& b, const operand& columns_of_b,
                    const nuq_graph_descriptor& words);
nuq_graph_status multiply_blocks(const nuq_graph_matrix& a, const operand& columns_of_b, const std::int64_t* c_ptr,
                                 const std::int64_t* c_idx, std::int32_t* c_val);

}  // namespace nuq::graph

extern "C" {
// Both tables are indexed by blocks_slot and hold their four functions in its order.
NUQ_VISIBLE extern const std::array<nuq::graph::row_blocking*, 4> nuq_graph_vbsr_compute_row_blocking_thr_funcptr_table;
NUQ_VISIBLE extern const std::array<nuq::graph::block_measures*, 4> nuq_graph_vbsr_compute_ia_arrays_thr_funcptr_table;
NUQ_VISIBLE nuq_graph_status nuq_graph_convert_to_vbsr_thr(nuq_graph_matrix_t matrix);
}
