/*
 * Compares the matrix-vector drivers for bfloat16 and for 8-bit integers with a single call of
 * their kernel. expect_same obtains the kernel's answer once, then repeats the driver from the
 * same starting vector in every team and with failing allocations. The cases are shaped so that
 * either the elements of y or the sums behind them are worth dividing.
 */
#include <gtest/gtest.h>

#include "tests/blas/low_precision/problem.hpp"
#include "tests/support/switches.hpp"
#include "tests/support/teams.hpp"

// However the work is split, the drivers answer what one call of the kernel answers.
namespace nuq::test {
namespace {

struct gemv_case {
  const char* name;
  char trans;
  index_t m, n, incx, incy;
  float alpha, beta;
};

template <class Y, class Driver, class Kernel>
void expect_same(index_t length, const Driver& driver, const Kernel& kernel) {
  std::vector<Y> before(length), expected;
  // Known values in all places, so that a write between the elements of y or behind them shows up
  // in the comparison.
  for (index_t i = 0; i < length; ++i) before[i] = static_cast<Y>(i % 100);
  // The assignment copies the starting values first, and the kernel then updates the copy in
  // place.
  kernel((expected = before).data());
  const auto check = [&] {
    std::vector<Y> y = before;
    driver(y.data());
    // There is no tolerance, even for float, so the inputs must give sums that do not depend on
    // the order of adding.
    EXPECT_EQ(y, expected);
  };
  in_every_team(check);
  const with_threads four(4);
  with_each_allocation_failing(check);
}

TEST(LowPrecisionGemv, Bfloat16) {
  // In the last case incy is 0, so all 130 results land in y[0], and the driver must leave there
  // what the kernel leaves.
  for (const gemv_case& g : {gemv_case{"sums in parts", 'N', 330, 470, 2, 3, 2, 1},
                             {"a tall matrix", 'N', 50000, 2, 1, 1, 1, 0},
                             {"elements in parts", 'T', 470, 330, 1, 2, 1, 3},
                             {"no columns", 'N', 100, 0, 1, 1, 1, 2},
                             {"every result at one place", 'T', 3, 130, 1, 0, 1, 0}}) {
    SCOPED_TRACE(g.name);
    const index_t lda = g.m + 1;
    // One column more than needed keeps the matrix from being empty when there are no columns. The
    // longest x takes 469 * 2 + 1 = 939 of the 1000 elements.
    const auto a = random_elements<std::uint16_t>(lda * (g.n + 1), 7, 1), x = random_elements<std::uint16_t>(1000, 7, 2);
    expect_same<float>(
        50000,
        [&](float* y) {
          nuq_blas_gemv_bf16bf16f32(&g.trans, &g.m, &g.n, &g.alpha, a.data(), &lda, x.data(), &g.incx, &g.beta, y, &g.incy);
        },
        [&](float* y) {
          // The final 1 is the length of the option string, which the drivers do not take.
          nuq_blas_xgemv_bf16bf16f32(&g.trans, &g.m, &g.n, &g.alpha, a.data(), &lda, x.data(), &g.incx, &g.beta, y, &g.incy, 1);
        });
  }
}

TEST(LowPrecisionGemv, Integers) {
  const std::int8_t ao = 3, bo = -100;
  const auto co = random_elements<std::int32_t>(1000, 1000, 3);
  // Parts of a sum must be added before scaling: with 0.3, two parts of 5 rounded separately give
  // 2 + 2 = 4, but their sum of 10 gives 3.
  for (const gemv_case& g : {gemv_case{"elements in parts", 'T', 500, 600, 1, 1, 1, 1},
                             {"sums in parts, rounded once", 'T', 10, 20001, 3, 2, 0.3F, 0.7F},
                             {"both in parts, longer than 32 bits hold sums of", 'T', 130, 50000, 1, 1, 1, 1},
                             {"matrix as stored", 'N', 300, 600, 1, 1, 1, 0}}) {
    const index_t lda = std::max(g.m, g.n);
    // Here m is the length of y and n that of x whatever the letter, so a transposed matrix is
    // stored as m columns of n elements. The larger of the two is a valid leading dimension for
    // both forms.
    const auto a = random_elements<std::int8_t>(lda * (g.trans == 'T' ? g.m : g.n), 127, 1);
    const auto x = random_elements<std::int8_t>(g.n * g.incx, 127, 2);
    // Both values of the flag are combined with one offset for all results, 'F', and with the two
    // letters for separate ones.
    for (const index_t swapped : {0, 1})
      for (const char offsetc : {'F', 'R', 'C'}) {
        SCOPED_TRACE(g.name + std::string(swapped ? ", swapped " : ", ") + offsetc);
        expect_same<std::int32_t>(
            1000,
            [&](std::int32_t* y) {
              nuq_blas_gemv_s8u8s32(&g.trans, &offsetc, &g.m, &g.n, &g.alpha, a.data(), &lda, &ao, x.data(), &g.incx, &bo,
                                    &g.beta, y, &g.incy, co.data(), swapped);
            },
            [&](std::int32_t* y) {
              nuq_blas_xgemv_s8u8s32(&g.trans, &offsetc, &g.m, &g.n, &g.alpha, a.data(), &lda, &ao, x.data(), &g.incx, &bo,
                                     &g.beta, y, &g.incy, co.data(), swapped, 1, 1);
            });
      }
  }
}

}  // namespace
}  // namespace nuq::test
