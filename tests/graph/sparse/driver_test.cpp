// Products with a sparse vector as callers make them: masks, accumulation, and a y that is x or the mask.

#include <gtest/gtest.h>

#include <limits>

#include "graph/arrays.hpp"
#include "graph/drivers.hpp"
#include "graph/record.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

using std::int64_t;
using std::uint32_t;
using numbers = std::vector<int64_t>;

// Multiplies a 300-vertex graph by sparse vectors, both through the calls that choose a function
// by semiring and through single typed functions, and checks the results against plain loops or
// expected states. The fixture lends m the arrays of a and gives q one entry at vertex 0; y and
// mask start unset. Records point into arrays that the tests hold, so a test can read a dense
// result or change a mask through its own array.
constexpr uint32_t i32 = 1, i64 = 2, fp32 = 3;

// A graph of 300 vertices, given by rows, and a search from vertex 0.
struct sparse_driver : testing::Test {
  sparse_driver() {
    nuq_graph_matrix_create_internal(&m);
    nuq_graph_matrix_set_csr_internal(m, 300, 300, ptr.data(), i32, idx.data(), i32, val.data(), i32);
    for (auto* v : {&q, &y, &mask}) nuq_graph_vector_create_internal(v);
    nuq_graph_vector_set_sparse_internal(q, 300, 1, start.data(), i32, zero.data(), i32);
  }
  ~sparse_driver() override {
    nuq_graph_matrix_destroy_internal(&m);
    for (auto* v : {&q, &y, &mask}) nuq_graph_vector_destroy_internal(v);
    EXPECT_EQ(controls().allocations, before);
  }
  // Relaxes the edges until a whole sweep changes nothing. The exchange reads the flag and clears
  // it for the coming sweep, so the first one runs in any case. Unreached vertices are skipped as
  // sources, which keeps edge values from being added to the number that marks them.
  numbers distances(bool counts_edges) const {
    numbers d(300, unreached);
    d[0] = 0;
    for (bool changed = true; std::exchange(changed, false);)
      for (int64_t from = 0; from < 300; ++from)
        for (int64_t j = a.pointer[from]; d[from] != unreached && j < a.pointer[from + 1]; ++j)
          if (const int64_t next = d[from] + (counts_edges ? 1 : a.value[j]); next < d[a.index[j]]) {
            d[a.index[j]] = next;
            changed = true;
          }
    return d;
  }

  static constexpr int64_t unreached = std::numeric_limits<std::int32_t>::max();
  int64_t before = controls().allocations;
  sparse_lines a{300, 300, 3};
  typed_array ptr{i32, a.pointer}, idx{i32, a.index}, val{i32, a.value}, start{i32, numbers{0}}, zero{i32, numbers{0}};
  nuq_graph_matrix_t m = nullptr;
  nuq_graph_vector_t q = nullptr, y = nullptr, mask = nullptr;
};

TEST_F(sparse_driver, BreadthFirstSearchFindsEveryLevel) {
  typed_array level(i32, numbers(300));
  std::int32_t* const levels = static_cast<std::int32_t*>(level.data());
  nuq_graph_vector_set_dense_internal(mask, 300, level.data(), i32);
  nuq_graph_descriptor words{0, 4, 9, 0, 0, 0};  // outside the mask, transposed, by structure
  q->value_type = NUQ_GRAPH_BOOL;                // as the results that take its place
  for (std::int32_t depth = 1; q->nnz > 0; ++depth) {
    // The levels go into the mask's own array before the product, so the complemented mask shuts
    // out vertices already found and q, both x and result, becomes the next frontier. The loop
    // ends when that is empty. Vertex 0 gets level 1, hence the distance plus 1 below, with 0 left
    // for unreached vertices.
    for (int64_t v : numbers_of(i32, q->indices, q->nnz)) levels[v] = depth;
    ASSERT_EQ(nuq_graph_mxv_internal(q, mask, 0, NUQ_GRAPH_ANY_PAIR_BOOL, m, q, &words, 0, 0), 0);
  }
  const numbers expected = distances(true);
  for (int64_t v = 0; v < 300; ++v) EXPECT_EQ(levels[v], expected[v] == unreached ? 0 : expected[v] + 1);
}

