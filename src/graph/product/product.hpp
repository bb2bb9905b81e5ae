#pragma once

#include <cstddef>
#include <initializer_list>

#include "graph/record.hpp"
#include "threading/work_array.hpp"

// A product of two matrices is computed in one of two ways: row by row (gustavson.cpp), or, where a mask with a pattern says
// which entries are wanted, as a dot product for each of them (dot.cpp). dispatch.cpp chooses.
namespace nuq::graph {

// Sums have the type of the result.
struct result_type {
  std::uint32_t code;  // of the values
  int place;           // of its functions in the tables: int32 0, int64 1, fp32 2
};
inline constexpr result_type int32_result{NUQ_GRAPH_INT32, 0}, int64_result{NUQ_GRAPH_INT64, 1}, fp32_result{NUQ_GRAPH_FP32, 2};

// How an input is used, from its word of the descriptor.
struct input_use {
  explicit input_use(std::uint32_t word) : turned((word & transposed) != 0), unread((word & structure_only) != 0) {}
  bool turned, unread;
};

// An input read line by line: its own rows or columns.
struct operand {
  std::int64_t lines, positions;
  const void *ptr, *idx, *val;  // val is null where values aren't read
  std::uint32_t ptr_type, idx_type, val_type;
  work_array<std::int64_t> no_entries;           // pointers for a matrix without entries, whose types don't count
  work_array<std::byte> sorted_idx, sorted_val;  // copies whose long lines ascend, where the matrix's don't
};

// A result while it is computed, line by line, with pointers and indices of the first input's widths.
struct result_lines {
  work_array<std::byte> ptr, idx, val;
  std::int64_t nnz = 0;

  void hand_over(nuq_graph_matrix& c, side s, const operand& first, result_type type) {
    c.nnz = nnz;
    adopt(half(c, s), {ptr.release(), first.ptr_type}, {idx.release(), first.idx_type}, {val.release(), type.code});
  }
};

// The half that has op(m) by rows or by columns.
constexpr side half_for(bool by_columns, bool turned) { return by_columns != turned ? csc : csr; }

struct wanted_half {
  nuq_graph_matrix& matrix;
  side from;
  bool unread;
  operand& opened;
};
// Builds the halves that are missing; they stay with their matrices.
nuq_graph_status open_operands(std::initializer_list<wanted_half> all);
// Whether both have arrays of the same widths, and values of one type where both are read. An operand without entries takes the
// other's types; of two such ones, the first one's count if it has any.
bool types_fit(operand& a, operand& b);
// Whether so many indices, at least one, ascend.
bool ascend(const void* indices, std::uint32_t type, std::int64_t count);
// Afterwards all lines of this length or more ascend.
nuq_graph_status sort_lines(operand& o, std::int64_t shortest);
// op(A) has as many columns as op(B) has rows, and a mask is as large as their product.
bool sizes_fit(const nuq_graph_matrix& a, input_use use_a, const nuq_graph_matrix& b, input_use use_b,
               const nuq_graph_matrix* mask);

}  // namespace nuq::graph

extern "C" {
// By the types of the half that each input has ready; those of an input without entries fit any.
NUQ_VISIBLE nuq_graph_status nuq_graph_check_that_matrices_types_are_equal_thr(nuq_graph_matrix_t a, nuq_graph_matrix_t b,
                                                                               std::uint32_t structure_only_a,
                                                                               std::uint32_t structure_only_b);
// Access 0 by rows, 1 by columns.
NUQ_VISIBLE nuq_graph_status nuq_graph_check_if_matrix_needs_transposition_thr(nuq_graph_matrix_t m, std::uint32_t access,
                                                                               std::uint32_t transposed,
                                                                               std::uint32_t structure_only,
                                                                               std::uint32_t* needs_build,
                                                                               std::uint32_t* use_csc);

#define NUQ_PRODUCT(name)                                                                                             \
  NUQ_VISIBLE nuq_graph_status nuq_graph_mxm_plus_times_##name##_thr(nuq_graph_matrix_t c, nuq_graph_matrix_t mask,   \
                                                                     std::uint32_t accumulator, nuq_graph_matrix_t a, \
                                                                     nuq_graph_matrix_t b, nuq_graph_descriptor_t descriptor);
NUQ_PRODUCT(fp32_dot)
NUQ_PRODUCT(int32_dot)
NUQ_PRODUCT(int64_dot)
NUQ_PRODUCT(fp32_gus)
NUQ_PRODUCT(int32_gus)
NUQ_PRODUCT(int64_gus)
#undef NUQ_PRODUCT
}

namespace nuq::graph {

// Both write `c` only when they succeed.
nuq_graph_status multiply_rows(result_type type, nuq_graph_matrix& c, const nuq_graph_matrix* mask, nuq_graph_matrix& a,
                               nuq_graph_matrix& b, const nuq_graph_descriptor& words);
nuq_graph_status multiply_masked(result_type type, nuq_graph_matrix& c, nuq_graph_matrix* mask, nuq_graph_matrix& a,
                                 nuq_graph_matrix& b, const nuq_graph_descriptor& words);

}  // namespace nuq::graph
