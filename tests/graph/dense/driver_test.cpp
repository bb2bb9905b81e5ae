// Products with a dense vector as callers make them: what becomes of y, whichever half the matrix has.

#include <gtest/gtest.h>

#include <limits>
#include <numeric>

#include "graph/arrays.hpp"
#include "graph/record.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

using std::int32_t;
using std::int64_t;
using std::uint32_t;
using numbers = std::vector<int64_t>;

constexpr uint32_t i32 = 1, fp32 = 3;
constexpr int32_t unreached = std::numeric_limits<int32_t>::max();

// Records of a matrix, given by rows or by columns, and of x and y.
struct dense_driver : testing::Test {
  dense_driver() {
    nuq_graph_matrix_create_internal(&m);
    nuq_graph_vector_create_internal(&x);
    nuq_graph_vector_create_internal(&y);
  }
  ~dense_driver() override {
    nuq_graph_matrix_destroy_internal(&m);
    nuq_graph_vector_destroy_internal(&x);
    nuq_graph_vector_destroy_internal(&y);
    EXPECT_EQ(controls().allocations, before);
  }
  // A x with rows given, or x A, for which the same arrays are the columns of the transpose.
  nuq_graph_status multiply(bool by_columns, uint32_t semiring, uint32_t accumulator = 0) {
    return by_columns ? nuq_graph_vxm_internal(y, nullptr, accumulator, semiring, x, m, nullptr, 0, 0)
                      : nuq_graph_mxv_internal(y, nullptr, accumulator, semiring, m, x, nullptr, 0, 0);
  }
  void set(const sparse_lines& lines, uint32_t type) {
    a = lines;
    ptr = typed_array(2, a.pointer), idx = typed_array(1, a.index), val = typed_array(type, a.value);
    x_values = typed_array(type, numbers(a.lines, 2));
    nuq_graph_matrix_set_to_default_thr(m, 0);
    nuq_graph_matrix_set_csr_internal(m, a.lines, a.positions, ptr.data(), 2, idx.data(), 1, val.data(), type);
    nuq_graph_vector_set_dense_internal(x, a.lines, x_values.data(), type);
  }
  // Twice each row's sum, and -1 for rows without entries.
  numbers expected(bool by_columns) const {
    numbers sums(a.lines, -1);
    for (int64_t line = 0; line < a.lines; ++line)
      for (int64_t j = a.pointer[line]; j < a.pointer[line + 1]; ++j) {
        int64_t& sum = sums[by_columns ? a.index[j] : line];
        sum = std::max<int64_t>(sum, 0) + 2 * a.value[j];
      }
    return sums;
  }
  void expect_sparse(const numbers& sums) {
    EXPECT_EQ(y->format, 1);
    numbers rows, values;
    for (std::size_t row = 0; row < sums.size(); ++row)
      if (sums[row] >= 0) {
        rows.push_back(static_cast<int64_t>(row));
        values.push_back(sums[row]);
      }
    ASSERT_EQ(y->nnz, static_cast<int64_t>(rows.size()));
    EXPECT_EQ(numbers_of(y->index_type, y->indices, y->nnz), rows);
    EXPECT_EQ(numbers_of(y->value_type, y->values, y->nnz), values);
  }

  int64_t before = controls().allocations;
  sparse_lines a{40, 40, 1};
  typed_array ptr{1, a.pointer}, idx{1, a.index}, val{1, a.value}, x_values{1, a.value};
  nuq_graph_matrix_t m = nullptr;
  nuq_graph_vector_t x = nullptr, y = nullptr;
};

TEST_F(dense_driver, ARowWithoutEntriesMakesTheResultSparse) {
  set(sparse_lines(40, 40, 1), fp32);
  for (bool by_columns : {false, true}) {
    SCOPED_TRACE(by_columns ? "by columns" : "by rows");
    for (bool prepared : {false, true}) {
      if (prepared) {
        const with_threads other(3);  // the partition kept is for another number of threads
        ASSERT_EQ(nuq_graph_optimize_mxv_internal(m), 0);
      }
      for (int threads : {1, 3, 8}) {
        const with_threads count(threads);
        nuq_graph_vector_set_to_default_thr(y, 0);
        ASSERT_EQ(multiply(by_columns, NUQ_GRAPH_PLUS_TIMES_FP32), 0);
        expect_sparse(expected(by_columns));
      }
    }
    // Into an array of the caller's, and into the one that x has.
    typed_array own(fp32, numbers(40, 7));
    for (nuq_graph_vector_t target : {y, x}) {
      nuq_graph_vector_set_to_default_thr(y, 0);
      nuq_graph_vector_set_dense_internal(y, 40, target == x ? x_values.data() : own.data(), fp32);
      ASSERT_EQ(multiply(by_columns, NUQ_GRAPH_PLUS_TIMES_FP32), 0);
      expect_sparse(expected(by_columns));
      EXPECT_EQ(multiply(by_columns, NUQ_GRAPH_PLUS_TIMES_FP32), 3);  // it isn't dense any more
    }
    set(a, fp32);
  }
}

