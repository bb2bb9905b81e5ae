/*
 * Declares the functions of both passes and the tables that hold them, with the formulas that turn
 * types into slots. A caller picks a function from each table by the types of the first input, and
 * runs the lengths pass first.
 */
#pragma once

#include <array>

#include "graph/names.hpp"
#include "graph/record.hpp"

// The two passes of a product row by row: where the rows of the result begin, then the rows.
namespace nuq::graph {

using lengths_pass = nuq_graph_status(void* c_ptr, std::int64_t* nnz, const void* a_ptr, const void* a_idx, const void* b_ptr,
                                      const void* b_idx, std::int64_t nrows, std::int64_t ncols);
using rows_pass = nuq_graph_status(const void* c_ptr, void* c_idx, void* c_val, const void* a_ptr, const void* a_idx,
                                   const void* a_val, const void* b_ptr, const void* b_idx, const void* b_val,
                                   std::int64_t nrows, std::int64_t ncols);

constexpr int lengths_slot(std::uint32_t pointer, std::uint32_t index) {
  return wide_index(index) + 2 * narrow_pointer(pointer);
}
// For fp32 results (place 2), 64-bit pointers and indices and a sub_code of 3, the slot is 3 + 5 +
// 0 + 40 = 48.
constexpr int rows_slot(int result, std::uint32_t pointer, std::uint32_t index, std::uint32_t value) {
  return sub_code(value) + 5 * wide_index(index) + 10 * narrow_pointer(pointer) + 20 * result;
}

}  // namespace nuq::graph

extern "C" {
// A constexpr table would be local to its source file without this earlier extern declaration.
extern const std::array<nuq::graph::lengths_pass*, 4> nuq_graph_mxm_gus_phase1_thr_funcptr_table;
extern const std::array<nuq::graph::rows_pass*, 60> nuq_graph_mxm_gus_phase2_thr_plus_times_funcptr_table;
}
