// The inputs of a product of two matrices: whether they fit together, and the half that each is read by.

#include <algorithm>

#include "graph/product/product.hpp"
#include "graph/types.hpp"

namespace nuq::graph {
namespace {

// A usable half is left alone. Otherwise the half is made from the opposite one, and wide indices
// are asked for only if that one has them. Each failure of the conversion, a lack of memory too,
// comes back as NUQ_GRAPH_FAILED.
nuq_graph_status build_missing(const wanted_half& wanted) {
  nuq_graph_matrix& m = wanted.matrix;
  if (usable(half(m, wanted.from), m.nnz, wanted.unread)) return NUQ_GRAPH_SUCCESS;
  const bool wide = half(m, other(wanted.from)).idx.type == type_code<std::int64_t>;
  const nuq_graph_status status = nuq_graph_create_transposed_format_thr(&m, wanted.from == csr, wide, wanted.unread);
  return status == NUQ_GRAPH_SUCCESS ? status : NUQ_GRAPH_FAILED;
}

// The operand borrows the matrix's arrays, so it is good only until that half is replaced or
// released. Only the zeros made below belong to the operand.
nuq_graph_status open(const wanted_half& wanted) {
  const half_fields h = half(wanted.matrix, wanted.from), opposite = half(wanted.matrix, other(wanted.from));
  operand& opened = wanted.opened;
  opened = {h.lines,    h.positions, h.ptr.data, h.idx.data, wanted.unread ? nullptr : h.val.data, h.ptr.type, h.idx.type,
            h.val.type, {},          {},         {}};
  if (h.idx.data && wanted.matrix.nnz > 0) return NUQ_GRAPH_SUCCESS;
  // For 3 lines these are 4 zeros: each line begins and ends at 0, so it has no entries to look
  // up. Read as 32-bit pointers, the 64-bit zeros are still zeros, so types_fit may change
  // ptr_type afterwards.
  opened.no_entries = make_work<std::int64_t>(h.lines + 1);
  if (!opened.no_entries) return NUQ_GRAPH_NO_MEMORY;
  std::fill_n(opened.no_entries.get(), h.lines + 1, std::int64_t{0});
  opened.ptr = opened.no_entries.get();
  if (!opened.ptr_type) opened.ptr_type = opposite.ptr.type;
  if (!opened.idx_type) opened.idx_type = opposite.idx.type;
  return NUQ_GRAPH_SUCCESS;
}

}  // namespace

// One matrix may be wanted twice, first without its values: the half built for that is replaced by one with values. So none is
// looked at before all are built.
nuq_graph_status open_operands(std::initializer_list<wanted_half> all) {
  for (const auto step : {build_missing, open})
    for (const wanted_half& wanted : all)
      if (const nuq_graph_status status = step(wanted); status != NUQ_GRAPH_SUCCESS) return status;
  return NUQ_GRAPH_SUCCESS;
}

bool types_fit(operand& a, operand& b) {
  const auto take = [](operand& to, const operand& from) {
    to.ptr_type = from.ptr_type;
    to.idx_type = from.idx_type;
    to.val_type = from.val_type;
  };
  const auto has_types = [](const operand& o) { return o.ptr_type && o.idx_type; };
  // If A is empty with 32-bit indices and B has entries with 64-bit ones, A becomes 64-bit. If
  // both are empty, A keeps the types it has and B takes them. So the comparison at the end can
  // fail only for two operands with entries.
  if (a.no_entries && (!b.no_entries || !has_types(a))) take(a, b);
  if (b.no_entries) take(b, a);
  // Two empty operands may have no types at all, yet the result's arrays and the choice of a
  // kernel need widths.
  if (!has_types(a)) a.ptr_type = b.ptr_type = a.idx_type = b.idx_type = type_code<std::int64_t>;
  return a.ptr_type == b.ptr_type && a.idx_type == b.idx_type && (!a.val || !b.val || a.val_type == b.val_type);
}

bool sizes_fit(const nuq_graph_matrix& a, input_use use_a, const nuq_graph_matrix& b, input_use use_b,
               const nuq_graph_matrix* mask) {
  // A 3 x 5 matrix A, turned, counts as 5 x 3: op(B) then needs 3 rows, and if it has 7 columns a
  // mask must be 5 x 7.
  const std::int64_t nrows = use_a.turned ? a.ncols : a.nrows, ncols = use_b.turned ? b.nrows : b.ncols;
  const bool inner = (use_a.turned ? a.nrows : a.ncols) == (use_b.turned ? b.ncols : b.nrows);
  return inner && (!mask || (mask->nrows == nrows && mask->ncols == ncols));
}

}  // namespace nuq::graph

using namespace nuq::graph;

nuq_graph_status nuq_graph_check_that_matrices_types_are_equal_thr(nuq_graph_matrix_t a, nuq_graph_matrix_t b,
                                                                   std::uint32_t structure_only_a,
                                                                   std::uint32_t structure_only_b) {
  // The columns are returned even if they aren't usable either, hence the second test below.
  const auto ready = [](nuq_graph_matrix& m, bool unread) {
    return usable(half(m, csr), m.nnz, unread) ? half(m, csr) : half(m, csc);
  };
  const half_fields first = ready(*a, structure_only_a == 1), second = ready(*b, structure_only_b == 1);
  if (!usable(first, a->nnz, structure_only_a == 1) || !usable(second, b->nnz, structure_only_b == 1)) return NUQ_GRAPH_INVALID;
  // This follows the test for usable halves, so an empty matrix with pointers but no indices is
  // still invalid.
  if (a->nnz == 0 || b->nnz == 0) return NUQ_GRAPH_SUCCESS;
  const bool values_fit = structure_only_a || structure_only_b || first.val.type == second.val.type;
  return first.ptr.type == second.ptr.type && first.idx.type == second.idx.type && values_fit ? NUQ_GRAPH_SUCCESS
                                                                                              : NUQ_GRAPH_UNSUPPORTED;
}

nuq_graph_status nuq_graph_check_if_matrix_needs_transposition_thr(nuq_graph_matrix_t m, std::uint32_t access,
                                                                   std::uint32_t transposed, std::uint32_t structure_only,
                                                                   std::uint32_t* needs_build, std::uint32_t* use_csc) {
  if (!needs_build || !use_csc) return NUQ_GRAPH_INVALID;
  // The columns of a transposed matrix are the rows of the stored one: access 1 with transposed 1
  // gives CSR. Nothing is built here.
  const side s = half_for(access != 0, transposed != 0);
  *use_csc = s == csc;
  *needs_build = !usable(half(*m, s), m->nnz, structure_only == 1);
  return NUQ_GRAPH_SUCCESS;
}
