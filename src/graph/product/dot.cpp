// A product whose mask has a pattern: only the entries of the mask are computed, each as a dot product of a row of A and a
// column of B. The result starts as a copy of the mask, and loses the entries that get no product.

#include <algorithm>
#include <limits>

#include "graph/product/blocks.hpp"
#include "graph/product/dot_rows.hpp"
#include "graph/product/long_lines.hpp"
#include "graph/product/product.hpp"
#include "graph/shares.hpp"

namespace nuq::graph {
namespace {

using std::int64_t;
using std::uint32_t;

// The mask must have a usable pattern by rows or by columns. Its values, if they count, must be
// Boolean or of the result's type, because they are handed to kernels made for these.
nuq_graph_status check_mask(nuq_graph_matrix& m, bool unread, result_type type) {
  const half_fields rows = half(m, csr), columns = half(m, csc);
  if (rows.val.data && !rows.ptr.data && !rows.idx.data) return NUQ_GRAPH_INVALID;  // values without a pattern
  if (!usable(rows, m.nnz, unread) && !usable(columns, m.nnz, unread)) return NUQ_GRAPH_INVALID;
  // With the structure alone in use, the type of the values can't matter, so it isn't looked at.
  if (unread) return NUQ_GRAPH_SUCCESS;
  if (!rows.val.data && !columns.val.data) return NUQ_GRAPH_UNSUPPORTED;
  // A half without values passes, since the test before it has made sure that at least one half
  // has some.
  const auto fits = [&](const array_fields& values) {
    return !values.data || values.type == NUQ_GRAPH_BOOL || values.type == type.code;
  };
  return fits(rows.val) && fits(columns.val) ? NUQ_GRAPH_SUCCESS : NUQ_GRAPH_UNSUPPORTED;
}

// Copies count elements from position first on and sends each through change, shared out among
// threads. The cost of an element is what is read plus what is written, so 4-byte to 8-byte copies
// count 12 bytes. Null means that the memory ran out.
template <class To, class From, class Change>
work_array<std::byte> copied(const void* from, int64_t first, int64_t count, const Change& change) {
  work_array<std::byte> bytes = make_work<std::byte>(count * static_cast<int64_t>(sizeof(To)), 4096);
  if (!bytes || count == 0) return bytes;
  const From* const source = static_cast<const From*>(from) + first;
  To* const copy = reinterpret_cast<To*>(bytes.get());
  for_shares(count, sizeof(To) + sizeof(From),
             [&](range share) { std::transform(source + share.start, source + share.end(), copy + share.start, change); });
  return bytes;
}

// less is subtracted in the old type, before the value is narrowed. So pointers 100, 103, 107 with
// less = 100 become 0, 3, 7, and large ones may still fit into 32 bits.
work_array<std::byte> copied_indices(const void* from, uint32_t from_type, uint32_t to_type, int64_t first, int64_t count,
                                     int64_t less) {
  return with_index_type(from_type, [&]<class From>(From) {
    return with_index_type(to_type, [&]<class To>(To) {
      return copied<To, From>(from, first, count, [&](From index) { return static_cast<To>(index - less); });
    });
  });
}

// Left as they are where the mask's values don't count.
template <class T>
work_array<std::byte> first_values(const operand& mask, int64_t first, int64_t count) {
  // Boolean values are converted to the result's type. Others have that type already, which
  // check_mask has seen to, and are copied as they are.
  if (mask.val && mask.val_type == NUQ_GRAPH_BOOL) return copied<T, bl>(mask.val, first, count, convert<T, bl>);
  if (mask.val) return copied<T, T>(mask.val, first, count, convert<T, T>);
  return make_work<std::byte>(count * static_cast<int64_t>(sizeof(T)), 4096);
}

// Makes C's arrays from the mask's pattern, but in A's pointer and index types, because the
// kernels take one pair of types for A and C alike.
nuq_graph_status copy(const operand& mask, const operand& a, result_type type, result_lines& c) {
  const auto pointer = [&](int64_t line) {
    return with_index_type(mask.ptr_type,
                           [&]<class P>(P) { return static_cast<int64_t>(static_cast<const P*>(mask.ptr)[line]); });
  };
  // The mask's pointers needn't begin at 0. The copy's do, so the indices and values are taken
  // from start on.
  const int64_t start = pointer(0), nnz = pointer(mask.lines) - start;
  constexpr int64_t narrow = std::numeric_limits<std::int32_t>::max();
  // Where A has 32-bit types, the mask's entries, positions and lines must each stay within
  // 2147483647, or the copy would cut them off. This is tested before anything is allocated.
  const bool fits = (a.ptr_type != type_code<std::int32_t> || nnz <= narrow) &&
                    (a.idx_type != type_code<std::int32_t> || (mask.positions <= narrow && mask.lines <= narrow));
  if (!fits) return NUQ_GRAPH_FAILED;
  c.nnz = nnz;
  c.ptr = copied_indices(mask.ptr, mask.ptr_type, a.ptr_type, 0, mask.lines + 1, start);
  c.idx = copied_indices(mask.idx, mask.idx_type, a.idx_type, start, nnz, 0);
  c.val = type.code == NUQ_GRAPH_INT32   ? first_values<std::int32_t>(mask, start, nnz)
          : type.code == NUQ_GRAPH_INT64 ? first_values<int64_t>(mask, start, nnz)
                                         : first_values<float>(mask, start, nnz);
  return c.ptr && c.idx && c.val ? NUQ_GRAPH_SUCCESS : NUQ_GRAPH_NO_MEMORY;
}

// Computes the entries, and drops those without a product unless the mask's pattern is to stay.
nuq_graph_status compute(result_type type, const operand& mask, const operand& a, const operand& b, bool mask_is_a,
                         bool keeps_all, result_lines& c) {
  // The type of whichever input has values picks the kernel. If neither has any, Boolean only
  // serves to find a slot, and the kernel gets null for both.
  const uint32_t value_type = a.val ? a.val_type : b.val ? b.val_type : NUQ_GRAPH_BOOL;
  // The kernels for a mask that is A exist only for the integer results, so fp32 takes the general
  // table even then. Their slot also depends on whether the mask and the inputs have values, since
  // each case has a kernel of its own.
  masked_rows* const rows = mask_is_a && type.code != NUQ_GRAPH_FP32
                                ? nuq_graph_mxm_dot_aliased_phase2_thr_plus_times_funcptr_table[own_mask_slot(
                                      type.place, a.ptr_type, a.idx_type, value_type, mask.val != nullptr, a.val || b.val)]
                                : nuq_graph_mxm_dot_fallback_phase2_thr_plus_times_funcptr_table[any_mask_slot(
                                      type.place, a.ptr_type, a.idx_type, value_type)];
  int64_t marked = 0, kept = 0;
  nuq_graph_status status = rows(c.ptr.get(), c.idx.get(), c.val.get(), mask.val, a.ptr, a.idx, a.val, b.ptr, b.idx, b.val,
                                 mask.lines, mark_in_ascending_lines(!keeps_all), &marked);
  // marked stays 0 if no marking was asked for, so this also ends the case in which the whole
  // pattern is kept.
  if (status != NUQ_GRAPH_SUCCESS || marked == 0) return status;
  // The entries to be moved are C's, so the slot takes the result's value type and not that of the
  // inputs.
  status = nuq_graph_matrix_remove_zombies_thr_funcptr_table[any_mask_slot(0, a.ptr_type, a.idx_type, type.code)](
      mask.lines, c.nnz, marked, c.ptr.get(), c.idx.get(), c.val.get(), &kept);
  if (status != NUQ_GRAPH_SUCCESS) return status;
  // The two numbers were counted independently, by the kernels and by the compaction. With 10
  // entries and 3 marked, 7 must be left; anything else means that the last row pointer is wrong
  // too.
  if (kept + marked != c.nnz) return NUQ_GRAPH_FAILED;
  c.nnz = kept;
  return NUQ_GRAPH_SUCCESS;
}

}  // namespace

// Checks the mask and the inputs, opens the mask and A by rows and B by columns, copies the mask's
// pattern as the result and has its values computed. C is written only after all of that has
// succeeded.
nuq_graph_status multiply_masked(result_type type, nuq_graph_matrix& c, nuq_graph_matrix* mask, nuq_graph_matrix& a,
                                 nuq_graph_matrix& b, const nuq_graph_descriptor& words) {
  if (!mask || mask->nrows < 1 || words.mask & complement) return NUQ_GRAPH_UNSUPPORTED;
  const input_use use_a(words.input0), use_b(words.input1);
  if (!sizes_fit(a, use_a, b, use_b, mask)) return NUQ_GRAPH_INVALID;
  const bool mask_unread = words.mask & structure_only;
  nuq_graph_status status = check_mask(*mask, mask_unread, type);
  if (status == NUQ_GRAPH_SUCCESS)
    status = nuq_graph_check_that_matrices_types_are_equal_thr(&a, &b, use_a.unread, use_b.unread);
  if (status != NUQ_GRAPH_SUCCESS) return status;
  operand pattern, rows, columns;
  status = open_operands({{*mask, csr, mask_unread, pattern},
                          {a, half_for(false, use_a.turned), use_a.unread, rows},
                          {b, half_for(true, use_b.turned), use_b.unread, columns}});
  if (status != NUQ_GRAPH_SUCCESS) return status;
  if (!types_fit(rows, columns)) return NUQ_GRAPH_UNSUPPORTED;
  // It must be the same object and not turned, for only then are the rows of A and the lines of
  // the mask the same arrays.
  const bool mask_is_a = mask == &a && !use_a.turned;
  // The columns of B are sorted in either case. A's rows are left alone if A is the mask, so that
  // they keep the order of the pattern that copy takes.
  status = sort_lines(columns, shortest_searched_line);
  if (status == NUQ_GRAPH_SUCCESS && !mask_is_a) status = sort_lines(rows, shortest_searched_line);
  if (status != NUQ_GRAPH_SUCCESS) return status;

  result_lines result;
  status = copy(pattern, rows, type, result);
  if (status != NUQ_GRAPH_SUCCESS) return status;
  // The casts hold because has_blocks_for demands 64-bit pointers and indices in A, and copy gives
  // C the types of A. No compaction follows, since the same test demands that the whole pattern
  // stays.
  if (mask_is_a && type.code == NUQ_GRAPH_INT32 && has_blocks_for(a, b, columns, words))
    status =
        multiply_blocks(a, columns, reinterpret_cast<const int64_t*>(result.ptr.get()),
                        reinterpret_cast<const int64_t*>(result.idx.get()), reinterpret_cast<std::int32_t*>(result.val.get()));
  else
    status = compute(type, pattern, rows, columns, mask_is_a, words.output & keep_structure, result);
  if (status != NUQ_GRAPH_SUCCESS) return status;

  // C has the mask's shape, and from here on nothing returns a failure.
  c.nrows = mask->nrows;
  c.ncols = mask->ncols;
  result.hand_over(c, csr, rows, type);
  return NUQ_GRAPH_SUCCESS;
}

}  // namespace nuq::graph
