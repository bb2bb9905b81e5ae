/*
 * Checks elimination without row exchanges by multiplying the factors back together and comparing
 * the product with the matrix they came from. The matrices get a heavy diagonal from dominant, and
 * expect_eliminated factors a copy, so the original is still there to compare with. A last test
 * feeds wrong arguments and compares info and the collected reports.
 */
#include "lapack/drivers.hpp"
#include "lapack/lu/factors.hpp"
#include "platform/core/lapack/services.hpp"
#include "support/reports.hpp"
#include "support/tuning.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Getrfnpi : testing::Test {};
TYPED_TEST_SUITE(Getrfnpi, all_types);

constexpr index_t width = 8;

std::vector<tuning_answer> on_teams(index_t team) {
  return {{"GETRF", query::block, width}, {"GETRFNPI", query::crossover, 1}, {"GETRFNPI", query::team, team}};
}

// Its pivots stay far from zero in any order.
template <class T>
matrix<T> dominant(index_t m, index_t n) {
  matrix<T> a(m, n, fractions<T>(m * n, 1));
  for (index_t i = 0; i < std::min(m, n); ++i) a(i, i) = static_cast<real_of<T>>(2 * std::max(m, n));
  return a;
}

template <class T>
void expect_eliminated(const matrix<T>& a, index_t nelim, index_t expected_info) {
  matrix<T> lu = a;
  // No expected result is 7, so a driver that never sets info is noticed.
  index_t info = 7;
  driver::getrfnpi(lu.rows(), lu.columns(), &nelim, lu.data(), lu.ld(), &info);
  EXPECT_EQ(info, expected_info);
  EXPECT_LT(error(product_of_factors(lu, nelim), a), sound);
  EXPECT_TRUE(has_sound_guards(lu));
}

TYPED_TEST(Getrfnpi, EliminatesTheFirstColumns) {
  const with_threads count(8);
  for (const index_t team : {1, 2, 4}) {
    const with_tuning tuning(on_teams(team));
    for (const int granted : {1, 3, 8}) {
      const with_granted cap(granted);
      for (const auto [m, n] : {std::pair<index_t, index_t>{60, 60}, {90, 35}, {35, 90}}) {
        // With blocks of 8 these are less than a block, two whole blocks, one column more, and the
        // whole shorter side of the narrow matrices.
        for (const index_t nelim : {index_t{3}, 2 * width, 2 * width + 1, index_t{35}}) {
          SCOPED_TRACE(testing::Message() << nelim << " columns of " << m << " x " << n << ", teams of " << team << " out of "
                                          << granted);
          expect_eliminated(dominant<TypeParam>(m, n), nelim, 0);
        }
      }
    }
  }
}

TYPED_TEST(Getrfnpi, NamesTheFirstZeroPivotAndGoesOn) {
  const with_threads count(4);
  for (const index_t team : {1, 2}) {
    const with_tuning tuning(on_teams(team));
    for (const std::vector<index_t>& zeros : {std::vector<index_t>{3, 20}, {20, 39}, {39}}) {
      matrix<TypeParam> a = dominant<TypeParam>(50, 45);
      for (const index_t column : zeros) {
        // A column of zeros stays zero under every update, so its pivot is exactly zero when its
        // turn comes. Pivots are counted from one: zeros in columns 3 and 20 must give info 4.
        for (index_t i = 0; i < 50; ++i) a(i, column) = 0;
      }
      expect_eliminated(a, 40, zeros.front() + 1);
    }
  }
}

TEST(Getrfnpi, LeavesWrongArgumentsToTheTwin) {
  const with_reports reports;
  const with_threads count(4);
  const with_tuning tuning(on_teams(1));
  std::vector<double> a(3600);
  const auto info = [&](index_t m, index_t n, index_t nelim, index_t lda) {
    index_t result = 7;
    driver::getrfnpi(&m, &n, &nelim, a.data(), &lda, &result);
    return result;
  };
  EXPECT_EQ(info(-1, 60, 60, 60), -1);
  EXPECT_EQ(info(60, 60, 61, 60), -3);
  EXPECT_EQ(info(60, 60, 60, 59), -5);
  EXPECT_EQ(reports.take(), "DGETRFNPI 1;DGETRFNPI 3;DGETRFNPI 5;");
  // An empty matrix is accepted before nelim and lda count, although both are wrong here.
  EXPECT_EQ(info(60, 0, -5, 0), 0);
}

}  // namespace
}  // namespace nuq::test
