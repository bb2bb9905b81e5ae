/*
 * Runs the kernels of both passes on a team of threads, which take blocks of rows from a shared
 * counter. The first pass has the kernels write the length of each row, then sums these on the
 * calling thread into the pointers and the number of entries. The caller allocates indices and
 * values of that size, and the second pass fills them at the places the pointers give, so it needs
 * the same inputs and the finished pointers. The tables at the end lead from the types of the
 * arrays to the function for them.
 */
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

// The rows of A and B, by their entries.
struct patterns {
  // B's indices aren't needed here: an entry of A in column k brings as many products as row k of
  // B is long, which b_ptr alone tells.
  const void *a_ptr, *a_idx, *b_ptr;
  std::size_t pointer_size, index_size;
  int64_t nrows, ncols;  // of the product
};

// body(first row, last row, marks) for all rows; a thread's marks are -1 before its first one. Kernels do without them, which
// is slower unless there are very many columns and few products: then clearing the marks would take longer. A few rows can
// have most of the products, so that a thread counts its own until it has marks. Fails if a kernel does.
template <class Body>
nuq_graph_status for_rows(const patterns& of, const Body& body) {
  constexpr double bytes_per_product = 100;  // they are scattered
  const double products = products_about(of.a_ptr, of.a_idx, of.nrows, of.b_ptr, of.pointer_size, of.index_size);
  const int threads = paying_threads(nuq_serv_get_max_threads(), 0, bytes_per_product * products);
  row_blocks blocks(of.nrows, threads, products);
  // With about 1,000,000 products, 3,000,000 columns are more than the 500,000 that half of them
  // makes, so products count as few, provided that the columns also exceed near_bytes / 8.
  const bool few_products = static_cast<double>(of.ncols) > std::max(products / 2, near_bytes / sizeof(int64_t));
  std::atomic<int> failures{0};
  run_team(threads, [&](int, int) {
    work_array<int64_t> marks;
    // Starting at ncols gives a thread its marks before its first block. Starting at 0 makes it
    // count until its own products reach ncols.
    int64_t met = few_products ? 0 : of.ncols;
    blocks.take_all([&](int64_t first, int64_t last) {
      // The block is counted before it runs, so one that is heavy by itself already gets marks.
      // Once the limit is reached, this extra pass over A's entries stops.
      if (met < of.ncols)
        met += products_of({first, last - first}, of.a_ptr, of.a_idx, of.b_ptr, of.pointer_size, of.index_size);
      if (met >= of.ncols && !marks) {
        // Without memory the marks stay null, the kernel does without them, and the next block
        // tries again. They are filled once per thread, not per block, so a kernel finds in them
        // what the thread's earlier blocks left.
        marks = make_work<int64_t>(of.ncols, 4096);
        if (marks) std::fill_n(marks.get(), of.ncols, int64_t{-1});
      }
      // A failure doesn't stop the other blocks; it is only counted, by many threads at once,
      // hence the atomic.
      failures += body(first, last, marks.get()) != 0;
    });
  });
  return failures == 0 ? NUQ_GRAPH_SUCCESS : NUQ_GRAPH_FAILED;
}

// The rows' lengths, one place up, become the places where they begin.
template <class P>
nuq_graph_status add_up(P* c_ptr, int64_t nrows, int64_t* nnz) {
  // Lengths 2, 0, 3 lie in c_ptr[1] to c_ptr[3] and become 0, 2, 2, 5, with 5 entries in all. Row
  // 1 is empty, as it begins and ends at 2.
  int64_t sum = 0;
  c_ptr[0] = 0;
  for (int64_t row = 0; row < nrows; ++row) {
    sum += c_ptr[row + 1];
    // The sum has 64 bits and is tested before it is narrowed: with 32-bit pointers, more than
    // 2,147,483,647 entries fail. The pointers are then only partly summed and nnz isn't written.
    if (sum > std::numeric_limits<P>::max()) return NUQ_GRAPH_FAILED;
    c_ptr[row + 1] = static_cast<P>(sum);
  }
  *nnz = sum;
  return NUQ_GRAPH_SUCCESS;
}

nuq_graph_status find_lengths(any_lengths* kernel, const patterns& of, const void* b_idx, void* c_ptr, int64_t* nnz) {
  const nuq_graph_status status = for_rows(of, [&](auto first, auto last, auto* marks) {
    return kernel(first, last, of.a_ptr, of.a_idx, of.b_ptr, b_idx, c_ptr, marks);
  });
  // After a failed kernel some lengths may be missing, so they aren't summed.
  if (status != NUQ_GRAPH_SUCCESS) return status;
  return of.pointer_size == 4 ? add_up(static_cast<int32_t*>(c_ptr), of.nrows, nnz)
                              : add_up(static_cast<int64_t*>(c_ptr), of.nrows, nnz);
}

}  // namespace

extern "C" {
// Lengths don't depend on values, and the kernel gets none, so the fp32 one serves for all value
// types.
#define NUQ_LENGTHS(p, i)                                                                                                      \
  NUQ_VISIBLE nuq_graph_status nuq_graph_mxm_gus_phase1_thr_##p##_##i(void* c_ptr, int64_t* nnz, const void* a_ptr,            \
                                                                      const void* a_idx, const void* b_ptr, const void* b_idx, \
                                                                      int64_t nrows, int64_t ncols) {                          \
    return find_lengths(reinterpret_cast<any_lengths*>(nuq_graph_mxm_gus_phase1_def_##p##_##i##_fp32),                         \
                        {a_ptr, a_idx, b_ptr, sizeof(token::p), sizeof(token::i), nrows, ncols}, b_idx, c_ptr, nnz);           \
  }
NUQ_WIDTHS1(NUQ_WIDTHS2, NUQ_LENGTHS)

#define NUQ_ROWS(t, p, i, v)                                                                                                   \
  NUQ_VISIBLE nuq_graph_status nuq_graph_mxm_gus_phase2_plus_times_##t##_thr_##p##_##i##_##v(                                  \
      const void* c_ptr, void* c_idx, void* c_val, const void* a_ptr, const void* a_idx, const void* a_val, const void* b_ptr, \
      const void* b_idx, const void* b_val, int64_t nrows, int64_t ncols) {                                                    \
    const auto kernel = reinterpret_cast<any_rows*>(nuq_graph_mxm_gus_phase2_plus_times_##t##_def_##p##_##i##_##v);            \
    return for_rows(patterns{a_ptr, a_idx, b_ptr, sizeof(token::p), sizeof(token::i), nrows, ncols},                           \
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

// Entries are placed by the same lengths_slot that callers look them up with, so a change to its
// formula moves both.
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
  // The last argument is the `place` of result_type in product.hpp and must agree with it: each
  // result has 20 slots in a row, those of fp32 being 40 to 59.
  NUQ_GRAPH_TUPLES(NUQ_ENTER_ROWS, i32, 0)
  NUQ_GRAPH_TUPLES(NUQ_ENTER_ROWS, i64, 1)
  NUQ_GRAPH_TUPLES(NUQ_ENTER_ROWS, fp32, 2)
  return table;
}();
