/*
 * Spreads the masked dot products over threads and enters them in two tables by type. Each
 * function in a table picks a sequential kernel, estimates the products it will need and passes
 * both to for_rows, which has the threads draw ranges of rows and adds up the entries they marked.
 * One family of kernels takes any mask; the other is for a mask that is A itself and never gets
 * the mask's pointers. Threads write to the rows they drew, so the shared arrays of C need no
 * lock.
 */
#include "graph/product/dot_rows.hpp"

#include <nuq/service.h>

#include "graph/product/long_lines.hpp"
#include "graph/product/row_blocks.hpp"
#include "graph/slices.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

namespace nuq::graph {
namespace {

using std::int32_t;
using std::int64_t;

// Kernels of any types. The second kind gets the rows' own part of the result, and takes their numbers in the width of an
// index.
using any_mask = int64_t(int64_t first, int64_t last, const void* mask, const void*, const void*, const void*, const void*,
                         const void*, const void*, const void*, void*, void*, int mark);
// The row numbers come in the index type here, so the type of the function differs with I, while
// the kernels for any mask always take 64 bits.
template <class I>
using own_mask = int64_t(I first, I last, const void*, const void*, const void*, const void*, const void*, const void*, void*,
                         void*, int mark);

// body(first row, last row) returns how many entries it marked.
template <class Body>
nuq_graph_status for_rows(double products, int64_t nrows, int32_t mark, int64_t* marked, const Body& body) {
  // Without rows there is no team, but the caller still reads the number of marked entries if it
  // asked for marking, so it is set to 0.
  if (nrows < 1) {
    if (has_mark(mark)) *marked = 0;
    return NUQ_GRAPH_SUCCESS;
  }
  constexpr double bytes_per_product = 50;
  // The estimate in bytes decides how many threads are worth starting: 2 million products count as
  // 100 million bytes.
  const int threads = paying_threads(nuq_serv_get_max_threads(), 0, bytes_per_product * products);
  // Shared by the whole team: it cuts the rows into ranges, and the threads take them from it
  // until none is left.
  row_blocks blocks(nrows, threads, products);
  std::atomic<int64_t> sum{0};
  run_team(threads, [&](int, int) {
    // Each thread counts for itself and adds to the shared sum once at its end, so the threads
    // don't contend for it after each range.
    int64_t own = 0;
    blocks.take_all([&](int64_t first, int64_t last) { own += body(first, last); });
    body(nrows, nrows);  // the kernel's memory for this thread goes back
    sum += own;
  });
  // marked is left untouched if no marking was asked for, so callers must set it to 0 beforehand,
  // as compute does.
  if (has_mark(mark)) *marked = sum;
  return NUQ_GRAPH_SUCCESS;
}

}  // namespace

extern "C" {
// One list of parameters for all functions here, since they share the type of the table's entries.
// A change to it must be made in that type as well.
#define NUQ_PARAMETERS                                                                                        \
  const void *c_ptr, void *c_idx, void *c_val, const void *mask_values, const void *a_ptr, const void *a_idx, \
      const void *a_val, const void *b_ptr, const void *b_idx, const void *b_val, int64_t nrows, int32_t mark, int64_t *marked

// The kernel is cast to a signature with untyped pointers. It gets all of C's arrays and finds the
// rows from first to last through c_ptr itself. The sizes of p and i are passed along because
// products_about sees only untyped arrays.
#define NUQ_ANY_MASK(t, p, i, v)                                                                                             \
  NUQ_VISIBLE nuq_graph_status nuq_graph_mxm_dot_fallback_phase2_plus_times_##t##_thr_##p##_##i##_##v(NUQ_PARAMETERS) {      \
    const auto kernel = reinterpret_cast<any_mask*>(nuq_graph_mxm_dot_fallback_phase2_plus_times_##t##_def_##p##_##i##_##v); \
    return for_rows(products_about(c_ptr, c_idx, nrows, b_ptr, sizeof(token::p), sizeof(token::i)), nrows, mark, marked,     \
                    [&](int64_t first, int64_t last) {                                                                       \
                      return kernel(first, last, mask_values, a_ptr, a_idx, a_val, b_ptr, b_idx, b_val, c_ptr, c_idx, c_val, \
                                    mark);                                                                                   \
                    });                                                                                                      \
  }
// The same list of types is made for each result type, and the first table below expects all of
// them.
NUQ_GRAPH_TUPLES(NUQ_ANY_MASK, i32)
NUQ_GRAPH_TUPLES(NUQ_ANY_MASK, i64)
NUQ_GRAPH_TUPLES(NUQ_ANY_MASK, fp32)

#define NUQ_OWN_MASK(t, result, variant, reads_mask, reads_inputs, p, i, v)                                                    \
  NUQ_VISIBLE nuq_graph_status nuq_graph_mxm_dot_aliased_phase2_plus_times_##t##_thr##variant##_##p##_##i##_##v(               \
      NUQ_PARAMETERS) {                                                                                                        \
    static_cast<void>(mask_values);                                                                                            \
    const auto kernel =                                                                                                        \
        reinterpret_cast<own_mask<token::i>*>(nuq_graph_mxm_dot_aliased_phase2_plus_times_##t##variant##_def_##p##_##i##_##v); \
    return for_rows(products_about(c_ptr, c_idx, nrows, b_ptr, sizeof(token::p), sizeof(token::i)), nrows, mark, marked,       \
                    [&](int64_t first, int64_t last) {                                                                         \
                      const int64_t start = pointer_at(c_ptr, first, sizeof(token::p));                                        \
                      return kernel(static_cast<token::i>(first), static_cast<token::i>(last), a_ptr, a_idx,                   \
                                    reads_inputs ? a_val : nullptr, b_ptr, b_idx, reads_inputs ? b_val : nullptr,              \
                                    static_cast<token::i*>(c_idx) + start, static_cast<token::t*>(c_val) + start, mark);       \
                    });                                                                                                        \
  }
#define NUQ_OWN_MASKS(X, t, result)                       \
  NUQ_GRAPH_TUPLES(X, t, result, , true, true)            \
  NUQ_GRAPH_TUPLES(X, t, result, _nomaskval, false, true) \
  NUQ_GRAPH_TUPLES(X, t, result, _nomatval, true, false)  \
  NUQ_GRAPH_TUPLES(X, t, result, _nomatval_nomaskval, false, false)
NUQ_OWN_MASKS(NUQ_OWN_MASK, i32, 0)
NUQ_OWN_MASKS(NUQ_OWN_MASK, i64, 1)
}

}  // namespace nuq::graph

