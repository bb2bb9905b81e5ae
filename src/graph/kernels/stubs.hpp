#pragma once

#include "graph/kernels/families.hpp"

// Typed prototypes of the graph dispatch stubs: nuq_graph_mxv_plus_times_fp32_def_i32_i32_fp32 and its like.
extern "C" {
#define K(name, pointer, index, value, family_type) nuq::family::graph::family_type<pointer, index, value> nuq_graph_##name;
#include "graph/kernels/kernels.def"
#undef K
}
