#pragma once

#include <array>

#include "graph/names.hpp"
#include "graph/record.hpp"

// The rows of a masked product. C has the mask's pattern, from 0 on, and its values if `mask_values` isn't null. Entries that
// leave the result get a negative column and are counted, if `mark` isn't 0. A null array of values stands for ones. Lines may
// have any order; the driver, which has seen to it, says so by `mark` (long_lines.hpp).
namespace nuq::graph {

using masked_rows = nuq_graph_status(const void* c_ptr, void* c_idx, void* c_val, const void* mask_values, const void* a_ptr,
                                     const void* a_idx, const void* a_val, const void* b_ptr, const void* b_idx,
                                     const void* b_val, std::int64_t nrows, std::int32_t mark, std::int64_t* marked);

constexpr int any_mask_slot(int result, std::uint32_t pointer, std::uint32_t index, std::uint32_t value) {
  return sub_code(value) + 5 * wide_index(index) + 10 * narrow_pointer(pointer) + 20 * result;
}
// For a mask that is the first input itself.
constexpr int own_mask_slot(int result, std::uint32_t pointer, std::uint32_t index, std::uint32_t value, bool reads_mask,
                            bool reads_inputs) {
  return reads_mask + 2 * reads_inputs + 4 * any_mask_slot(result, pointer, index, value);
}

// Drops the entries with a negative column; `kept` gets the number of the others.
using compaction = nuq_graph_status(std::int64_t nrows, std::int64_t nnz, std::int64_t marked, void* row_ptr, void* col_idx,
                                    void* values, std::int64_t* kept);

}  // namespace nuq::graph

extern "C" {
NUQ_VISIBLE extern const std::array<nuq::graph::masked_rows*, 60>
    nuq_graph_mxm_dot_fallback_phase2_thr_plus_times_funcptr_table;
NUQ_VISIBLE extern const std::array<nuq::graph::masked_rows*, 160>
    nuq_graph_mxm_dot_aliased_phase2_thr_plus_times_funcptr_table;
extern const std::array<nuq::graph::compaction*, 20> nuq_graph_matrix_remove_zombies_thr_funcptr_table;
}
