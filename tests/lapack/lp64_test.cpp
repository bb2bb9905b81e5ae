/*
 * Checks the LAPACK entry points that take 32-bit integers. Factorizations and row exchanges are
 * compared with the drivers that take index_t, which must give equal matrices and the same pivots.
 * The remaining tests pass small arrays worked out by hand and look at info, at the reports, and
 * at what a refused call leaves untouched.
 */
#include <nuq/lapack.h>

#include <numeric>

#include "lapack/drivers.hpp"
#include "support/guarded.hpp"
#include "support/matrix.hpp"
#include "support/reports.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

using narrow = std::int32_t;

// Puts the four element types behind one name, so that a typed test can call it with its own
// matrices.
constexpr driver::family<nuq_lapack_lp64_sgetrf, nuq_lapack_lp64_dgetrf, nuq_lapack_lp64_cgetrf, nuq_lapack_lp64_zgetrf> getrf;
constexpr driver::family<nuq_lapack_lp64_slaswp, nuq_lapack_lp64_dlaswp, nuq_lapack_lp64_claswp, nuq_lapack_lp64_zlaswp> laswp;

template <class T>
struct Lp64 : testing::Test {};
TYPED_TEST_SUITE(Lp64, all_types);

TYPED_TEST(Lp64, FactorizesAndReturnsPivotsOfItsOwnWidth) {
  const matrix<TypeParam> a(3, 5, 1);
  matrix<TypeParam> with_narrow = a, with_wide = a;
  const narrow m = 3, n = 5, ld = static_cast<narrow>(*a.ld());
  // One element more than the 3 pivots of a 3 by 5 matrix. It must still be -1 afterwards.
  std::vector<narrow> ipiv(4, -1);
  std::vector<index_t> wide_ipiv(3);
  narrow info = -1;
  index_t wide_info;
  getrf(&m, &n, with_narrow.data(), &ld, ipiv.data(), &info);
  driver::getrf(a.rows(), a.columns(), with_wide.data(), a.ld(), wide_ipiv.data(), &wide_info);
  EXPECT_EQ(with_narrow, with_wide);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(ipiv, (std::vector<narrow>{narrow(wide_ipiv[0]), narrow(wide_ipiv[1]), narrow(wide_ipiv[2]), -1}));
}

// More rows than are widened at once, and pivots that end where memory ends.
TYPED_TEST(Lp64, ExchangesRowsWithinThePivotsThatItMayRead) {
  const narrow n = 3, rows = 2500, k1 = 101, k2 = 2400;
  for (const narrow incx : {1, -1, 2, -3}) {
    SCOPED_TRACE(incx);
    // The last pivot read lies |incx| elements further for each row after k1: 2400 elements for a
    // step of 1, 101 + 2299 * 2 = 4699 for 2.
    const index_t used = k1 + (k2 - k1) * std::abs(incx);
    const guarded<narrow> ipiv(used);
    std::vector<index_t> wide_ipiv(used);
    // Spreads the pivots over the valid rows 1 to 2500: i = 1 gives 7919 % 2500 + 1 = 420.
    for (index_t i = 0; i < used; ++i) wide_ipiv[i] = ipiv.data()[i] = static_cast<narrow>((i * 7919) % rows + 1);
    matrix<TypeParam> a(rows, n, 1), expected = a;
    const narrow ld = static_cast<narrow>(*a.ld());
    const index_t wide_k1 = k1, wide_k2 = k2, wide_incx = incx;
    laswp(&n, a.data(), &ld, &k1, &k2, ipiv.data(), &incx);
    driver::laswp(expected.columns(), expected.data(), expected.ld(), &wide_k1, &wide_k2, wide_ipiv.data(), &wide_incx);
    EXPECT_EQ(a, expected);
  }
}

