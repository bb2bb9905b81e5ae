/*
 * Solves one small system through many LAPACK routines, each fed with the storage form or the
 * factors it expects, and compares with a solution chosen beforehand. The first test derives the
 * forms from one matrix and its Cholesky factor, computes b from x and runs a list of named
 * solvers on copies of b. The other tests check values returned by functions, equal results when
 * eight threads call at once, and the names in error reports.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <vector>

#include "blas/shared_kernels.hpp"
#include "lapack/kernels.hpp"
#include "platform/core/lapack/routines.hpp"
#include "support/numbers.hpp"
#include "support/reports.hpp"

namespace nuq::test {
namespace {

// About 1.2e-5 in single and 2.2e-14 in double precision, used as an absolute bound on the
// difference.
template <class T>
constexpr real_of<T> tolerance = 100 * std::numeric_limits<real_of<T>>::epsilon();

// b has to be at least as long as a.
template <class T>
real_of<T> largest_difference(const std::vector<T>& a, const std::vector<T>& b) {
  real_of<T> largest = 0;
  for (std::size_t i = 0; i < a.size(); ++i) largest = larger(largest, std::abs(a[i] - b[i]));
  return largest;
}

// Named constants, because the routines take sizes by address.
const index_t n = 5, nrhs = 2, one = 1;

template <class T>
struct Solvers : testing::Test {};
TYPED_TEST_SUITE(Solvers, all_types);

// One matrix, Hermitian, positive definite and tridiagonal, in every form that a solver takes: 4 on the diagonal, 1 beside
// it. A = L L^H = M D M^H with a unit triangle M.
TYPED_TEST(Solvers, AllSolveTheSameSystem) {
  using T = TypeParam;
  using R = real_of<T>;
  // What the loops don't set stays zero, such as second_above: U has entries there only after an
  // exchange of rows, and none happens here.
  std::vector<T> full(n * n), packed, diagonal(n), below(n - 1), unit(n * n), unit_packed, second_above(n - 2), band(2 * n),
      lu(4 * n);
  std::vector<R> real_diagonal(n);
  std::vector<index_t> ipiv(n);
  index_t info = -1;
  for (index_t i = 0; i < n; ++i) full[i + i * n] = 4;
  // Sets the lower triangle alone, which is why the routines are called with L.
  for (index_t i = 0; i < n - 1; ++i) full[i + 1 + i * n] = 1;
  // Copied before xpotrf overwrites full with the factor.
  const std::vector<T> original = full;
  core::xpotrf("L", &n, full.data(), &n, &info);
  ASSERT_EQ(info, 0);
  // In column 0 the pivot is 2 and the element below it 0.5, so D gets 4 and M gets 0.5 / 2 =
  // 0.25. ipiv counts from 1 and says that each row stays in its place.
  for (index_t j = 0; j < n; ++j) {
    const T pivot = full[j + j * n];
    real_diagonal[j] = std::real(pivot * pivot);
    diagonal[j] = unit[j + j * n] = pivot * pivot;
    band[2 * j] = pivot;
    ipiv[j] = j + 1;
    // Band storage of a general matrix: row 0 is room for fill-in, the upper neighbour stands in
    // row 1, the diagonal in row 2, the lower neighbour in row 3.
    lu[2 + 4 * j] = 4;
    lu[1 + 4 * j] = lu[3 + 4 * j] = 1;
    // The last column has nothing below its diagonal, and below has no element for it.
    if (j == n - 1) break;
    band[2 * j + 1] = full[j + 1 + j * n];
    below[j] = unit[j + 1 + j * n] = full[j + 1 + j * n] / pivot;
  }
  // The diagonal above that of U = D M^H, which is A's own again: 4 * 0.25 = 1.
  const std::vector<T> above(n - 1, T{1});
  // The lower triangle column by column, 5 + 4 + 3 + 2 + 1 = 15 elements.
  for (index_t j = 0; j < n; ++j) {
    for (index_t i = j; i < n; ++i) {
      packed.push_back(full[i + j * n]);
      unit_packed.push_back(unit[i + j * n]);
    }
  }

  const std::vector<T> x = fractions<T>(n * nrhs, 1);
  std::vector<T> b(n * nrhs);
  for (index_t i = 0; i < n * nrhs; ++i) {
    // b = A x. The checks of i % n keep the two right-hand sides apart: without them b[5], the
    // first of the second, would take in x[4] of the first.
    b[i] = R{4} * x[i] + (i % n > 0 ? x[i - 1] : T{}) + (i % n < n - 1 ? x[i + 1] : T{});
  }

  struct solver {
    const char* name;
    std::function<void(T* b)> solve;
  };
  // The solvers share ipiv. Those that factor by themselves with pivoting write it anew, and later
  // ones rely on finding 1 to 5 there again. This holds because the diagonal stays above 3.7
  // during elimination, against 1 beside it, so no rows are exchanged.
  std::vector<solver> solvers = {
      {"gbtrs",
       [&](T* b) {
         std::vector<T> ab = lu;
         const index_t ldab = 4;
         core::xgbtrf(&n, &n, &one, &one, ab.data(), &ldab, ipiv.data(), &info);
         core::xgbtrs("N", &n, &one, &one, &nrhs, ab.data(), &ldab, ipiv.data(), b, &n, &info);
       }},
      {"gbts2",
       [&](T* b) {
         std::vector<T> ab = lu;
         const index_t ldab = 4;
         core::gbtf2(&n, &n, &one, &one, ab.data(), &ldab, ipiv.data(), &info);
         core::gbts2("N", &n, &one, &one, &nrhs, ab.data(), &ldab, ipiv.data(), b, &n, &info);
       }},
      {"gttrs",
       [&](T* b) {
         core::xgttrs("N", &n, &nrhs, below.data(), diagonal.data(), above.data(), second_above.data(), ipiv.data(), b, &n,
                      &info);
       }},
      {"pbtrs",
       [&](T* b) {
         const index_t ldab = 2;
         core::xpbtrs("L", &n, &one, &nrhs, band.data(), &ldab, b, &n, &info);
       }},
      {"pptrs",
       [&](T* b) {
         // Starts from the unfactored matrix, as packed holds the factor already.
         std::vector<T> factor(packed.size());
         core::pppack("L", factor.data(), &n, &one, &one, &n, &n, original.data(), &n);
         core::xpptrf("L", &n, factor.data(), &info);
         core::xpptrs("L", &n, &nrhs, factor.data(), b, &n, &info);
       }},
      {"sytrs", [&](T* b) { core::xsytrs("L", &n, &nrhs, unit.data(), &n, ipiv.data(), b, &n, &info); }},
      {"lasyf",
       [&](T* b) {
         // n is also given as the block size, so one call factors all five columns and xsytrs can
         // follow.
         std::vector<T> factor = original, w(n * n);
         index_t columns;
         core::xlasyf("L", &n, &n, &columns, factor.data(), &n, ipiv.data(), w.data(), &n, &info);
         core::xsytrs("L", &n, &nrhs, factor.data(), &n, ipiv.data(), b, &n, &info);
       }},
      {"sptrs", [&](T* b) { core::xsptrs("L", &n, &nrhs, unit_packed.data(), ipiv.data(), b, &n, &info); }},
      {"tptrs",
       [&](T* b) {
         // First L y = b, then L^H x = y; neither step alone solves the system.
         core::xtptrs("L", "N", "N", &n, &nrhs, packed.data(), b, &n, &info);
         core::xtptrs("L", "C", "N", &n, &nrhs, packed.data(), b, &n, &info);
       }},
      {"tbtrs",
       [&](T* b) {
         const index_t ldab = 2;
         core::xtbtrs("L", "N", "N", &n, &one, &nrhs, band.data(), &ldab, b, &n, &info);
         core::xtbtrs("L", "C", "N", &n, &one, &nrhs, band.data(), &ldab, b, &n, &info);
       }},
  };
  // The numbers are all real, so the matrix is symmetric as well as Hermitian, and the same
  // factors serve both families. The complex xpttrs takes a letter more and a real diagonal.
  if constexpr (is_complex<T>) {
    solvers.push_back({"pttrs", [&](T* b) { core::xpttrs("L", &n, &nrhs, real_diagonal.data(), below.data(), b, &n, &info); }});
    solvers.push_back({"hetrs", [&](T* b) { core::xhetrs("L", &n, &nrhs, unit.data(), &n, ipiv.data(), b, &n, &info); }});
    solvers.push_back({"lahef", [&](T* b) {
                         std::vector<T> factor = original, w(n * n);
                         index_t columns;
                         core::xlahef("L", &n, &n, &columns, factor.data(), &n, ipiv.data(), w.data(), &n, &info);
                         core::xhetrs("L", &n, &nrhs, factor.data(), &n, ipiv.data(), b, &n, &info);
                       }});
    solvers.push_back({"hptrs", [&](T* b) { core::xhptrs("L", &n, &nrhs, unit_packed.data(), ipiv.data(), b, &n, &info); }});
  } else {
    solvers.push_back({"pttrs", [&](T* b) { core::xpttrs(&n, &nrhs, diagonal.data(), below.data(), b, &n, &info); }});
  }
  for (const solver& each : solvers) {
    // The routines solve in place, so each gets its own b. With info at -1, a routine that never
    // sets it fails the check.
    std::vector<T> solution = b;
    info = -1;
    each.solve(solution.data());
    EXPECT_EQ(info, 0) << each.name;
    EXPECT_LT(largest_difference(solution, x), tolerance<T>) << each.name;
  }
}

// Values in registers: a real, a complex of one register and one of two.
TEST(Results, ComeBackInRegisters) {
  // This epsilon is the rounding unit, 2^-24 for float, half of what numeric_limits gives.
  EXPECT_EQ(nuq_lapack_slamch("E", 1), std::numeric_limits<float>::epsilon() / 2);
  EXPECT_EQ(nuq_lapack_dlamch("Safe minimum", 1), std::numeric_limits<double>::min());
  const cfloat cx(1, 7), cy(1, 2);
  const cdouble zx(1, 7), zy(1, 2);
  // (1 + 7i)(1 - 2i) / 5 = (15 + 5i) / 5 = 3 + i.
  EXPECT_EQ(core::ladiv(&cx, &cy), cfloat(3, 1));
  EXPECT_EQ(core::ladiv(&zx, &zy), cdouble(3, 1));
  const double nan = std::nan(""), number = 3;
  EXPECT_TRUE(core::isnan(&nan));
  EXPECT_FALSE(core::isnan(&number));
  cdouble dot;
  xdotc(&dot, &one, &zx, &one, &zy, &one);
  EXPECT_EQ(dot, std::conj(zx) * zy);
  float work;
  EXPECT_EQ(xlange("M", &one, &one, &cx, &one, &work), std::abs(cx));
}

// Threads of a region call these side by side, each on its own data.
TEST(Archive, GivesTheSameResultsInManyThreadsAtOnce) {
  const index_t order = 300, lwork = 64 * order;
  std::vector<double> a = fractions<double>(order * order, 3);
  for (index_t i = 0; i < order; ++i) a[i + i * order] += order;
  // Only reads a and factors copies of it, so threads running it side by side write to nothing
  // they share.
  const auto run = [&] {
    const double alpha = 1, beta = 0;
    std::vector<double> lu = a, cholesky = a, qr = a, product(a.size()), tau(order), work(lwork);
    std::vector<index_t> ipiv(order);
    index_t info;
    core::xgetrf(&order, &order, lu.data(), &order, ipiv.data(), &info);
    core::xpotrf("L", &order, cholesky.data(), &order, &info);
    core::xgeqrf(&order, &order, qr.data(), &order, tau.data(), work.data(), &lwork, &info);
    xgemm("N", "N", &order, &order, &order, &alpha, a.data(), &order, a.data(), &order, &beta, product.data(), &order);
    return std::vector{lu, cholesky, qr, product};
  };
  const auto expected = run();
  int different = 0;
#pragma omp parallel for num_threads(8) reduction(+ : different)
  // Compared without a tolerance: a run inside the region has to equal the one made before it
  // exactly. Differences are counted here and checked after the region.
  for (int i = 0; i < 64; ++i) different += run() != expected;
  EXPECT_EQ(different, 0);
}

TEST(Archive, ReportsErrorsUnderTheBareName) {
  const with_reports reports;
  const index_t order = 3, lda = 1;
  index_t info;
  double a[9] = {};
  // The fourth argument, lda = 1, is below the order of 3; in the next call the first argument is
  // neither U nor L. Hence the numbers 4 and 1 in the reports.
  core::xpotrf("L", &order, a, &lda, &info);
  core::xpptrf("?", &order, a, &info);
  EXPECT_EQ(reports.take(), "DPOTRF 4;DPPTRF 1;");
}

}  // namespace
}  // namespace nuq::test
