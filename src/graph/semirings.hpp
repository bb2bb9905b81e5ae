#pragma once

#include "graph/drivers.hpp"

namespace nuq::graph {

// What the operations know of a semiring; the row of its code in semirings.cpp says all of it.
struct semiring {
  static constexpr std::uint32_t itself = ~0u;

  std::uint32_t code;
  std::uint32_t value_type = NUQ_GRAPH_FP32;           // that a y with contents must have
  bool first_unread = false, second_unread = false;    // the input counts by its structure only
  bool any_matrix_type = false;                        // the matrix's values may have another type than x's
  std::uint32_t accumulator = NUQ_GRAPH_REPLACE;       // the one that joins a product to what y holds
  std::uint32_t in_vxm = itself;                       // the code for A x that computes x A, where inputs change places
  matrix_product* mxm = nullptr;                       // null: the operation doesn't have this semiring
  vector_product *dense = nullptr, *sparse = nullptr;  // mxv, by the form of x
};

// A code without a row gives one that no operation has.
semiring find_semiring(std::uint32_t code);

}  // namespace nuq::graph
