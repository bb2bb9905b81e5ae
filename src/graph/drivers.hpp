#pragma once

#include "graph/record.hpp"

// What the entries in operations.cpp hand a checked call on to: one driver for each operation and semiring. A semiring whose
// inputs count for their structure only comes as flags of the descriptor. The two last arguments aren't in use.
namespace nuq::graph {

using vector_product = nuq_graph_status(nuq_graph_vector_t y, nuq_graph_vector_t mask, std::uint32_t accumulator,
                                        nuq_graph_matrix_t a, nuq_graph_vector_t x, nuq_graph_descriptor_t descriptor,
                                        std::uint32_t, std::uint32_t);
using matrix_product = nuq_graph_status(nuq_graph_matrix_t c, nuq_graph_matrix_t mask, std::uint32_t accumulator,
                                        nuq_graph_matrix_t a, nuq_graph_matrix_t b, nuq_graph_descriptor_t descriptor,
                                        std::uint32_t, std::uint32_t);
using preparation = nuq_graph_status(nuq_graph_matrix_t a);

}  // namespace nuq::graph

#define NUQ_DRIVER(type, name) NUQ_VISIBLE nuq::graph::type name;

extern "C" {
// y = A x, x dense
NUQ_DRIVER(vector_product, nuq_graph_mxv_plus_times_fp32_thr)
NUQ_DRIVER(vector_product, nuq_graph_mxv_plus_times_int32_thr)
NUQ_DRIVER(vector_product, nuq_graph_mxv_min_plus_int32_thr)
NUQ_DRIVER(vector_product, nuq_graph_mxv_any_times_fp32_thr)
NUQ_DRIVER(vector_product, nuq_graph_mxv_any_times_int32_thr)
NUQ_DRIVER(preparation, nuq_graph_optimize_mxv_thr)
// y = A x, x sparse
NUQ_DRIVER(vector_product, nuq_graph_mxspv_plus_times_fp32_thr)
NUQ_DRIVER(vector_product, nuq_graph_mxspv_plus_times_int32_thr)
NUQ_DRIVER(vector_product, nuq_graph_mxspv_min_plus_int32_thr)
NUQ_DRIVER(vector_product, nuq_graph_mxspv_any_times_fp32_thr)
NUQ_DRIVER(vector_product, nuq_graph_mxspv_any_times_int32_thr)
NUQ_DRIVER(vector_product, nuq_graph_mxspv_any_pair_bool_thr)
// C = A B
NUQ_DRIVER(matrix_product, nuq_graph_mxm_plus_times_fp32_dispatch_thr)
NUQ_DRIVER(matrix_product, nuq_graph_mxm_plus_times_int32_dispatch_thr)
NUQ_DRIVER(matrix_product, nuq_graph_mxm_plus_times_int64_dispatch_thr)
NUQ_DRIVER(preparation, nuq_graph_optimize_mxm_thr)
}
#undef NUQ_DRIVER
