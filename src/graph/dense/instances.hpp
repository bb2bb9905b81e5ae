#pragma once

#include <array>

#include "graph/names.hpp"
#include "graph/record.hpp"

// A matrix times a dense vector, for raw arrays: by rows, which each belong to one thread, or by columns, which reach all rows.
// The values of x and of the matrix have one type; results have 4 bytes whatever it is. `borders` cuts the lines into nparts
// parts.
namespace nuq::graph {

using row_product = nuq_graph_status(void* y, const void* row_ptr, const void* col_idx, const void* values, const void* x,
                                     std::int64_t nparts, std::int32_t threads, const std::int64_t* borders);
// Adds to y: what it holds before takes part.
using column_product = nuq_graph_status(void* y, std::int64_t nrows, const void* col_ptr, const void* row_idx,
                                        const void* values, const void* x, std::int64_t nparts, std::int32_t threads,
                                        const std::int64_t* borders);

// Behind the first slot of a semiring, result type and accumulator.
constexpr int product_slot(bool reads_values, std::uint32_t pointer, std::uint32_t index, std::uint32_t value) {
  return reads_values + 12 * sub_code(value) + 50 * wide_index(index) + 100 * narrow_pointer(pointer);
}

}  // namespace nuq::graph

extern "C" {
NUQ_VISIBLE extern const std::array<nuq::graph::row_product*, 800> nuq_graph_mxv_thr_plus_times_funcptr_table;
NUQ_VISIBLE extern const std::array<nuq::graph::row_product*, 400> nuq_graph_mxv_thr_any_times_funcptr_table;
NUQ_VISIBLE extern const std::array<nuq::graph::row_product*, 400> nuq_graph_mxv_thr_min_plus_funcptr_table;
NUQ_VISIBLE extern const std::array<nuq::graph::column_product*, 400> nuq_graph_mxv_csc_thr_plus_times_funcptr_table;
NUQ_VISIBLE extern const std::array<nuq::graph::column_product*, 400> nuq_graph_mxv_csc_thr_any_times_funcptr_table;
NUQ_VISIBLE extern const std::array<nuq::graph::column_product*, 200> nuq_graph_mxv_csc_thr_min_plus_funcptr_table;
}
