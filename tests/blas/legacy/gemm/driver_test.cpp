/*
 * Runs driver::gemm on the older kernels for several shapes, processor classes and team sizes,
 * then again while allocations fail, and demands an exact result each time. A gemm_problem is
 * built once per shape and holds the expected C; wrong_elements lets the driver work on a fresh
 * copy, so the runs don't affect each other.
 */
#include <gtest/gtest.h>

#include "blas/drivers.hpp"
#include "tests/blas/gemm/problem.hpp"
#include "tests/support/switches.hpp"
#include "tests/support/teams.hpp"

// Products on kernels of the older interface.
namespace nuq::test {
namespace {

template <class T>
class LegacyDriver : public testing::Test {};
using types = testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(LegacyDriver, types);

TYPED_TEST(LegacyDriver, RightForEveryProcessor) {
  using T = TypeParam;
  const with_kernel_interface older(1);
  const struct {
    const char* name;
    char transa, transb;
    index_t m, n, k;
    double alpha, beta;
  } cases[] = {
      {"small", 'N', 'T', 30, 40, 4, 2, 0},
      {"tall", 'N', 'N', 900, 70, 60, 2, 0},
      {"wide", 'T', 'N', 70, 900, 60, 1, 0.5},
      {"square, packed", 'C', 'N', 450, 430, 410, 2, 0.5},
      {"large enough to share A", 'N', 'C', 1001, 1003, 203, 1, 0},
      {"k = 0 scales C", 'N', 'N', 1200, 150, 0, 2, 0.5},
      {"alpha = 0 scales C", 'N', 'N', 1200, 150, 300, 0, 0},
      {"alpha = 0 and beta = 1 leave C alone", 'N', 'N', 200, 150, 300, 0, 1},
  };
  for (const auto& c : cases) {
    // For complex types alpha gets an imaginary part as large as its real part, so 2 becomes 2 +
    // 2i, while beta stays real. A beta of 0.5 keeps the results exact, since halves of small
    // whole numbers have no rounding error.
    const gemm_problem<T> problem(c.transa, c.transb, c.m, c.n, c.k, make_value<T>(c.alpha, c.alpha), make_value<T>(c.beta, 0));
    for (const int cpu_class : {3, 4, 5, 7}) {
      SCOPED_TRACE(testing::Message() << c.name << ", class " << cpu_class);
      const with_cpu_class cpu(cpu_class);
      in_every_team([&] { EXPECT_EQ(problem.wrong_elements(driver::gemm), 0); });
      const with_threads eight(8);
      // Counted only after the runs above, so that memory the driver keeps from them isn't taken
      // for a leak.
      const std::int64_t blocks = controls().allocations;
      with_each_allocation_failing([&] { EXPECT_EQ(problem.wrong_elements(driver::gemm), 0); });
      EXPECT_EQ(controls().allocations, blocks) << "leak";
    }
  }
}

}  // namespace
}  // namespace nuq::test