TEST(Lp64, AWrongPivotIsReportedOnce) {
  const with_reports reports;
  const narrow n = 1, rows = 3000, k1 = 1, incx = 1;
  std::vector<narrow> ipiv(rows, rows);
  // Two zeros far apart must still make a single report, which names the pivots as argument 6.
  ipiv[5] = ipiv[2000] = 0;
  std::vector<double> a(rows);
  nuq_lapack_lp64_dlaswp(&n, a.data(), &rows, &k1, &rows, ipiv.data(), &incx);
  EXPECT_EQ(reports.take(), "DLASWP 6;");
}

TEST(Lp64, ErrorsComeBackInInfo) {
  const with_reports reports;
  const narrow one = 1, two = 2, negative = -1;
  std::vector<double> singular = {1, 1, 1, 1};
  const std::vector<double> before = singular;
  narrow ipiv[2] = {-7, -7}, info;

  nuq_lapack_lp64_dgetrf(&two, &negative, singular.data(), &two, ipiv, &info);
  EXPECT_EQ(info, -2);
  nuq_lapack_lp64_dgetrf(&two, &two, singular.data(), &one, ipiv, &info);
  EXPECT_EQ(info, -4);
  EXPECT_EQ(ipiv[0], -7);
  EXPECT_EQ(reports.take(), "DGETRF 2;DGETRF 4;");
  {
    // A failed allocation must show as -100 before the matrix or the pivots are written. The last
    // dgetrf call needs the matrix whole.
    const with<std::int64_t> no_memory(controls().fail_allocation, 1);
    nuq_lapack_lp64_dgetrf(&two, &two, singular.data(), &two, ipiv, &info);
  }
  EXPECT_EQ(info, -100);
  EXPECT_EQ(singular, before);
  EXPECT_EQ(ipiv[0], -7);
  nuq_lapack_lp64_dgetrf(&two, &two, singular.data(), &two, ipiv, &info);
  // Eliminating the first column leaves 1 - 1 * 1 = 0 as the second pivot.
  EXPECT_EQ(info, 2);

  for (auto* const potrf : {nuq_lapack_lp64_dpotrf, nuq_lapack_lp64_xdpotrf}) {
    std::vector<double> indefinite = {4, 2, 2, -1};
    potrf("L", &two, indefinite.data(), &two, &info);
    // The first column becomes 2 and 1, which leaves -1 - 1 * 1 = -2 under the second root.
    EXPECT_EQ(info, 2);
    EXPECT_EQ(indefinite[0], 2);
    potrf("L", &two, indefinite.data(), &one, &info);
    EXPECT_EQ(info, -4);
  }
}

TEST(Lp64, ComplexHelpers) {
  const narrow n = 2, one = 1, backwards = -1;
  const cdouble i(0, 1), alpha = 1;
  std::vector<cdouble> x = {1. + i, 2. - i}, a = {4, -2. * i, 2. * i, 5};
  narrow info = -1;
  nuq_lapack_lp64_zpotf2("U", &n, a.data(), &n, &info);
  EXPECT_EQ(info, 0);
  // The factor has i above the diagonal and the root of 5 - 1 = 4 below it. The element -2i lies
  // outside the upper triangle and stays.
  EXPECT_EQ(a, (std::vector<cdouble>{2, -2. * i, i, 2}));
  nuq_lapack_lp64_zlacgv(&n, x.data(), &backwards);
  EXPECT_EQ(x, (std::vector<cdouble>{1. - i, 2. + i}));
  nuq_lapack_lp64_zsyr("L", &n, &alpha, x.data(), &one, a.data(), &n, 1);
  // Adds x times its transpose without conjugating, so the diagonal turns complex: 2 + (1 - i)^2 =
  // 2 - 2i.
  EXPECT_EQ(a, (std::vector<cdouble>{2. - 2. * i, 3. - 3. * i, i, 5. + 4. * i}));

  const cdouble corner = 2, beside = 1. * i;
  double large, small, cosine;
  cdouble sine;
  nuq_lapack_lp64_zlaev2(&corner, &beside, &corner, &large, &small, &cosine, &sine);
  EXPECT_DOUBLE_EQ(large, 3);
  EXPECT_DOUBLE_EQ(small, 1);
}

}  // namespace
}  // namespace nuq::test
