// What type codes and semirings say about element types, for callers of the exported names.

#include "graph/record.hpp"
#include "graph/types.hpp"

std::uint32_t nuq_graph_compute_semiring_data_type_thr(std::uint32_t semiring) {
  constexpr std::uint8_t types[] = {3, 4, 1, 2, 3, 3, 0, 1, 2, 3, 4, 1, 2, 3, 4, 3, 3, 3, 3, 1, 3, 0, 3, 3, 1, 2, 1, 2, 1, 3};
  return semiring < sizeof types ? types[semiring] : NUQ_GRAPH_FP32;
}

// Code 0 is answered as for a caller that keeps truth values in words; the library's own arrays have bytes (`element_size`).
std::uint32_t nuq_graph_sizeof_type(std::uint32_t type) { return type == 0 ? 4 : nuq::graph::element_size(type); }
