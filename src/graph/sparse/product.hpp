#pragma once

#include "graph/record.hpp"

namespace nuq::graph::sparse {

enum class ring { plus_times_fp32, plus_times_i32, any_times_fp32, any_times_i32, min_plus_i32, any_pair_bl };

// A vector mask.
struct mask_view {
  std::int64_t nnz = -1;  // -1: there's none, and everything passes
  const void *indices = nullptr, *values = nullptr;
  std::uint32_t index_type = 0, value_type = 0;
  bool full = false, complemented = false;
};

// The columns of A that the entries of x select. Row and x indices have one type, and so have the values of A and x.
struct operands {
  ring over;
  bool reads_values;  // of A
  std::uint32_t pointer_type, index_type, value_type;
  const void *col_ptr, *row_idx, *values;
  std::int64_t x_nnz;
  const void *x_indices, *x_values;
  std::int64_t nrows = -1;                 // -1: not known, as the exported functions aren't told
  const nuq_graph_matrix* rows = nullptr;  // the same matrix by rows, with indices of the same type, where there is that
};

// New arrays, which belong to the caller. Written on success only; rows ascend.
struct result {
  std::int64_t nnz;
  void *indices, *values;
};

nuq_graph_status multiply(const operands& given, const mask_view& mask, result& y);

}  // namespace nuq::graph::sparse
