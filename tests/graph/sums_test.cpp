// Sums of real numbers over a long row keep their digits, whichever way the product takes.

#include <gtest/gtest.h>

#include <numeric>

#include "graph/record.hpp"

namespace nuq::test {
namespace {

using std::int64_t;

// A row of ones, and a vector in which some numbers are so large that a single sum in their precision would miss all that
// follow.
struct long_row : testing::Test {
  static constexpr int64_t n = 400'000;
  long_row() {
    for (int k = 0; k < 8; ++k) numbers[k * (n / 64)] = numbers[k * (n / 8)] = large;  // each thread soon meets one
    std::iota(places.begin(), places.end(), 0);
    std::iota(each.begin(), each.end(), 0);
    nuq_graph_matrix_create_internal(&c);
    for (auto* v : {&x, &y}) nuq_graph_vector_create_internal(v);
    nuq_graph_vector_set_dense_internal(x, n, numbers.data(), NUQ_GRAPH_FP32);
  }
  ~long_row() override {
    nuq_graph_matrix_destroy_internal(&c);
    for (auto* v : {&x, &y}) nuq_graph_vector_destroy_internal(v);
  }
  // The row by rows, or by columns of one entry each.
  nuq_graph_matrix row(bool by_columns) {
    nuq_graph_matrix m{};
    if (by_columns)
      nuq_graph_matrix_set_csc_internal(&m, 1, n, each.data(), 1, zeros.data(), 1, ones.data(), NUQ_GRAPH_FP32);
    else
      nuq_graph_matrix_set_csr_internal(&m, 1, n, ends, 1, places.data(), 1, ones.data(), NUQ_GRAPH_FP32);
    return m;
  }
  static void expect_sum(const void* values) {
    const double exact = 15.0 * large + (n - 15);
    EXPECT_NEAR(*static_cast<const float*>(values) / exact, 1, 1e-3);  // without all the ones: 1.6e-3
  }

  static constexpr float large = 1 << 24;
  std::vector<float> ones = std::vector<float>(n, 1), numbers = ones;
  std::vector<int> places = std::vector<int>(n), each = std::vector<int>(n + 1), zeros = std::vector<int>(n);
  int ends[2] = {0, n};
  nuq_graph_matrix_t c = nullptr;
  nuq_graph_vector_t x = nullptr, y = nullptr;
};

TEST_F(long_row, TimesAVector) {
  for (bool by_columns : {false, true})
    for (bool sparse : {false, true}) {
      if (!by_columns && !sparse) continue;  // eight sums side by side
      SCOPED_TRACE(testing::Message() << "by columns " << by_columns << ", x sparse " << sparse);
      nuq_graph_matrix a = row(by_columns);
      if (sparse) nuq_graph_vector_set_sparse_internal(x, n, n, places.data(), 1, numbers.data(), NUQ_GRAPH_FP32);
      ASSERT_EQ(nuq_graph_mxv_internal(y, nullptr, 0, NUQ_GRAPH_PLUS_TIMES_FP32, &a, x, nullptr, 0, 0), 0);
      expect_sum(y->values);
      nuq_graph_vector_set_to_default_thr(y, 0);
      nuq_graph_vector_set_dense_internal(x, n, numbers.data(), NUQ_GRAPH_FP32);
      nuq_graph_matrix_set_to_default_thr(&a, 0);
    }
}

TEST_F(long_row, TimesAMatrix) {
  nuq_graph_matrix a = row(false), b{}, mask{};
  int one[2] = {0, 1};
  nuq_graph_matrix_set_csr_internal(&b, n, 1, each.data(), 1, zeros.data(), 1, numbers.data(), NUQ_GRAPH_FP32);
  nuq_graph_matrix_set_csr_internal(&mask, 1, 1, one, 1, zeros.data(), 1, ones.data(), NUQ_GRAPH_FP32);
  for (nuq_graph_matrix_t m : {nuq_graph_matrix_t{}, &mask}) {
    ASSERT_EQ(nuq_graph_mxm_internal(c, m, 0, NUQ_GRAPH_PLUS_TIMES_FP32, &a, &b, nullptr, 0, 0), 0);
    expect_sum(c->csr_val);
  }
  for (nuq_graph_matrix* m : {&a, &b, &mask}) nuq_graph_matrix_set_to_default_thr(m, 0);
}

}  // namespace
}  // namespace nuq::test
