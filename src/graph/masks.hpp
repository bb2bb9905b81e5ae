#pragma once

#include <array>

#include "graph/names.hpp"
#include "graph/record.hpp"

namespace nuq::graph {

// Copies the entries of a sparse vector that the mask lets through, or the others, into new arrays, which belong to the caller.
// Nothing is written after a failure. A mask with as many entries as its length has a value for each position, and its indices
// aren't read; every other one is ascending, as the vector is.
using vector_mask = nuq_graph_status(std::int64_t* new_nnz, void** new_indices, void** new_values, std::uint32_t complement,
                                     std::int64_t mask_length, std::int64_t mask_nnz, const void* mask_indices,
                                     const void* mask_values, std::int64_t nnz, const void* indices, const void* values);

constexpr int vector_mask_slot(std::uint32_t mask_index, std::uint32_t mask_value, std::uint32_t index, std::uint32_t value) {
  return sub_code(value) + 5 * wide_index(index) + 10 * sub_code(mask_value) + 50 * wide_index(mask_index);
}

// The same for the rows of a matrix and a mask that has a value for each of its positions, row by row.
using dense_matrix_mask = nuq_graph_status(std::int64_t* new_nnz, void** new_row_ptr, void** new_col_idx, void** new_values,
                                           std::uint32_t column_major, std::uint32_t complement, std::int64_t mask_nrows,
                                           std::int64_t mask_ncols, const void* mask_values, std::int64_t nrows,
                                           const void* row_ptr, const void* col_idx, const void* values);

constexpr int dense_matrix_mask_slot(std::uint32_t pointer, std::uint32_t index, std::uint32_t value) {
  return sub_code(value) + 5 * wide_index(index) + 10 * narrow_pointer(pointer);
}

}  // namespace nuq::graph

extern "C" {
NUQ_VISIBLE extern const std::array<nuq::graph::vector_mask*, 100> nuq_graph_apply_vector_mask_thr_funcptr_table;
NUQ_VISIBLE extern const std::array<nuq::graph::dense_matrix_mask*, 20> nuq_graph_apply_dense_matrix_mask_thr_funcptr_table;

// Removes what a mask without a pattern, which has values only, doesn't let through. `check` other than 0 asks first whether
// mask and matrix fit together.
NUQ_VISIBLE nuq_graph_status nuq_graph_apply_matrix_mask_thr(nuq_graph_matrix_t result, nuq_graph_matrix_t mask,
                                                             std::uint32_t accumulator, nuq_graph_descriptor_t descriptor,
                                                             std::int32_t check);
NUQ_VISIBLE nuq_graph_status nuq_graph_is_supported_apply_matrix_mask_thr(nuq_graph_matrix_t matrix, nuq_graph_matrix_t mask,
                                                                          std::uint32_t accumulator,
                                                                          nuq_graph_descriptor_t descriptor);
}
