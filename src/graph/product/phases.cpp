#include "graph/product/phases.hpp"

#include <nuq/service.h>

#include <algorithm>
#include <limits>

#include "graph/kernels/stubs.hpp"
#include "graph/product/row_blocks.hpp"
#include "graph/slices.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

namespace nuq::graph {
namespace {

using std::int32_t;
using std::int64_t;

using any_lengths = int(int64_t first, int64_t last, const void*, const void*, const void*, const void*, void*, int64_t*);
using any_rows = int(int64_t first, int64_t last, const void*, const void*, const void*, const void*, const void*, const void*,
                     const void*, void*, void*, int64_t*);

// body(first row, last row, marks) for all rows; a thread's marks are -1 before its first one. Kernels do without them, which
// is slower unless there are very many columns and few products: then clearing the marks would take longer. Fails if a kernel
// does.
template <class Body>
nuq_graph_status for_rows(double products, int64_t nrows, int64_t ncols, const Body& body) {
  constexpr double bytes_per_product = 100;  // they are scattered
  const int threads = paying_threads(nuq_serv_get_max_threads(), 0, bytes_per_product * products);
  row_blocks blocks(nrows, threads, products);
  const bool few_products = static_cast<double>(ncols) > std::max(products / 2, near_bytes / sizeof(int64_t));
  std::atomic<int> failures{0};
  run_team(threads, [&](int, int) {
    const work_array<int64_t> marks = few_products ? nullptr : make_work<int64_t>(ncols, 4096);
    if (marks) std::fill_n(marks.get(), ncols, int64_t{-1});
    blocks.take_all([&](int64_t first, int64_t last) { failures += body(first, last, marks.get()) != 0; });
  });
  return failures == 0 ? NUQ_GRAPH_SUCCESS : NUQ_GRAPH_FAILED;
}

// The rows' lengths, one place up, become the places where they begin.
template <class P>
nuq_graph_status add_up(P* c_ptr, int64_t nrows, int64_t* nnz) {
  int64_t sum = 0;
  c_ptr[0] = 0;
  for (int64_t row = 0; row < nrows; ++row) {
    sum += c_ptr[row + 1];
    if (sum > std::numeric_limits<P>::max()) return NUQ_GRAPH_FAILED;
    c_ptr[row + 1] = static_cast<P>(sum);
  }
  *nnz = sum;
  return NUQ_GRAPH_SUCCESS;
}

nuq_graph_status find_lengths(any_lengths* kernel, std::size_t pointer_size, std::size_t index_size, void* c_ptr, int64_t* nnz,
                              const void* a_ptr, const void* a_idx, const void* b_ptr, const void* b_idx, int64_t nrows,
                              int64_t ncols) {
  const nuq_graph_status status = for_rows(
      products_about(a_ptr, a_idx, nrows, b_ptr, pointer_size, index_size), nrows, ncols,
      [&](auto first, auto last, auto* marks) { return kernel(first, last, a_ptr, a_idx, b_ptr, b_idx, c_ptr, marks); });
  if (status != NUQ_GRAPH_SUCCESS) return status;
  return pointer_size == 4 ? add_up(static_cast<int32_t*>(c_ptr), nrows, nnz)
                           : add_up(static_cast<int64_t*>(c_ptr), nrows, nnz);
}

}  // namespace

extern "C" {
#define NUQ_LENGTHS(p, i)                                                                                                      \
  NUQ_VISIBLE nuq_graph_status nuq_graph_mxm_gus_phase1_thr_##p##_##i(void* c_ptr, int64_t* nnz, const void* a_ptr,            \
                                                                      const void* a_idx, const void* b_ptr, const void* b_idx, \
                                                                      int64_t nrows, int64_t ncols) {                          \
    return find_lengths(reinterpret_cast<any_lengths*>(nuq_graph_mxm_gus_phase1_def_##p##_##i##_fp32), sizeof(token::p),       \
                        sizeof(token::i), c_ptr, nnz, a_ptr, a_idx, b_ptr, b_idx, nrows, ncols);                               \
  }
NUQ_WIDTHS1(NUQ_WIDTHS2, NUQ_LENGTHS)

#define NUQ_ROWS(t, p, i, v)                                                                                                   \
  NUQ_VISIBLE nuq_graph_status nuq_graph_mxm_gus_phase2_plus_times_##t##_thr_##p##_##i##_##v(                                  \
      const void* c_ptr, void* c_idx, void* c_val, const void* a_ptr, const void* a_idx, const void* a_val, const void* b_ptr, \
      const void* b_idx, const void* b_val, int64_t nrows, int64_t ncols) {                                                    \
    const auto kernel = reinterpret_cast<any_rows*>(nuq_graph_mxm_gus_phase2_plus_times_##t##_def_##p##_##i##_##v);            \
    return for_rows(products_about(a_ptr, a_idx, nrows, b_ptr, sizeof(token::p), sizeof(token::i)), nrows, ncols,              \
                    [&](auto first, auto last, auto* marks) {                                                                  \
                      return kernel(first, last, a_ptr, a_idx, a_val, b_ptr, b_idx, b_val, c_ptr, c_idx, c_val, marks);        \
                    });                                                                                                        \
  }
NUQ_GRAPH_TUPLES(NUQ_ROWS, i32)
NUQ_GRAPH_TUPLES(NUQ_ROWS, i64)
NUQ_GRAPH_TUPLES(NUQ_ROWS, fp32)
}

}  // namespace nuq::graph

using namespace nuq::graph;

constexpr std::array<lengths_pass*, 4> nuq_graph_mxm_gus_phase1_thr_funcptr_table = [] {
  std::array<lengths_pass*, 4> table{};
#define NUQ_ENTER_LENGTHS(p, i) \
  table[lengths_slot(type_code<token::p>, type_code<token::i>)] = nuq_graph_mxm_gus_phase1_thr_##p##_##i;
  NUQ_WIDTHS1(NUQ_WIDTHS2, NUQ_ENTER_LENGTHS)
  return table;
}();

constexpr std::array<rows_pass*, 60> nuq_graph_mxm_gus_phase2_thr_plus_times_funcptr_table = [] {
  std::array<rows_pass*, 60> table{};
#define NUQ_ENTER_ROWS(t, result, p, i, v)                                                  \
  table[rows_slot(result, type_code<token::p>, type_code<token::i>, type_code<token::v>)] = \
      nuq_graph_mxm_gus_phase2_plus_times_##t##_thr_##p##_##i##_##v;
  NUQ_GRAPH_TUPLES(NUQ_ENTER_ROWS, i32, 0)
  NUQ_GRAPH_TUPLES(NUQ_ENTER_ROWS, i64, 1)
  NUQ_GRAPH_TUPLES(NUQ_ENTER_ROWS, fp32, 2)
  return table;
}();
