/*
 * Tests driver::gemm3m for both complex types against the result gemm_problem expects. Each shape
 * runs under two processor classes, first in every team and then with allocations failing, where
 * the count of allocations must return to its earlier value.
 */
#include <gtest/gtest.h>

#include "blas/drivers.hpp"
#include "tests/blas/gemm/problem.hpp"
#include "tests/support/switches.hpp"
#include "tests/support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
class Gemm3m : public testing::Test {};
using types = testing::Types<cfloat, cdouble>;
TYPED_TEST_SUITE(Gemm3m, types);

TYPED_TEST(Gemm3m, EqualsTheOrdinaryProduct) {
  using T = TypeParam;
  // Declared inside the test because alpha and beta have the tested type. The shapes cover an
  // empty C, each kind of transposition and the scaling of C when alpha is 0.
  const struct {
    const char* name;
    char transa, transb;
    index_t m, n, k;
    T alpha, beta;
  } cases[] = {
      {"nothing", 'N', 'N', 0, 9, 9, 1, 0},
      {"too small for three products", 'N', 'C', 8, 30, 30, T(2, 1), 0},
      {"several blocks of rows and of k", 'N', 'N', 1100, 37, 150, T(2, 1), 0},
      {"transposed, added to C", 'T', 'T', 70, 90, 129, 1, 1},
      {"conjugated, complex beta", 'C', 'N', 70, 90, 40, T(2, 1), T(1, -1)},
      {"conjugated B", 'N', 'C', 90, 1100, 40, T(0, 1), 1},
      {"fewer columns than threads", 'T', 'N', 200, 9, 40, 1, T(0, 1)},
      {"alpha = 0, rows", 'N', 'N', 200, 9, 40, 0, T(1, 1)},
      {"alpha = 0, columns", 'N', 'N', 20, 90, 40, 0, 0},
  };
  for (const auto& c : cases) {
    const gemm_problem<T> problem(c.transa, c.transb, c.m, c.n, c.k, c.alpha, c.beta);
    for (const int cpu_class : {5, 7}) {
      SCOPED_TRACE(testing::Message() << c.name << ", class " << cpu_class);
      const with_cpu_class cpu(cpu_class);
      const auto expect_right = [&] { EXPECT_EQ(problem.wrong_elements(driver::gemm3m), 0); };
      in_every_team(expect_right);
      // Sixteen threads are asked for only under class 5; class 7 gets two.
      const with_threads sixteen(cpu_class == 5 ? 16 : 2);
      // Counted after the ordinary runs, so memory they may keep is not taken for a leak.
      const std::int64_t blocks = controls().allocations;
      with_each_allocation_failing(expect_right);
      EXPECT_EQ(controls().allocations, blocks) << "leak";
    }
  }
}

}  // namespace
}  // namespace nuq::test
