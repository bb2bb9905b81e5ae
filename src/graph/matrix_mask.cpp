// Masks without a pattern, which have a value for each position of a matrix.

#include <algorithm>

#include "graph/masks.hpp"
#include "threading/work_array.hpp"

namespace nuq::graph {
namespace {

using std::int64_t;
using std::uint32_t;

// One list serves the template and the exported functions. The arguments below must keep its
// order: several neighbours have the same type, so a mix-up would still compile.
#define NUQ_PARAMETERS                                                                                                     \
  int64_t *new_nnz, void **new_row_ptr, void **new_col_idx, void **new_values, uint32_t column_major, uint32_t complement, \
      int64_t mask_nrows, int64_t mask_ncols, const void *mask_values, int64_t nrows, const void *row_ptr,                 \
      const void *col_idx, const void *values
#define NUQ_ARGUMENTS                                                                                                  \
  new_nnz, new_row_ptr, new_col_idx, new_values, column_major, complement, mask_nrows, mask_ncols, mask_values, nrows, \
      row_ptr, col_idx, values

// Works in two passes: the first counts what stays in each row and sums the counts to row
// pointers, the second copies into arrays of just that size. The outputs are set last, when no
// allocation can fail any more.
template <class P, class I, class V>
nuq_graph_status apply(NUQ_PARAMETERS) {
  static_cast<void>(mask_nrows);
  if (column_major) return NUQ_GRAPH_UNSUPPORTED;
  const auto* const pointer = static_cast<const P*>(row_ptr);
  const auto* const index = static_cast<const I*>(col_idx);
  // Both passes ask through this one function, so that their counts agree. The mask lies row by
  // row: with 3 columns, column 2 of row 1 is value 1 * 3 + 2 = 5.
  const auto for_each_kept = [&](int64_t row, auto&& keep) {
    const V* const mask_row = static_cast<const V*>(mask_values) + row * mask_ncols;
    for (int64_t j = pointer[row]; j < pointer[row + 1]; ++j)
      if (is_set(mask_row[index[j]]) != (complement != 0)) keep(j);
  };

  work_array<P> rows = make_work<P>(nrows + 1, 4096);
  if (!rows) return NUQ_GRAPH_NO_MEMORY;
  rows[0] = pointer[0];
  for (int64_t row = 0; row < nrows; ++row) {
    P count = 0;
    for_each_kept(row, [&](int64_t) { ++count; });
    // From a first pointer of 0, two rows that keep 1 and 2 entries give 0, 1, 3, and the last
    // pointer is the size of the new arrays.
    rows[row + 1] = rows[row] + count;
  }
  const int64_t nnz = rows[nrows];
  work_array<I> columns = make_work<I>(nnz, 4096);
  work_array<V> kept = make_work<V>(nnz, 4096);
  if (!columns || !kept) return NUQ_GRAPH_NO_MEMORY;
  // `next` runs on across the rows in the order of the first pass, so the entries land where the
  // new pointers say and keep their order within a row.
  for (int64_t row = 0, next = 0; row < nrows; ++row)
    for_each_kept(row, [&](int64_t j) {
      columns[next] = index[j];
      kept[next++] = static_cast<const V*>(values)[j];
    });
  *new_nnz = nnz;
  *new_row_ptr = rows.release();
  *new_col_idx = columns.release();
  *new_values = kept.release();
  return NUQ_GRAPH_SUCCESS;
}

}  // namespace

extern "C" {
#define NUQ_DEFINE(p, i, v)                                                                            \
  NUQ_VISIBLE nuq_graph_status nuq_graph_apply_dense_matrix_mask_thr_##p##_##i##_##v(NUQ_PARAMETERS) { \
    return apply<token::p, token::i, token::v>(NUQ_ARGUMENTS);                                         \
  }
NUQ_GRAPH_TUPLES(NUQ_DEFINE)
}