using namespace nuq::graph;

// Three result types with 20 slots each make 60. The table is filled by slot and not by position,
// so the order of the list doesn't matter.
constexpr std::array<masked_rows*, 60> nuq_graph_mxm_dot_fallback_phase2_thr_plus_times_funcptr_table = [] {
  std::array<masked_rows*, 60> table{};
#define NUQ_ENTER_ANY(t, result, p, i, v)                                                       \
  table[any_mask_slot(result, type_code<token::p>, type_code<token::i>, type_code<token::v>)] = \
      nuq_graph_mxm_dot_fallback_phase2_plus_times_##t##_thr_##p##_##i##_##v;
  NUQ_GRAPH_TUPLES(NUQ_ENTER_ANY, i32, 0)
  NUQ_GRAPH_TUPLES(NUQ_ENTER_ANY, i64, 1)
  NUQ_GRAPH_TUPLES(NUQ_ENTER_ANY, fp32, 2)
  return table;
}();

// Two result types, four variants and 20 combinations of types make 160 slots. The variants differ
// in whether the mask's values and the inputs' values are read; where the inputs' aren't, the
// kernel gets null for them. These kernels don't get c_ptr, so C's indices and values are passed
// from the first row's start: if row 5 begins at 40, both arrays are moved on by 40.
constexpr std::array<masked_rows*, 160> nuq_graph_mxm_dot_aliased_phase2_thr_plus_times_funcptr_table = [] {
  std::array<masked_rows*, 160> table{};
// Both flags are part of the slot. compute must derive them from the same facts, or it would pick
// a kernel that ignores values which count.
#define NUQ_ENTER_OWN(t, result, variant, reads_mask, reads_inputs, p, i, v)                                              \
  table[own_mask_slot(result, type_code<token::p>, type_code<token::i>, type_code<token::v>, reads_mask, reads_inputs)] = \
      nuq_graph_mxm_dot_aliased_phase2_plus_times_##t##_thr##variant##_##p##_##i##_##v;
  // The list that defined the functions also enters them, so the two can't drift apart.
  NUQ_OWN_MASKS(NUQ_ENTER_OWN, i32, 0)
  NUQ_OWN_MASKS(NUQ_ENTER_OWN, i64, 1)
  return table;
}();
