/*
 * Checks xtrsm by building a right-hand side from a chosen X and asking for X back, times alpha.
 * Each shape runs with both sides, both triangles, three forms of transposition and both kinds of
 * diagonal. Entries that the kernel has no business reading are NaN, so one stray read spoils the
 * result.
 */
#include <gtest/gtest.h>

#include <limits>
#include <string>

#include "blas/kernels.hpp"
#include "support/numbers.hpp"

namespace nuq {
namespace {

template <class T>
class TrsmKernel : public testing::Test {};
TYPED_TEST_SUITE(TrsmKernel, test::all_types);

// B is made of a known X, by plain loops. What the triangle leaves out is NaN.
TYPED_TEST(TrsmKernel, FindsTheFactorOfAProduct) {
  using T = TypeParam;
  const T nan = std::numeric_limits<real_of<T>>::quiet_NaN(), alpha = test::make_value<T>(2, 1);
  // For float this is 2^-126 / 32 = 2^-131, whose reciprocal 2^131 is beyond the largest number,
  // just under 2^128. A solver that multiplies by inverted pivots would get infinities.
  const real_of<T> reciprocal_overflows = std::numeric_limits<real_of<T>>::min() / 32;
  struct shape {
    const char* name;
    index_t order, others;
    real_of<T> size = 1;
  };
  for (const shape& s : {shape{"one element", 1, 1},
                         {"one register, not full", 7, 9},
                         {"several registers", 20, 33},
                         {"recursion", 150, 17},
                         {"few right-hand sides", 70, 2},
                         {"smallest numbers", 20, 33, reciprocal_overflows},
                         {"smallest numbers, recursion", 150, 2, reciprocal_overflows}})
    for (const char side : {'L', 'R'})
      for (const char uplo : {'L', 'U'})
        for (const char trans : {'N', 'T', 'C'})
          for (const char diag : {'N', 'U'}) {
            SCOPED_TRACE(s.name + std::string(" ") + side + uplo + trans + diag);
            const index_t lda = s.order + 3, m = side == 'L' ? s.order : s.others, n = side == 'L' ? s.others : s.order,
                          ldb = m + 2;
            auto a = test::fractions<T>(lda * s.order, 1);
            for (index_t j = 0; j < s.order; ++j)
              for (index_t i = 0; i < s.order; ++i) {
                T& element = a[i + j * lda];
                if ((uplo == 'L' ? i < j : i > j) || (i == j && diag == 'U'))
                  element = nan;
                else if (i == j)
                  element += T{3};
                else
                  element /= T(s.order);
                element *= s.size;
              }
            const auto op = [&](index_t i, index_t j) {
              // The indices go back to the stored element first, because uplo names the stored
              // triangle and not that of op(A).
              const index_t row = trans == 'N' ? i : j, column = trans == 'N' ? j : i;
              if (uplo == 'L' ? row < column : row > column) return T{0};
              if (i == j && diag == 'U') return T{1};
              return trans == 'C' ? conjugate(a[row + column * lda]) : a[row + column * lda];
            };
            const auto x = test::fractions<T>(ldb * n, 2);
            auto b = x;
            for (index_t j = 0; j < n; ++j)
              for (index_t i = 0; i < m; ++i) {
                T sum{};
                for (index_t p = 0; p < s.order; ++p)
                  sum += side == 'L' ? op(i, p) * x[p + j * ldb] : x[i + p * ldb] * op(p, j);
                b[i + j * ldb] = sum;
              }
            xtrsm(&side, &uplo, &trans, &diag, &m, &n, &alpha, a.data(), &lda, b.data(), &ldb);
            // Tiny elements are subnormal and have fewer digits, hence the wider tolerance.
            const real_of<T> tolerance = (s.size < 1 ? 1000 : 100) * std::numeric_limits<real_of<T>>::epsilon();
            int wrong = 0;
            for (index_t j = 0; j < n; ++j)
              for (index_t i = 0; i < m; ++i) wrong += !(std::abs(b[i + j * ldb] - alpha * x[i + j * ldb]) < tolerance);
            EXPECT_EQ(wrong, 0);
            EXPECT_EQ(b[m], x[m]) << "behind the column";
          }
}

}  // namespace
}  // namespace nuq
