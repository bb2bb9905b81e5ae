/*
 * Checks how the partial results of a split along k are summed into C. One test repeats the
 * additions in the expected order and compares exactly, so that a different grouping shows in the
 * last bits; the other fills C with NaN to prove that a zero beta ignores it.
 */
#include "blas/gemm/engine/reduce.hpp"

#include <gtest/gtest.h>

#include <limits>

#include "tests/support/numbers.hpp"

namespace nuq::test {
namespace {

// The sums' order is what keeps a split of k from changing its rounding.
TEST(Reduce, AddsInAFixedOrder) {
  constexpr index_t rows = 150, ld = 160, columns = 3, stride = ld * columns;
  const std::vector<double> p = fractions<double>(stride * 18, 1);
  const auto expected = [&](index_t count, index_t at) {
    const auto part = [&](index_t i) { return p[i * stride + at]; };
    double sum = part(0);
    index_t next = 1;
    if (count == 9) {
      sum = (((part(0) + part(1)) + part(3)) + (part(5) + part(7))) + ((part(2) + part(4)) + (part(6) + part(8)));
      next = 9;
    } else if (count == 18) {
      // With 18 parts, part i is first joined with part i + 8. Part 0 stands outside the pairs, so
      // parts 0 to 16 are used up and part 17 is added last.
      const auto pair = [&](index_t i) { return part(i) + part(i + 8); };
      sum = (((part(0) + part(1)) + part(9)) + pair(3) + (pair(5) + pair(7))) + ((pair(2) + pair(4)) + (pair(6) + pair(8)));
      next = 17;
    }
    for (; next < count; ++next) sum += part(next);
    return sum;
  };
  for (const index_t count : {1, 8, 9, 18}) {
    std::vector<double> c(rows * columns, 0.25);
    add_partial_results(rows, {1, 2}, c.data(), rows, {p.data(), ld, stride, count});
    for (index_t j = 0; j < columns; ++j) {
      for (index_t i = 0; i < rows; ++i) {
        // Column 0 lies outside the requested columns and must keep its 0.25.
        ASSERT_EQ(c[i + j * rows], j == 0 ? 0.25 : expected(count, i + j * ld) + 0.25) << count << " parts, row " << i;
      }
    }
  }
}

TEST(Reduce, BetaZeroDoesNotReadC) {
  const float part = 3;
  float c = std::numeric_limits<float>::quiet_NaN();
  // Negative zero must count as zero too, since multiplying the NaN by it would leave NaN.
  scale_and_add_partial_results(1, {0, 1}, -0.0f, &c, 1, {&part, 1, 1, 1});
  EXPECT_EQ(c, 3);
  scale_and_add_partial_results(1, {0, 1}, 0.5f, &c, 1, {&part, 1, 1, 1});
  EXPECT_EQ(c, 4.5f);
}

}  // namespace
}  // namespace nuq::test
