#pragma once

#include <array>

#include "graph/record.hpp"

namespace nuq::graph {

// Sorts the entries of n lines, which have positions in [0, m), by position: m new lines, which start at 0. The three new
// arrays belong to the caller; nothing is written after a failure, and no values without values.
using conversion = nuq_graph_status(std::int64_t n, std::int64_t m, const void* pointer, const void* index, const void* values,
                                    void** new_pointer, void** new_index, void** new_values);

}  // namespace nuq::graph

extern "C" NUQ_VISIBLE const std::array<nuq::graph::conversion*, 40> nuq_graph_create_transposed_format_thr_funcptr_table;