namespace {

// Each half is filtered where it stands; columns aren't supported, for their mask would lie row by row.
nuq_graph_status filter(nuq_graph_matrix& result, const nuq_graph_matrix& mask, side s, bool complemented) {
  half_fields h = half(result, s);
  if (!h.complete()) return NUQ_GRAPH_SUCCESS;
  // The negations turn the addresses into truth values: the mask must have exactly one value
  // array, by rows or by columns, not both and not neither.
  if (!mask.csr_val == !mask.csc_val) return NUQ_GRAPH_INVALID;
  if (mask.nrows != result.nrows || mask.ncols != result.ncols) return NUQ_GRAPH_INVALID;
  if ((mask.csr_val ? mask.csr_val_type : mask.csc_val_type) != h.val.type) return NUQ_GRAPH_UNSUPPORTED;
  int64_t nnz = 0;
  void *ptr = nullptr, *idx = nullptr, *val = nullptr;
  // Only the row half with a mask by rows counts as row-major. For any other pairing the kernel
  // gets `column_major` set and answers that it's unsupported.
  const bool by_rows = s == csr && mask.csr_val;
  const nuq_graph_status status =
      nuq_graph_apply_dense_matrix_mask_thr_funcptr_table[dense_matrix_mask_slot(h.ptr.type, h.idx.type, h.val.type)](
          &nnz, &ptr, &idx, &val, !by_rows, complemented, mask.nrows, mask.ncols, mask.csr_val ? mask.csr_val : mask.csc_val,
          h.lines, h.ptr.data, h.idx.data, h.val.data);
  if (status != NUQ_GRAPH_SUCCESS) return status;
  result.nnz = nnz;
  // The kernel is done with the old arrays, so adopt() may release them. The types go along as
  // arguments because adopt() clears the fields before it sets them again.
  adopt(h, {ptr, h.ptr.type}, {idx, h.idx.type}, {val, h.val.type});
  return NUQ_GRAPH_SUCCESS;
}

}  // namespace
}  // namespace nuq::graph

using namespace nuq::graph;

// Filled through the same slot function that readers use: 32-bit pointers with 64-bit indices
// start at 10 + 5 = 15, to which the value's sub-code is added. Being built at compile time, a
// slot outside the table wouldn't compile.
constexpr std::array<dense_matrix_mask*, 20> nuq_graph_apply_dense_matrix_mask_thr_funcptr_table = [] {
  std::array<dense_matrix_mask*, 20> table{};
#define NUQ_ENTER(p, i, v)                                                                       \
  table[dense_matrix_mask_slot(type_code<token::p>, type_code<token::i>, type_code<token::v>)] = \
      nuq_graph_apply_dense_matrix_mask_thr_##p##_##i##_##v;
  NUQ_GRAPH_TUPLES(NUQ_ENTER)
  return table;
}();

nuq_graph_status nuq_graph_is_supported_apply_matrix_mask_thr(nuq_graph_matrix_t matrix, nuq_graph_matrix_t mask, uint32_t,
                                                              nuq_graph_descriptor_t descriptor) {
  if (mask->csr_ptr || mask->csr_idx || !mask->csr_val) return NUQ_GRAPH_UNSUPPORTED;
  if (descriptor && descriptor->mask & structure_only) return NUQ_GRAPH_UNSUPPORTED;
  // The first usable half decides, rows before columns. Without one there's no value type to
  // compare, and nothing speaks against the mask.
  for (side s : {csr, csc})
    if (const half_fields h = half(*matrix, s); usable(h, matrix->nnz))
      return h.val.type == mask->csr_val_type ? NUQ_GRAPH_SUCCESS : NUQ_GRAPH_UNSUPPORTED;
  return NUQ_GRAPH_SUCCESS;
}

nuq_graph_status nuq_graph_apply_matrix_mask_thr(nuq_graph_matrix_t result, nuq_graph_matrix_t mask, uint32_t accumulator,
                                                 nuq_graph_descriptor_t descriptor, std::int32_t check) {
  if (check) {
    const nuq_graph_status status = nuq_graph_is_supported_apply_matrix_mask_thr(result, mask, accumulator, descriptor);
    if (status != NUQ_GRAPH_SUCCESS) return status;
  }
  const bool complemented = descriptor && descriptor->mask & complement;
  for (side s : {csr, csc}) {
    // If the row half has just lost its last entry, the column half needs no pass of its own: the
    // reset below drops both.
    if (result->nnz == 0) break;
    const nuq_graph_status status = filter(*result, *mask, s, complemented);
    if (status != NUQ_GRAPH_SUCCESS) return status;
  }
  if (result->nnz == 0) {  // a matrix without entries needs no arrays
    // The reset wipes the dimensions too, hence they're taken from the mask afterwards.
    nuq_graph_matrix_set_to_default_thr(result, 0);
    result->nrows = mask->nrows;
    result->ncols = mask->ncols;
  }
  return NUQ_GRAPH_SUCCESS;
}
