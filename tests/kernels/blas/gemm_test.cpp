/*
 * Checks xgemm against the reference held by gemm_problem for every pair of transposition letters,
 * over several shapes and two CPU classes. Each product runs inside with_each_allocation_failing
 * and must still have no wrong element.
 */
#include <gtest/gtest.h>

#include "blas/kernels.hpp"
#include "support/switches.hpp"
#include "tests/blas/gemm/problem.hpp"

// The plain product, large enough to run in strips.
namespace nuq::test {
namespace {

template <class T>
class GemmKernel : public testing::Test {};
TYPED_TEST_SUITE(GemmKernel, all_types);

TYPED_TEST(GemmKernel, AgreesWithTheUnthreadedBlas) {
  using T = TypeParam;
  const struct {
    const char* name;
    index_t m, n, k;
  } cases[] = {
      {"A read in place, a few rows more than whole strips", 197, 47, 130},
      {"less than one strip of rows", 5, 403, 520},
      {"several blocks of everything", 301, 1409, 500},
      {"few columns and a long depth", 67, 3, 5501},
      {"shallow", 901, 399, 3},
  };
  for (const int cpu_class : {5, 7}) {
    const with_cpu_class cpu(cpu_class);
    for (const auto& c : cases)
      for (const char transa : {'N', 'T', 'C'})
        for (const char transb : {'N', 'T', 'C'}) {
          SCOPED_TRACE(testing::Message() << c.name << ' ' << transa << transb << ", class " << cpu_class);
          // Letters choose beta: 'N' for A gives 0, otherwise 'N' for B gives 1, and the remaining
          // pairs give 0.5 with a second part of 1, so 'T' with 'C' has beta (0.5, 1).
          const double beta = transa == 'N' ? 0 : transb == 'N' ? 1 : 0.5;
          const gemm_problem<T> problem(transa, transb, c.m, c.n, c.k, make_value<T>(2, 1), make_value<T>(beta, beta == 0.5));
          with_each_allocation_failing([&] { EXPECT_EQ(problem.wrong_elements(xgemm), 0); });
        }
  }
}

}  // namespace
}  // namespace nuq::test