TEST_F(dense_driver, FullRowsGiveADenseResult) {
  sparse_lines full(30, 30, 2);
  full.pointer = {0}, full.index.clear();
  for (int64_t line = 0; line < 30; ++line) {
    for (int64_t k = 0; k < 3; ++k) full.index.push_back((line + 7 * k) % 30);
    full.pointer.push_back(static_cast<int64_t>(full.index.size()));
  }
  full.value.assign(90, 3);
  set(full, i32);
  for (bool by_columns : {false, true}) {
    for (int call = 0; call < 2; ++call) {  // into a new array, then into y's own
      ASSERT_EQ(multiply(by_columns, NUQ_GRAPH_PLUS_TIMES_INT32), 0);
      ASSERT_EQ(y->format, 0);
      EXPECT_EQ(numbers_of(i32, y->values, 30), numbers(30, 18));
    }
    with_each_allocation_failing([&] {
      const with_threads count(4);
      typed_array held(i32, numbers(30, 5));
      nuq_graph_vector_set_dense_internal(y, 30, held.data(), i32);
      const bool done = multiply(by_columns, NUQ_GRAPH_PLUS_TIMES_INT32) == 0;
      EXPECT_EQ(numbers_of(i32, held.data(), 30), numbers(30, done ? 18 : 5));
      nuq_graph_vector_set_to_default_thr(y, 0);
    });
  }
}

// Distances in a graph of which a third of the vertices have no edges: two vectors in turn, and y keeps what it knows.
TEST_F(dense_driver, ShortestPathsRunToTheEnd) {
  set(sparse_lines(300, 300, 3), i32);
  numbers distance(300, unreached);
  distance[0] = 0;
  for (bool changed = true; std::exchange(changed, false);)
    for (int64_t from = 0; from < 300; ++from)
      for (int64_t j = a.pointer[from]; distance[from] != unreached && j < a.pointer[from + 1]; ++j)
        if (distance[from] + a.value[j] < distance[a.index[j]]) {
          distance[a.index[j]] = distance[from] + a.value[j];
          changed = true;
        }
  for (int granted : {1, 3, 8}) {
    const with_threads count(8);
    const with_granted cap(granted);
    numbers start(300, unreached);
    start[0] = 0;
    typed_array now(i32, start), next(i32, start);
    for (int step = 0; step < 300; ++step) {
      nuq_graph_vector_set_dense_internal(x, 300, now.data(), i32);
      nuq_graph_vector_set_dense_internal(y, 300, next.data(), i32);
      ASSERT_EQ(multiply(true, NUQ_GRAPH_MIN_PLUS_INT32, NUQ_GRAPH_KEEP_LESS), 0);
      ASSERT_EQ(y->format, 0);
      std::swap(now, next);
    }
    EXPECT_EQ(numbers_of(i32, now.data(), 300), distance);
  }
}

TEST_F(dense_driver, AMissingBlockLeavesYAsItWas) {
  set(sparse_lines(40, 40, 4), fp32);
  for (bool by_columns : {false, true})
    with_each_allocation_failing([&] {
      const with_threads count(4);
      nuq_graph_vector_set_to_default_thr(y, 0);
      const int64_t held = controls().allocations;
      const nuq_graph_status status = multiply(by_columns, NUQ_GRAPH_PLUS_TIMES_FP32);
      if (status == 0) return expect_sparse(expected(by_columns));
      EXPECT_TRUE(status == 2 || status == 4);
      EXPECT_TRUE(y->length == 0 && !y->values && !y->indices);
      EXPECT_LE(controls().allocations, held + 1);  // the row pointers stay with the matrix
    });
}

TEST_F(dense_driver, AnswersWhatItCantMultiply) {
  set(sparse_lines(40, 40, 5), fp32);
  typed_array own(fp32, numbers(40, 7)), whole(i32, numbers(40, 7));
  const auto fill = [&](uint32_t type) {
    nuq_graph_vector_set_to_default_thr(y, 0);
    nuq_graph_vector_set_dense_internal(y, 40, type == fp32 ? own.data() : whole.data(), type);
  };
  EXPECT_EQ(multiply(false, NUQ_GRAPH_MIN_PLUS_INT32), 5);  // not over fp32 values
  fill(fp32);
  EXPECT_EQ(multiply(false, NUQ_GRAPH_PLUS_TIMES_FP32, 2), 5);
  EXPECT_EQ(multiply(true, NUQ_GRAPH_PLUS_TIMES_FP32, 2), 5);
  nuq_graph_vector_set_dense_internal(x, 40, whole.data(), i32);
  EXPECT_EQ(multiply(false, NUQ_GRAPH_PLUS_TIMES_FP32), 5);                // values of two types
  EXPECT_EQ(multiply(true, NUQ_GRAPH_PLUS_FIRST_FP32, NUQ_GRAPH_ADD), 0);  // which nobody reads here
  EXPECT_EQ(numbers_of(fp32, y->values, 40)[1], 7);

  // A matrix without entries gives a vector without entries.
  nuq_graph_matrix_set_to_default_thr(m, 0);
  m->nrows = m->ncols = 40;
  nuq_graph_vector_set_to_default_thr(y, 0);
  EXPECT_EQ(multiply(false, NUQ_GRAPH_PLUS_TIMES_INT32), 0);
  EXPECT_TRUE(y->format == 1 && y->length == 40 && y->nnz == 0);
}

}  // namespace
}  // namespace nuq::test
