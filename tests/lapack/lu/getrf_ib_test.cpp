/*
 * Tests getrf_ib, an LU factorization that is told a thread number and an offset and returns a
 * value besides info. Constructing factored copies a matrix and factors the copy, and the tests
 * then read its members. Factors are judged by their product against the exchanged rows, and
 * pivots by those of core::xgetrf. The progress tests rely on small_blocks, which makes the steps
 * 8 columns wide.
 */
#include "lapack/drivers.hpp"
#include "lapack/lu/factors.hpp"
#include "platform/core/lapack/routines.hpp"
#include "platform/core/lapack/services.hpp"
#include "support/progress.hpp"
#include "support/reports.hpp"
#include "support/tuning.hpp"

namespace nuq::test {
namespace {

template <class T>
struct GetrfIb : testing::Test {};
TYPED_TEST_SUITE(GetrfIb, all_types);

template <class T>
struct factored {
  // A matrix with m rows and n columns has min(m, n) pivots. The info of 7 is in place before the
  // call, so a routine that never sets it is noticed.
  explicit factored(const matrix<T>& a, index_t offset = 0) : lu(a), pivots(std::min(*a.rows(), *a.columns())) {
    const int thread = 0;
    result = driver::getrf_ib(lu.rows(), lu.columns(), lu.data(), lu.ld(), pivots.data(), &info, &thread, &offset);
  }
  matrix<T> lu;
  std::vector<index_t> pivots;
  index_t info = 7, result;
};

// The double-precision routine asks tuning for its blocks, the others have theirs in a table.
const std::vector<tuning_answer> small_blocks = {{"GETRF", query::crossover, 0}, {"GETRF", query::head_start, 8}};

TYPED_TEST(GetrfIb, AgreesWithTheTwin) {
  const with_tuning tuning(small_blocks);
  for (const int granted : {1, 3, 8}) {
    const with_threads count(8);
    const with_granted cap(granted);
    // The sizes 7, 8 and 9 lie around the block of 8, and the last three are far from square.
    for (const auto [m, n] : {std::pair<index_t, index_t>{7, 7},
                              {8, 8},
                              {9, 9},
                              {33, 33},
                              {129, 129},
                              {300, 300},
                              {200, 40},
                              {40, 200},
                              {10, 90}}) {
      SCOPED_TRACE(testing::Message() << m << " x " << n << " on " << granted);
      const matrix<TypeParam> a(m, n, fractions<TypeParam>(m * n, 1));
      const factored<TypeParam> f(a);
      EXPECT_EQ(f.result, 0);
      EXPECT_EQ(f.info, 0);
      EXPECT_LT(error(product_of_factors(f.lu, n), exchanged(a, f.pivots)), sound);
      EXPECT_TRUE(has_sound_guards(f.lu));
      matrix<TypeParam> twin = a;
      std::vector<index_t> pivots(f.pivots.size());
      index_t info;
      core::xgetrf(&m, &n, twin.data(), twin.ld(), pivots.data(), &info);
      EXPECT_EQ(f.pivots, pivots);
    }
  }
}

TYPED_TEST(GetrfIb, NamesTheFirstZeroPivot) {
  const with_threads count(4);
  const with_tuning tuning(small_blocks);
  const index_t n = 60;
  for (const std::vector<index_t>& zeros : {std::vector<index_t>{2, 5}, {21, 44}, {59}}) {
    matrix<TypeParam> a(n, n, fractions<TypeParam>(n * n, 3));
    for (const index_t column : zeros) {
      for (index_t i = 0; i < n; ++i) a(i, column) = 0;
    }
    // Later zero columns must not replace the first: zeros in 21 and 44 give 22, counted from 1.
    EXPECT_EQ(factored<TypeParam>(a).info, zeros.front() + 1);
  }
}

TYPED_TEST(GetrfIb, TellsHowFarItIsAndStops) {
  const with_threads count(4);
  const with_tuning tuning(small_blocks);
  matrix<TypeParam> a(32, 32, fractions<TypeParam>(32 * 32, 4));
  {
    const with_progress progress("GETRF");
    EXPECT_EQ(factored<TypeParam>(a, 100).result, 0);
    // The offset is added to the columns done, so blocks of 8 report 108 up to 132 instead of 8 up
    // to 32.
    EXPECT_EQ(progress.steps(), (std::vector<int>{108, 116, 124, 132}));
  }
  for (index_t i = 0; i < 32; ++i) a(i, 3) = 0;
  const with_progress progress("GETRF", {16});
  const factored<TypeParam> f(a);
  // The result says that the run was stopped, while info still names the zero pivot found before,
  // in column 3 counted from 0.
  EXPECT_EQ(f.result, 1);
  EXPECT_EQ(f.info, 4);
  EXPECT_EQ(progress.steps(), (std::vector<int>{8, 16}));
  // A pivot counted from the second block would begin at 1, but for i = 8 it must be at least 9.
  for (index_t i = 8; i < 16; ++i) EXPECT_GE(f.pivots[i], i + 1) << "pivots count from the matrix's first row";
}

TEST(GetrfIb, ReportsWrongArguments) {
  const with_reports reports;
  const index_t offset = 0;
  const int thread = 0;
  const auto info = [&](index_t m, index_t n, index_t lda) {
    index_t result = 7;
    // The returned value stays 0 for refused arguments, which show in info alone.
    EXPECT_EQ(nuq_lapack_dgetrf_ib(&m, &n, nullptr, &lda, nullptr, &result, &thread, &offset), 0);
    return result;
  };
  EXPECT_EQ(info(-1, 1, 1), -1);
  EXPECT_EQ(info(1, -1, 1), -2);
  EXPECT_EQ(info(3, 1, 2), -4);
  // An lda of 0 is refused even when there are no rows.
  EXPECT_EQ(info(0, 1, 0), -4);
  EXPECT_EQ(info(0, 1, 1), 0);
  EXPECT_EQ(reports.take(), "DGETRF 1;DGETRF 2;DGETRF 4;DGETRF 4;");
}

}  // namespace
}  // namespace nuq::test
