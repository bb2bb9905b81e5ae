// A product without a mask, row by row. The first pass counts the entries of each row, so that the second one writes them to
// arrays of their final size. Nobody may rely on the order of a row's entries.

#include "graph/product/phases.hpp"
#include "graph/product/product.hpp"

namespace nuq::graph {

using std::int64_t;
using std::uint32_t;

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
  const bool turned = !usable_for(half(a, of_a), a.nnz, false) && !usable_for(half(b, of_b), b.nnz, false);
  operand first, second;
  nuq_graph_status status = turned ? open_operands({{b, other(of_b), false, first}, {a, other(of_a), false, second}})
                                   : open_operands({{a, of_a, false, first}, {b, of_b, false, second}});
  if (status != NUQ_GRAPH_SUCCESS) return status;
  if (!types_fit(first, second)) return NUQ_GRAPH_UNSUPPORTED;

  const int64_t nrows = first.lines, ncols = second.positions;
  const auto size_of = [](uint32_t index_type) { return static_cast<int64_t>(element_size(index_type)); };
  work_array<std::byte> ptr = make_work<std::byte>((nrows + 1) * size_of(first.ptr_type), 4096);
  if (!ptr) return NUQ_GRAPH_NO_MEMORY;
  int64_t nnz = 0;
  status = nuq_graph_mxm_gus_phase1_thr_funcptr_table[lengths_slot(first.ptr_type, first.idx_type)](
      ptr.get(), &nnz, first.ptr, first.idx, second.ptr, second.idx, nrows, ncols);
  if (status != NUQ_GRAPH_SUCCESS) return status;
  work_array<std::byte> idx = make_work<std::byte>(nnz * size_of(first.idx_type), 4096);
  work_array<std::byte> val = make_work<std::byte>(nnz * size_of(type.code), 4096);
  if (!idx || !val) return NUQ_GRAPH_NO_MEMORY;
  status = nuq_graph_mxm_gus_phase2_thr_plus_times_funcptr_table[rows_slot(
      type.place, first.ptr_type, first.idx_type, first.val_type)](ptr.get(), idx.get(), val.get(), first.ptr, first.idx,
                                                                   first.val, second.ptr, second.idx, second.val, nrows, ncols);
  if (status != NUQ_GRAPH_SUCCESS) return status;

  c.nrows = turned ? ncols : nrows;
  c.ncols = turned ? nrows : ncols;
  c.nnz = nnz;
  adopt(half(c, turned ? csc : csr), {ptr.release(), first.ptr_type}, {idx.release(), first.idx_type},
        {val.release(), type.code});
  return NUQ_GRAPH_SUCCESS;
}

}  // namespace nuq::graph
