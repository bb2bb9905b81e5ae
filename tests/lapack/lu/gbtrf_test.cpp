/*
 * Factors band matrices with gbtrf and multiplies the factors out again to compare them with the
 * original. random_band builds the LAPACK band array, factor runs a routine on a copy of it, and
 * dense spreads a band array into a full matrix. The unblocked gbtf2 goes through the same factor
 * function and supplies the expected info. Further tests cover tiny elements, stopping through the
 * progress callback, and wrong arguments.
 */
#include "lapack/check.hpp"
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
struct Gbtrf : testing::Test {};
TYPED_TEST_SUITE(Gbtrf, all_types);

// The width is the block size handed to tuning in GivesTheFactors. The other tests set their own
// and leave it 0.
struct band {
  const char* name;
  index_t m, n, kl, ku, width;
};

// Fill-in rows and what lies outside the matrix are NaN: nobody may read them.
template <class T>
matrix<T> random_band(const band& b, index_t zero_column = -1) {
  const matrix<T> values(b.m, b.n, fractions<T>(b.m * b.n, 1));
  matrix<T> ab = filled<T>(2 * b.kl + b.ku + 1, b.n, [](index_t, index_t) { return T(std::nan("")); });
  for (index_t j = 0; j < b.n; ++j) {
    for (index_t i = std::max<index_t>(0, j - b.ku); i <= std::min(b.m - 1, j + b.kl); ++i) {
      // The diagonal lies in row kl + ku, below the kl rows for fill-in. With kl = 5 and ku = 9
      // that is row 14 of 20, and element (3, 2) goes to row 15.
      ab(b.kl + b.ku + i - j, j) = j == zero_column ? T{} : values(i, j);
    }
  }
  return ab;
}

template <class T>
struct band_factors {
  matrix<T> ab;
  std::vector<index_t> pivots;
  index_t info = 7;
};
template <class T, class Factor>
band_factors<T> factor(const Factor& routine, const band& b, const matrix<T>& ab) {
  band_factors<T> f{ab, std::vector<index_t>(std::min(b.m, b.n))};
  routine(&b.m, &b.n, &b.kl, &b.ku, f.ab.data(), f.ab.ld(), f.pivots.data(), &f.info);
  return f;
}

// Pass ku for an original matrix, whose fill-in rows are still NaN, and kl + ku for factors, where
// U reaches into those rows.
template <class T>
matrix<T> dense(const band& b, const matrix<T>& ab, index_t columns_above) {
  return filled<T>(b.m, b.n, [&](index_t i, index_t j) {
    return j - i <= columns_above && i - j <= b.kl ? ab(b.kl + b.ku + i - j, j) : T{};
  });
}

// Undoes the elimination step by step: a multiplier moved with no later interchange.
template <class T>
matrix<T> product_of_factors(const band& b, const band_factors<T>& f) {
  const matrix<T> factors = dense(b, f.ab, b.kl + b.ku);
  matrix<T> a = upper_part(factors);
  // A step of the elimination exchanged two rows and then subtracted multiples of row k. Going
  // back from the last step, the multiples are added first and the rows exchanged afterwards.
  // Columns before k are still zero in both rows and can be left out. A plain product of L and U
  // would be wrong here, as the multipliers stay where their own step put them.
  for (index_t k = std::min(b.m, b.n) - 1; k >= 0; --k) {
    for (index_t j = k; j < b.n; ++j) {
      for (index_t i = k + 1; i < b.m; ++i) a(i, j) += factors(i, k) * a(k, j);
      std::swap(a(k, j), a(f.pivots[k] - 1, j));
    }
  }
  return a;
}