// Where the matrix stands by rows and by columns, a mask has a value for each row and x many entries, rows are read until their
// first product.
TEST_F(sparse_driver, AnyProductIsOneOfTheRows) {
  numbers at, values, odd;
  for (int64_t v = 0; v < 300; ++v) odd.push_back(v % 2);
  for (int64_t v = 0; v < 300; v += 3) at.push_back(v), values.push_back(v + 1);
  typed_array indices(i32, at), x(i32, values), lets(i32, odd);
  nuq_graph_vector_set_to_default_thr(q, 0);
  nuq_graph_vector_set_sparse_internal(q, 300, static_cast<int64_t>(at.size()), indices.data(), i32, x.data(), i32);
  nuq_graph_vector_set_dense_internal(mask, 300, lets.data(), i32);
  ASSERT_EQ(nuq_graph_create_transposed_format_thr(m, 0, 0, 0), 0);
  for (const uint32_t by_structure : {0, 1}) {
    nuq_graph_descriptor words{0, 0, by_structure, 0, 0, 0};
    ASSERT_EQ(nuq_graph_mxspv_any_times_int32_thr(y, mask, 0, m, q, &words, 0, 0), 0);
    const numbers rows = numbers_of(i32, y->indices, y->nnz), found = numbers_of(i32, y->values, y->nnz);
    size_t next = 0;
    for (int64_t row = 1; row < 300; row += 2) {
      numbers products;
      // x holds v + 1 at each multiple of 3, so column 6 contributes 7 times the entry's value, or
      // just 7 by structure.
      for (int64_t k = a.pointer[row]; k < a.pointer[row + 1]; ++k)
        if (a.index[k] % 3 == 0) products.push_back((by_structure ? 1 : a.value[k]) * (a.index[k] + 1));
      // A row without products must be absent from y, not present with a zero, so next stays where
      // it is.
      if (products.empty()) continue;
      ASSERT_LT(next, rows.size());
      EXPECT_EQ(rows[next], row);
      EXPECT_NE(std::find(products.begin(), products.end(), found[next]), products.end()) << row;
      ++next;
    }
    EXPECT_EQ(next, rows.size());
  }
}

// With the minimum as accumulator, y holds the distances and stays dense.
TEST_F(sparse_driver, ShortestPathsKeepTheLess) {
  typed_array least(i32, numbers(300, unreached));
  std::int32_t* const distance = static_cast<std::int32_t*>(least.data());
  nuq_graph_vector_set_dense_internal(y, 300, least.data(), i32);
  distance[0] = 0;
  // known starts empty and so differs from the 300 distances, which lets the first round run. The
  // product writes into least through y, and the search ends after a round that improves nothing.
  for (numbers known; known != numbers_of(i32, distance, 300);) {
    known = numbers_of(i32, distance, 300);
    numbers at, values;
    // Unreached vertices stay out of x, because adding a positive edge value to the largest 32-bit
    // number would overflow.
    for (int64_t v = 0; v < 300; ++v)
      if (known[v] != unreached) at.push_back(v), values.push_back(known[v]);
    typed_array indices(i32, at), x(i32, values);
    nuq_graph_vector_set_sparse_internal(q, 300, static_cast<int64_t>(at.size()), indices.data(), i32, x.data(), i32);
    ASSERT_EQ(nuq_graph_vxm_internal(y, nullptr, NUQ_GRAPH_KEEP_LESS, NUQ_GRAPH_MIN_PLUS_INT32, q, m, nullptr, 0, 0), 0);
    ASSERT_EQ(y->format, 0);
    // q must let go of indices and x before they end with this round.
    nuq_graph_vector_set_to_default_thr(q, 0);
  }
  EXPECT_EQ(numbers_of(i32, distance, 300), distances(false));
}

