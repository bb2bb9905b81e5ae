// A product without a mask, row by row. The first pass counts the entries of each row, so that the second one writes them to
// arrays of their final size. Nobody may rely on the order of a row's entries.

#include "graph/product/phases.hpp"
#include "graph/product/product.hpp"

namespace nuq::graph {
namespace {

using std::int64_t;
using std::uint32_t;

nuq_graph_status compute(result_type type, const operand& a, const operand& b, result_lines& c) {
  const int64_t nrows = a.lines, ncols = b.positions;
  const auto bytes_for = [](int64_t count, uint32_t element_type) {
    return make_work<std::byte>(count * element_size(element_type), 4096);
  };
  c.ptr = bytes_for(nrows + 1, a.ptr_type);
  if (!c.ptr) return NUQ_GRAPH_NO_MEMORY;
  const nuq_graph_status counted = nuq_graph_mxm_gus_phase1_thr_funcptr_table[lengths_slot(a.ptr_type, a.idx_type)](
      c.ptr.get(), &c.nnz, a.ptr, a.idx, b.ptr, b.idx, nrows, ncols);
  if (counted != NUQ_GRAPH_SUCCESS) return counted;
  c.idx = bytes_for(c.nnz, a.idx_type);
  c.val = bytes_for(c.nnz, type.code);
  if (!c.idx || !c.val) return NUQ_GRAPH_NO_MEMORY;
  return nuq_graph_mxm_gus_phase2_thr_plus_times_funcptr_table[rows_slot(type.place, a.ptr_type, a.idx_type, a.val_type)](
      c.ptr.get(), c.idx.get(), c.val.get(), a.ptr, a.idx, a.val, b.ptr, b.idx, b.val, nrows, ncols);
}

}  // namespace

nuq_graph_status multiply_rows(result_type type, nuq_graph_matrix& c, const nuq_graph_matrix* mask, nuq_graph_matrix& a,
                               nuq_graph_matrix& b, const nuq_graph_descriptor& words) {
  const input_use use_a(words.input0), use_b(words.input1);
  if ((mask && mask->nrows >= 0) || use_a.unread || use_b.unread) return NUQ_GRAPH_UNSUPPORTED;
  if (!sizes_fit(a, use_a, b, use_b, nullptr)) return NUQ_GRAPH_INVALID;
  const nuq_graph_status fit = nuq_graph_check_that_matrices_types_are_equal_thr(&a, &b, 0, 0);
  if (fit != NUQ_GRAPH_SUCCESS) return fit;

  // Where neither matrix has the half wanted, the halves that they have give the transpose of the product: nothing is
  // converted.
  const side of_a = half_for(false, use_a.turned), of_b = half_for(false, use_b.turned);
  const bool turned = !usable(half(a, of_a), a.nnz, false) && !usable(half(b, of_b), b.nnz, false);
  operand first, second;
  nuq_graph_status status = turned ? open_operands({{b, other(of_b), false, first}, {a, other(of_a), false, second}})
                                   : open_operands({{a, of_a, false, first}, {b, of_b, false, second}});
  if (status != NUQ_GRAPH_SUCCESS) return status;
  if (!types_fit(first, second)) return NUQ_GRAPH_UNSUPPORTED;

  result_lines lines;
  status = compute(type, first, second, lines);
  if (status != NUQ_GRAPH_SUCCESS) return status;
  c.nrows = turned ? second.positions : first.lines;
  c.ncols = turned ? first.lines : second.positions;
  lines.hand_over(c, turned ? csc : csr, first, type);
  return NUQ_GRAPH_SUCCESS;
}

}  // namespace nuq::graph