TYPED_TEST(Gbtrf, GivesTheFactors) {
  for (const int granted : {1, 3, 8}) {
    const with_threads count(8);
    const with_granted cap(granted);
    for (const band& b : {band{"no columns above", 260, 260, 2, 0, 2},
                          {"narrow", 260, 260, 5, 9, 3},
                          {"as many columns in a block as rows below", 60, 60, 20, 0, 20},
                          {"many rows below", 300, 300, 70, 3, 64},
                          {"many columns above", 120, 120, 10, 60, 8},
                          {"tall", 230, 60, 33, 20, 16},
                          {"wide", 60, 230, 33, 20, 16},
                          {"short of memory", 90, 90, 20, 30, 16}}) {
      SCOPED_TRACE(testing::Message() << b.name << " on " << granted);
      const with_tuning tuning({{"GBTRF", query::block, b.width}});
      for (const index_t zero_column : {-1, 40}) {
        const matrix<TypeParam> ab = random_band<TypeParam>(b, zero_column);
        // The failure is meant for the driver alone and is cleared before gbtf2 runs. The factors
        // must be as good as with memory.
        controls().fail_allocation = std::string(b.name) == "short of memory" ? 1 : 0;
        const band_factors<TypeParam> f = factor(driver::gbtrf, b, ab);
        controls().fail_allocation = 0;
        // A zero column stays zero, since updates to it multiply its own zeros. Elimination goes
        // on past it, so the product is checked then too.
        EXPECT_EQ(f.info, factor(core::gbtf2, b, ab).info);
        EXPECT_LT(error(product_of_factors(b, f), dense(b, ab, b.ku)), sound);
      }
    }
  }
}

TYPED_TEST(Gbtrf, FactorsMatricesOfTheSmallestNumbers) {
  const with_tuning tuning({{"GBTRF", query::block, 8}});
  for (const band& b : {band{"column by column", 90, 90, 3, 5, 0}, {"by blocks", 90, 90, 20, 10, 0}}) {
    SCOPED_TRACE(b.name);
    const matrix<TypeParam> ab = tiny(random_band<TypeParam>(b));
    const band_factors<TypeParam> f = factor(driver::gbtrf, b, ab);
    EXPECT_EQ(f.info, 0);
    EXPECT_LT(error(product_of_factors(b, f), dense(b, ab, b.ku)), sound);
  }
}

TEST(Gbtrf, StopsAndRefuses) {
  const with_reports reports;
  const with_threads count(4);
  const with_tuning tuning({{"GBTRF", query::block, 16}});
  const band large{"", 100, 100, 20, 20, 0}, small{"", 40, 40, 20, 20, 0};
  {
    const with_progress progress("GBTRF", {32, 40});
    {
      const with_threads alone(1);
      // On one thread the run reaches its end and adds no steps to the list checked below.
      EXPECT_EQ(factor(driver::gbtrf, large, random_band<double>(large)).info, 0);
    }
    EXPECT_EQ(factor(driver::gbtrf, large, random_band<double>(large)).info, -1002);
    EXPECT_EQ(factor(driver::gbtrf, small, random_band<double>(small)).info, -1002);
    // The large matrix gives 16 and stops at 32, the small one gives 40 alone. Stopping at the
    // very end still counts as stopped.
    EXPECT_EQ(progress.steps(), (std::vector<int>{16, 32, 40}));
  }
  const auto info = [](index_t m, index_t n, index_t kl, index_t ku, index_t ldab) {
    index_t result = 7;
    // The arrays are null, so a call must return before it touches them. The smallest ldab here is
    // 2 * 1 + 1 + 1 = 4.
    nuq_lapack_dgbtrf(&m, &n, &kl, &ku, nullptr, &ldab, nullptr, &result);
    return result;
  };
  EXPECT_EQ(info(-1, 1, 1, 1, 4), -1);
  EXPECT_EQ(info(1, -1, 1, 1, 4), -2);
  EXPECT_EQ(info(1, 1, -1, 1, 4), -3);
  EXPECT_EQ(info(1, 1, 1, -1, 4), -4);
  EXPECT_EQ(info(1, 1, 1, 1, 3), -6);
  EXPECT_EQ(info(0, 1, 1, 1, 4), 0);
  EXPECT_EQ(reports.take(), "DGBTRF 1;DGBTRF 2;DGBTRF 3;DGBTRF 4;DGBTRF 6;");
}

}  // namespace
}  // namespace nuq::test
