// What type codes say about elements, for callers of the exported name.

#include "graph/record.hpp"
#include "graph/types.hpp"

// Code 0 is answered as for a caller that keeps truth values in words; the library's own arrays have bytes (`element_size`).
std::uint32_t nuq_graph_sizeof_type(std::uint32_t type) { return type == 0 ? 4 : nuq::graph::element_size(type); }
