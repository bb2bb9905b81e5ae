#pragma once

#include <array>

#include "graph/names.hpp"
#include "graph/record.hpp"

// A matrix times a sparse vector, for raw arrays. `work_before` adds up the lengths of the columns that x selects; the products
// find them themselves.
namespace nuq::graph {

using sparse_product = nuq_graph_status(std::int64_t* nnz, void** indices, void** values, const void* col_ptr,
                                        const void* row_idx, const void* a_values, std::int64_t x_nnz, const void* x_indices,
                                        const void* x_values, const std::int64_t* work_before);
// The mask's indices may have any order; each value stands where its index does. Without entries it lets nothing through.
using masked_sparse_product = nuq_graph_status(std::int64_t* nnz, void** indices, void** values, std::uint32_t complement,
                                               std::int64_t mask_nnz, const void* mask_indices, const void* mask_values,
                                               const void* col_ptr, const void* row_idx, const void* a_values,
                                               std::int64_t x_nnz, const void* x_indices, const void* x_values,
                                               const std::int64_t* work_before);
using work_estimate = nuq_graph_status(std::int64_t* count, std::int64_t* work_before, std::uint32_t complement,
                                       std::int64_t mask_nnz, const void* mask_indices, const void* col_ptr,
                                       const void* row_idx, std::int64_t x_nnz, const void* x_indices);

// Behind the first slot of a semiring, result type and type of mask values.
constexpr int sparse_slot(bool reads_values, std::uint32_t pointer, std::uint32_t index, std::uint32_t value) {
  return reads_values + 22 * sub_code(value) + 110 * wide_index(index) + 200 * narrow_pointer(pointer);
}
constexpr int pair_slot(std::uint32_t pointer, std::uint32_t index) {
  return 3 * wide_index(index) + 4 * narrow_pointer(pointer);
}
constexpr int estimate_slot(std::uint32_t mask_index, std::uint32_t pointer, std::uint32_t index, std::uint32_t x_index) {
  return wide_index(x_index) + 2 * wide_index(index) + 4 * narrow_pointer(pointer) + 8 * wide_index(mask_index);
}

}  // namespace nuq::graph

extern "C" {
NUQ_VISIBLE extern const std::array<nuq::graph::sparse_product*, 800> nuq_graph_mxspv_thr_plus_times_funcptr_table;
NUQ_VISIBLE extern const std::array<nuq::graph::sparse_product*, 800> nuq_graph_mxspv_thr_any_times_funcptr_table;
NUQ_VISIBLE extern const std::array<nuq::graph::sparse_product*, 400> nuq_graph_mxspv_thr_min_plus_funcptr_table;
NUQ_VISIBLE extern const std::array<nuq::graph::sparse_product*, 8> nuq_graph_mxspv_thr_any_pair_funcptr_table;
NUQ_VISIBLE extern const std::array<nuq::graph::masked_sparse_product*, 4000>
    nuq_graph_mxspv_masked_thr_plus_times_funcptr_table;
NUQ_VISIBLE extern const std::array<nuq::graph::masked_sparse_product*, 4000>
    nuq_graph_mxspv_masked_thr_any_times_funcptr_table;
NUQ_VISIBLE extern const std::array<nuq::graph::masked_sparse_product*, 2000> nuq_graph_mxspv_masked_thr_min_plus_funcptr_table;
NUQ_VISIBLE extern const std::array<nuq::graph::masked_sparse_product*, 40> nuq_graph_mxspv_masked_thr_any_pair_funcptr_table;
NUQ_VISIBLE extern const std::array<nuq::graph::work_estimate*, 16> nuq_graph_mxspv_work_estimate_thr_funcptr_table;
}
