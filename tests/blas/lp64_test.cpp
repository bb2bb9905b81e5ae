/*
 * Checks BLAS functions that take 32-bit integers: daxpy against its twin with index_t, and
 * idamax, dgemv and zher against results worked out by hand. Steps, letters and scalars go in by
 * address, so a value passed on wrongly shows in the numbers.
 */
#include <nuq/blas.h>

#include "support/matrix.hpp"
#include "support/strided.hpp"

namespace nuq::test {
namespace {

TEST(Lp64, NegativeStepsStayNegative) {
  const int32_t n = 9, forwards = 1, backwards = -2;
  const index_t wide_n = n, wide_forwards = 1, wide_backwards = -2;
  const std::vector<double> x = whole_numbers<double>(n, 1);
  std::vector<double> narrow(2 * n), wide(2 * n);
  const double alpha = 2;
  nuq_blas_lp64_daxpy(&n, &alpha, x.data(), &forwards, narrow.data(), &backwards);
  nuq_blas_daxpy(&wide_n, &alpha, x.data(), &wide_forwards, wide.data(), &wide_backwards);
  EXPECT_EQ(narrow, wide);
  // Widened without its sign, -2 would become 4294967294. With it, y runs from element 16 down to
  // 0, which takes twice the last x.
  EXPECT_NE(narrow[0], 0);
}

TEST(Lp64, ReturnsAnIndexOfItsOwnWidth) {
  const std::vector<double> x = {1, -2, 9, 4, 9};
  const int32_t n = x.size(), one = 1;
  static_assert(std::is_same_v<decltype(nuq_blas_lp64_idamax(&n, x.data(), &one)), int32_t>);
  // Counted from 1, and the first of the two 9s wins.
  EXPECT_EQ(nuq_blas_lp64_idamax(&n, x.data(), &one), 3);
}

TEST(Lp64, PassesLettersAndScalarsOn) {
  const int32_t n = 3, one = 1;
  const std::vector<double> a = {1, 2, 3, 4, 5, 6, 7, 8, 9}, x = {1, 10, 100};
  const double alpha = 2, beta = -1;
  std::vector<double> y = {1, 2, 3};
  nuq_blas_lp64_dgemv("T", &n, &n, &alpha, a.data(), &n, x.data(), &one, &beta, y.data(), &one, 1);
  // Column 0 gives 2 * (1 + 20 + 300) - 1 = 641; row 0 would give 1481.
  EXPECT_EQ(y, (std::vector<double>{641, 1306, 1971}));
}

// The one family whose kernel stands behind the twin directly.
TEST(Lp64, HermitianUpdate) {
  const int32_t n = 1, one = 1;
  const double alpha = 2;
  const cdouble x(3, 4);
  cdouble a = 1;
  nuq_blas_lp64_zher("U", &n, &alpha, &x, &one, &a, &one, 1);
  // 1 + 2 * (3 * 3 + 4 * 4) = 51, with no imaginary part.
  EXPECT_EQ(a, cdouble(51));
}

}  // namespace
}  // namespace nuq::test