TEST_F(sparse_driver, AMaskMayHaveOtherWidthsThanX) {
  typed_array at(i64, numbers{1, 100, 150, 299}), set(fp32, numbers{1, 0, 1, 1});
  ASSERT_EQ(nuq_graph_vxm_internal(y, nullptr, 0, NUQ_GRAPH_PLUS_TIMES_INT32, q, m, nullptr, 0, 0), 0);
  const numbers all = numbers_of(i32, y->indices, y->nnz);
  nuq_graph_vector_set_sparse_internal(mask, 300, 4, at.data(), i64, set.data(), fp32);
  for (uint32_t complemented : {0, 4}) {
    nuq_graph_descriptor words{0, complemented, 0, 0, 0, 0};
    ASSERT_EQ(nuq_graph_vxm_internal(y, mask, 0, NUQ_GRAPH_PLUS_TIMES_INT32, q, m, &words, 0, 0), 0);
    numbers expected(all);
    // A row is dropped when its being let through equals the complement flag. Row 100 is listed in
    // the mask with the value 0, so it goes in the plain case and stays, if the product has it, in
    // the complemented one.
    std::erase_if(expected, [&](int64_t row) { return (row == 1 || row == 150 || row == 299) == (complemented != 0); });
    EXPECT_EQ(numbers_of(i32, y->indices, y->nnz), expected);
  }
  mask->length = 299;
  EXPECT_EQ(nuq_graph_vxm_internal(y, mask, 0, NUQ_GRAPH_PLUS_TIMES_INT32, q, m, nullptr, 0, 0), 3);
}

// The record keeps narrow copies of wide indices, which callers' vectors needn't fit.
TEST_F(sparse_driver, PreparationsKeepWideIndicesUsable) {
  typed_array wide(i64, a.index), at(i64, numbers{0});
  nuq_graph_vector_set_sparse_internal(q, 300, 1, at.data(), i64, zero.data(), i32);
  const auto columns = [&] {
    uint32_t type = 0;
    nuq_graph_matrix_get_csc_internal(m, nullptr, nullptr, nullptr, nullptr, nullptr, &type, nullptr, nullptr);
    EXPECT_EQ(type, i64);
  };
  for (bool turns : {false, true}) {
    nuq_graph_matrix_set_csr_internal(m, 300, 300, ptr.data(), i32, wide.data(), i64, val.data(), i32);
    ASSERT_EQ(nuq_graph_optimize_mxv_internal(m), 0);
    turns ? void(nuq_graph_transpose_internal(m, nullptr, 0, m, nullptr)) : columns();
    // x has 64-bit indices here, so the matrix must still offer 64-bit ones after its preparation,
    // even when it was transposed in place. The typed function in the next test refuses two
    // different widths.
    EXPECT_EQ(nuq_graph_mxv_internal(y, nullptr, 0, NUQ_GRAPH_PLUS_TIMES_INT32, m, q, nullptr, 0, 0), 0);
    EXPECT_EQ(nuq_graph_vxm_internal(y, nullptr, 0, NUQ_GRAPH_PLUS_TIMES_INT32, q, m, nullptr, 0, 0), 0);
    nuq_graph_matrix_set_to_default_thr(m, 0);
  }
}

TEST_F(sparse_driver, FailuresLeaveYAsItWas) {
  EXPECT_EQ(nuq_graph_mxv_internal(y, nullptr, 0, NUQ_GRAPH_PLUS_SECOND_FP32, m, q, nullptr, 0, 0), 5);  // dense x only
  EXPECT_EQ(nuq_graph_mxspv_plus_times_int32_thr(y, nullptr, 1, m, q, nullptr, 0, 0), 5);
  // Only the label changes while the array stays 32-bit, so the product has to refuse before it
  // reads an index by the wrong width.
  q->index_type = i64;
  ASSERT_EQ(nuq_graph_mxspv_plus_times_int32_thr(y, nullptr, 0, m, q, nullptr, 0, 0), 5);  // indices of two widths
  q->index_type = i32;
  with_each_allocation_failing([&] {
    const with_threads count(3);
    // Either the product succeeds and y has entries, or y is as unset as at the start, with no
    // length and neither array.
    if (nuq_graph_mxspv_plus_times_int32_thr(y, nullptr, 0, m, q, nullptr, 0, 0) == 0)
      EXPECT_GT(y->nnz, 0);
    else
      EXPECT_TRUE(y->length == 0 && !y->values && !y->indices);
  });
  // Without entries the matrix gives a vector without entries.
  nuq_graph_matrix_set_to_default_thr(m, 0);
  // The sizes are written into the record itself, which gives a matrix with dimensions but no
  // arrays.
  m->nrows = m->ncols = 300;
  EXPECT_EQ(nuq_graph_mxspv_plus_times_int32_thr(y, nullptr, 0, m, q, nullptr, 0, 0), 0);
  EXPECT_TRUE(y->format == 1 && y->length == 300 && y->nnz == 0);
}

}  // namespace
}  // namespace nuq::test
