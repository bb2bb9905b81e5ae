// Products by rows. Each part of the rows is one call of a kernel, which writes the part's elements of y: no thread meets
// another, and whoever is free takes the next part.

#include <algorithm>
#include <atomic>

#include "graph/dense/instances.hpp"
#include "graph/slices.hpp"
#include "threading/team.hpp"

namespace nuq::graph {
namespace {

using std::int32_t;
using std::int64_t;

// Runs a matrix-vector product over the rows, part by part, through a kernel chosen by the types
// of pointers, indices and values. The macros below list the combinations once and expand each
// list twice: first into exported functions that bind one kernel to pull, then into tables of
// these functions, indexed by block and types. A caller supplies nparts + 1 borders, and they must
// ascend for the parts to stay apart in y.
nuq_graph_status pull(const product_types& types, void* y, const void* row_ptr, const void* col_idx, const void* values,
                      const void* x, int64_t nparts, int32_t threads, const int64_t* borders) {
  run_parts(threads, nparts, [&](long part) {
    // Borders count rows, while values and column indices are found by entry: the row pointer at
    // the part's first row leads from one to the other.
    const int64_t first = borders[part], last = borders[part + 1], entry = pointer_at(row_ptr, first, types.pointer);
    // If a part starts at row 100 and its pointer is 730, y and the row pointers move on by 100,
    // values and indices by 730. x stays whole, since a row may refer to any column. Results have
    // 4 bytes whatever the type of the values.
    types.kernel(first, last, static_cast<int32_t*>(y) + first, x, advanced(values, entry, types.value),
                 advanced(row_ptr, first, types.pointer), advanced(col_idx, entry, types.index));
  });
  return NUQ_GRAPH_SUCCESS;
}

// X(semiring, variant, reads the matrix's values, first slot, pointer, index, value)
#define NUQ_PLUS_TIMES(X)                                          \
  NUQ_GRAPH_TUPLES(X, plus_times_fp32, , true, 0)                  \
  NUQ_GRAPH_TUPLES(X, plus_times_fp32, _nomatval, false, 0)        \
  NUQ_GRAPH_TUPLES(X, plus_times_fp32, _plus, true, 200)           \
  NUQ_GRAPH_TUPLES(X, plus_times_fp32, _nomatval_plus, false, 200) \
  NUQ_GRAPH_TUPLES(X, plus_times_i32, , true, 400)                 \
  NUQ_GRAPH_TUPLES(X, plus_times_i32, _nomatval, false, 400)
// Variants with and without the matrix's values share a first slot; product_slot tells them apart
// by the flag.
#define NUQ_ANY_TIMES(X)                                   \
  NUQ_GRAPH_TUPLES(X, any_times_fp32, , true, 0)           \
  NUQ_GRAPH_TUPLES(X, any_times_fp32, _nomatval, false, 0) \
  NUQ_GRAPH_TUPLES(X, any_times_i32, , true, 200)          \
  NUQ_GRAPH_TUPLES(X, any_times_i32, _nomatval, false, 200)
#define NUQ_MIN_PLUS(X)                                  \
  NUQ_GRAPH_WIDTHS(X, min_plus_i32, , true, 0)           \
  NUQ_GRAPH_WIDTHS(X, min_plus_i32, _nomatval, false, 0) \
  NUQ_GRAPH_WIDTHS(X, min_plus_i32, _min, true, 200)     \
  NUQ_GRAPH_WIDTHS(X, min_plus_i32, _nomatval_min, false, 200)

}  // namespace

extern "C" {
// Takes reads and block only because the lists pass them to NUQ_ENTER too; a new combination in a
// list thus gets its function and its slot together.
#define NUQ_DEFINE(semiring, variant, reads, block, p, i, v)                                                                 \
  NUQ_VISIBLE nuq_graph_status nuq_graph_mxv_##semiring##_thr##variant##_##p##_##i##_##v##_##v(                              \
      void* y, const void* row_ptr, const void* col_idx, const void* values, const void* x, int64_t nparts, int32_t threads, \
      const int64_t* borders) {                                                                                              \
    return pull(types_of<token::p, token::i, token::v>(nuq_graph_mxv_##semiring##variant##_def_##p##_##i##_##v), y, row_ptr, \
                col_idx, values, x, nparts, threads, borders);                                                               \
  }
NUQ_PLUS_TIMES(NUQ_DEFINE)
NUQ_ANY_TIMES(NUQ_DEFINE)
NUQ_MIN_PLUS(NUQ_DEFINE)
}

}  // namespace nuq::graph

using namespace nuq::graph;

// The slot has to be computed the same way by whoever looks a function up.
#define NUQ_ENTER(semiring, variant, reads, block, p, i, v)                                           \
  table[block + product_slot(reads, type_code<token::p>, type_code<token::i>, type_code<token::v>)] = \
      nuq_graph_mxv_##semiring##_thr##variant##_##p##_##i##_##v##_##v;
// The table starts out with null pointers, and a combination that isn't in the list keeps its
// null. Each entry brings its own semicolon, so that return can follow directly.
#define NUQ_TABLE(name, slots, entries)                                                     \
  constexpr std::array<row_product*, slots> nuq_graph_mxv_thr_##name##_funcptr_table = [] { \
    std::array<row_product*, slots> table{};                                                \
    entries(NUQ_ENTER) return table;                                                        \
  }();
// The size must cover the highest block and its slots: the table is built at compile time, where a
// slot beyond the end is an error.
NUQ_TABLE(plus_times, 800, NUQ_PLUS_TIMES)
NUQ_TABLE(any_times, 400, NUQ_ANY_TIMES)
NUQ_TABLE(min_plus, 400, NUQ_MIN_PLUS)
