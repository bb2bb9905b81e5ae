// Products by columns. A column reaches any row, so that each thread adds up an output of its own, the last one in y itself;
// then each joins the outputs for its share of the rows. Few entries get fewer outputs. Which columns go into which output
// doesn't depend on the threads granted: a sum is the same from run to run.

#include <algorithm>
#include <limits>

#include "blas/split.hpp"
#include "graph/dense/filled_columns.hpp"
#include "graph/dense/instances.hpp"
#include "graph/slices.hpp"
#include "sparse_blas/frequent_places.hpp"
#include "threading/barrier.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

namespace nuq::graph {
namespace {

using std::int32_t;
using std::int64_t;

using any_merge = int64_t(int64_t first, int64_t last, int64_t rows, int buffers, const void* buffer, void* y);

struct joining {
  any_merge* kernel;
  int32_t nothing;  // the bits of an element to which nothing has been added
  bool rounds;      // sums of real numbers
};

nuq_graph_status push(const product_types& types, joining join, void* y, int64_t nrows, const void* col_ptr,
                      const void* row_idx, const void* values, const void* x, int64_t nparts, int32_t threads,
                      const int64_t* borders) {
  const int64_t entries = pointer_at(col_ptr, borders[nparts], types.pointer) - pointer_at(col_ptr, borders[0], types.pointer);
  // Clearing an output and joining it must not be more work than its entries.
  const double affordable = 1 + 8 * static_cast<double>(entries) / static_cast<double>(nrows);
  const int outputs = static_cast<int>(std::min<double>(threads, affordable));
  if (outputs == 1 && threads > 1) {
    // One thread adds up so few entries, once all have looked for the columns that have any.
    filled_columns filled;
    if (!filled.find(types, col_ptr, x, {borders[0], borders[nparts] - borders[0]}, threads)) return NUQ_GRAPH_NO_MEMORY;
    const int64_t all[] = {0, filled.count};
    return push(types, join, y, nrows, filled.pointers.get(), row_idx, values, filled.x.get(), 1, 1, all);
  }
  const work_array<int32_t> buffers = make_work<int32_t>((outputs - 1) * nrows, 4096);
  if (!buffers) return NUQ_GRAPH_NO_MEMORY;
  const range columns{borders[0], join.rounds ? borders[nparts] - borders[0] : 0};
  const int64_t usual = entries / std::max<int64_t>(columns.length, 1) + 1;
  const frequent_places often(columns, [&](int64_t column, const auto& note) {
    const int64_t first = pointer_at(col_ptr, column, types.pointer), end = pointer_at(col_ptr, column + 1, types.pointer);
    if (end - first > 8 * usual) return;  // it says little about the others
    for (int64_t entry = first; entry < end; ++entry) note(pointer_at(row_idx, entry, types.index));
  });
  nuq_barrier pushed;
  run_team(outputs, [&](int rank, int size) {
    for (int output = rank; output < outputs; output += size) {
      const bool last = output == outputs - 1;
      int32_t* const sums = last ? static_cast<int32_t*>(y) : buffers.get() + output * nrows;
      if (!last) std::fill_n(sums, nrows, join.nothing);
      const auto add = [&](range some) {
        const int64_t first = some.start, entry = pointer_at(col_ptr, first, types.pointer);
        types.kernel(first, some.end(), sums, advanced(x, first, types.value), advanced(values, entry, types.value),
                     advanced(col_ptr, first, types.pointer), advanced(row_idx, entry, types.index));
      };
      const auto sum_at = [&](int64_t row, int64_t) { return reinterpret_cast<float*>(sums) + row; };
      const range parts = split::balanced(nparts, outputs, output);
      const int64_t first = borders[parts.start];
      add_in_slices<float>({first, borders[parts.end()] - first}, often, 1, add, sum_at);
    }
    if (outputs == 1) return;
    nuq_barrier_wait(&pushed, rank, size);
    const range mine = split::balanced(nrows, size, rank);
    join.kernel(mine.start, mine.end(), nrows, outputs - 1, buffers.get(), y);
  });
  return NUQ_GRAPH_SUCCESS;
}

// X(semiring, variant, reads the matrix's values, first slot, merge, its result type, pointer, index, value)
#define NUQ_PLUS_TIMES(X)                                               \
  NUQ_GRAPH_TUPLES(X, plus_times_fp32, , true, 0, plus, fp32)           \
  NUQ_GRAPH_TUPLES(X, plus_times_fp32, _nomatval, false, 0, plus, fp32) \
  NUQ_GRAPH_TUPLES(X, plus_times_i32, , true, 200, plus, i32)           \
  NUQ_GRAPH_TUPLES(X, plus_times_i32, _nomatval, false, 200, plus, i32)
#define NUQ_ANY_TIMES(X)                                              \
  NUQ_GRAPH_TUPLES(X, any_times_fp32, , true, 0, any, fp32)           \
  NUQ_GRAPH_TUPLES(X, any_times_fp32, _nomatval, false, 0, any, fp32) \
  NUQ_GRAPH_TUPLES(X, any_times_i32, , true, 200, any, i32)           \
  NUQ_GRAPH_TUPLES(X, any_times_i32, _nomatval, false, 200, any, i32)
#define NUQ_MIN_PLUS(X)                                  \
  NUQ_GRAPH_WIDTHS(X, min_plus_i32, , true, 0, min, i32) \
  NUQ_GRAPH_WIDTHS(X, min_plus_i32, _nomatval, false, 0, min, i32)

constexpr bool rounds_plus_fp32 = true, rounds_plus_i32 = false, rounds_any_fp32 = false, rounds_any_i32 = false,
               rounds_min_i32 = false;
constexpr int32_t nothing_plus = 0, nothing_any = 0, nothing_min = std::numeric_limits<int32_t>::max();

}  // namespace

extern "C" {
#define NUQ_DEFINE(semiring, variant, reads, block, merge, result, p, i, v)                                                \
  NUQ_VISIBLE nuq_graph_status nuq_graph_mxv_csc_##semiring##_thr##variant##_##p##_##i##_##v##_##v(                        \
      void* y, int64_t nrows, const void* col_ptr, const void* row_idx, const void* values, const void* x, int64_t nparts, \
      int32_t threads, const int64_t* borders) {                                                                           \
    return push(types_of<token::p, token::i, token::v>(nuq_graph_mxv_csc_##semiring##variant##_def_##p##_##i##_##v),       \
                {reinterpret_cast<any_merge*>(nuq_graph_merge_##merge##_def_##p##_##i##_##result), nothing_##merge,        \
                 rounds_##merge##_##result},                                                                               \
                y, nrows, col_ptr, row_idx, values, x, nparts, threads, borders);                                          \
  }
NUQ_PLUS_TIMES(NUQ_DEFINE)
NUQ_ANY_TIMES(NUQ_DEFINE)
NUQ_MIN_PLUS(NUQ_DEFINE)
}

}  // namespace nuq::graph

using namespace nuq::graph;

#define NUQ_ENTER(semiring, variant, reads, block, merge, result, p, i, v)                            \
  table[block + product_slot(reads, type_code<token::p>, type_code<token::i>, type_code<token::v>)] = \
      nuq_graph_mxv_csc_##semiring##_thr##variant##_##p##_##i##_##v##_##v;
#define NUQ_TABLE(name, slots, entries)                                                            \
  constexpr std::array<column_product*, slots> nuq_graph_mxv_csc_thr_##name##_funcptr_table = [] { \
    std::array<column_product*, slots> table{};                                                    \
    entries(NUQ_ENTER) return table;                                                               \
  }();
NUQ_TABLE(plus_times, 400, NUQ_PLUS_TIMES)
NUQ_TABLE(any_times, 400, NUQ_ANY_TIMES)
NUQ_TABLE(min_plus, 200, NUQ_MIN_PLUS)
