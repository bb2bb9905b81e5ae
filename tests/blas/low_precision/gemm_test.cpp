/*
 * Checks the matrix products of 8-bit integers, 16-bit integers and bfloat16 against results
 * worked out separately for the same problem. One table of cases serves all three types:
 * for_each_case adapts a case to the type, builds the problem with its expected result and hands
 * it to the test. The tests then run the current and the older entry points in many teams, with
 * other kernels and with failing allocations.
 */
#include <gtest/gtest.h>

#include "tests/blas/low_precision/problem.hpp"
#include "tests/support/switches.hpp"
#include "tests/support/teams.hpp"

namespace nuq::test {
namespace {

// Bundles three entry points in one object, so that a problem can call product or older_product
// without knowing its type. The type of the call picks the function at compile time.
template <auto* integer, auto* integer16, auto* bfloat16>
struct entry {
  template <class T>
  void operator()(const low_precision_call<T>& g) const {
    if constexpr (std::is_same_v<T, s8u8s32>)
      integer(g.transa, g.transb, g.offsetc, g.m, g.n, g.k, g.alpha, g.a, g.lda, g.ao, g.b, g.ldb, g.bo, g.beta, g.c, g.ldc,
              g.co);
    else if constexpr (std::is_same_v<T, s16s16s32>)
      integer16(g.transa, g.transb, g.offsetc, g.m, g.n, g.k, g.alpha, g.a, g.lda, g.ao, g.b, g.ldb, g.bo, g.beta, g.c, g.ldc,
                g.co);
    else
      bfloat16(g.transa, g.transb, g.m, g.n, g.k, g.alpha, g.a, g.lda, g.b, g.ldb, g.beta, g.c, g.ldc);
  }
};
constexpr entry<nuq_blas_gemm_s8u8s32, nuq_blas_gemm_s16s16s32, nuq_blas_gemm_bf16bf16f32> product;
constexpr entry<nuq_blas_gemm_s8u8s32_v1, nuq_blas_gemm_s16s16s32_v1, nuq_blas_gemm_bf16bf16f32_v1> older_product;

const product_case cases[] = {
    {"grid, an offset for each row", 'N', 'N', 131, 137, 70, 1, 1, 3, -2, 'C'},
    {"columns, an offset for each column", 'T', 'N', 20, 517, 33, 1, 0, 0, 0, 'R'},
    {"rows", 'N', 'T', 517, 20, 33, 1, 1},
    {"grid of two rows", 'T', 'T', 1601, 20, 9},
    {"halves are rounded away from zero", 'N', 'N', 60, 61, 33, 0.5, 1.5, -1, 4, 'R', 3},
    {"results outside of the range", 'N', 'N', 60, 61, 33, 1, 1, 0, 0, 'F', 32767},
    {"alpha 0", 'N', 'N', 60, 61, 33, 0, 2},
    {"nothing but offsets to add", 'N', 'N', 60, 61, 33, 0, 1, 3, -2, 'C'},
    {"no depth", 'N', 'N', 60, 61, 0, 1, 3, 5, 5, 'C'},
    {"one column", 'T', 'N', 300, 1, 600, 1, 1},
    {"one column of B transposed", 'N', 'T', 300, 1, 600, 2},
    {"one row", 'T', 'N', 1, 300, 600, 1, 1},
    {"one row of A as stored", 'N', 'N', 1, 300, 600},
    {"one element", 'N', 'N', 1, 1, 3},
};

template <class T>
class LowPrecision : public testing::Test {
 protected:
  template <class Body>
  static void for_each_case(const Body& body) {
    // Taken by value because the offsets may be changed below while the table is constant.
    for (product_case p : cases) {
      SCOPED_TRACE(p.name);
      // Must come before the problem is built, or the expected result would include offsets that
      // the bfloat16 call never receives.
      if constexpr (!is_integer_product<T>) p.ao = p.bo = 0;
      product_problem<T> problem(p);
      problem.expect(rounded_once<T>(p));
      body(problem);
    }
  }
};
using types = testing::Types<s8u8s32, s16s16s32, bf16bf16f32>;
TYPED_TEST_SUITE(LowPrecision, types);

TYPED_TEST(LowPrecision, AgreesWithPlainLoops) {
  this->for_each_case([](const auto& problem) {
    in_every_team([&] {
      EXPECT_EQ(problem.wrong_elements(product), 0);
      EXPECT_EQ(problem.wrong_elements(older_product), 0);
    });
    const with_cpu_class avx2(5);
    EXPECT_EQ(problem.wrong_elements(product), 0);
    // The CPU class set above still holds, so this last check combines it with the older
    // interface.
    const with_kernel_interface older(1);
    EXPECT_EQ(problem.wrong_elements(product), 0);
  });
}

TYPED_TEST(LowPrecision, RightWithoutMemory) {
  // Four threads make the drivers ask for the memory that shared work needs, which one thread
  // might never request.
  const with_threads four(4);
  this->for_each_case([](const auto& problem) {
    with_each_allocation_failing([&] { EXPECT_EQ(problem.wrong_elements(product), 0); });
    with_each_allocation_failing([&] { EXPECT_EQ(problem.wrong_elements(older_product), 0); });
  });
}

}  // namespace
}  // namespace nuq::test
