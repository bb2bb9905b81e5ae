/*
 * Checks Cholesky factorization of a full-storage matrix on one triangle, both below the crossover
 * and divided into tiles. Sound factors are multiplied out and compared; the other tests look at
 * `info` for pivots that aren't positive, for stops by the progress callback and for wrong
 * arguments. Apart from the last test, tuning makes the tiles small enough for modest orders.
 */
#include "lapack/chol/definite.hpp"
#include "lapack/drivers.hpp"
#include "platform/core/lapack/services.hpp"
#include "support/progress.hpp"
#include "support/reports.hpp"
#include "support/tuning.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Potrf : testing::Test {};
TYPED_TEST_SUITE(Potrf, all_types);

const std::vector<tuning_answer> small_tiles = {{"POTRF", query::crossover, 30}, {"POTRF", query::by_number + 3, 16}};

template <class T>
index_t factor(const char* uplo, matrix<T>& a) {
  index_t info = 7;
  driver::potrf(uplo, a.rows(), a.data(), a.ld(), &info);
  return info;
}

TYPED_TEST(Potrf, FactorsOneTriangleAndLeavesTheOther) {
  const with_tuning tuning(small_tiles);
  for (const int granted : {1, 3, 8}) {
    const with_threads count(8);
    const with_granted cap(granted);
    for (const char* uplo : {"U", "l"}) {
      // The orders surround the limits: 29 and 30 the crossover, 32 two whole tiles and 33 one
      // column more, while 95 ends in a tile of 15.
      for (const index_t n : {1, 16, 17, 29, 30, 32, 33, 95, 150}) {
        SCOPED_TRACE(testing::Message() << uplo << " " << n << " on " << granted);
        const auto a = definite_matrix<TypeParam>(n, 1);
        auto f = stored_triangle(uplo, a);
        ASSERT_EQ(factor(uplo, f), 0);
        EXPECT_LT(error(product_of_triangle(uplo, f), a), sound);
        // The other triangle must still be NaN and the padding below each column 77.
        EXPECT_TRUE(has_untouched_rest(uplo, f));
      }
    }
  }
}

TYPED_TEST(Potrf, NamesTheFirstColumnThatIsNotPositive) {
  const with_tuning tuning(small_tiles);
  const with_threads count(4);
  const index_t n = 70;
  for (const char* uplo : {"U", "L"}) {
    for (const index_t column : {1, 15, 16, 17, 33, 70}) {
      for (const auto wrong : {real_of<TypeParam>(-1), std::numeric_limits<real_of<TypeParam>>::quiet_NaN()}) {
        auto a = definite_matrix<TypeParam>(n, 2);
        a(n - 1, n - 1) = -1;
        // Set after the last element, so that for column 70 the wrong value replaces the -1 there.
        // A NaN counts as not positive, just like -1.
        a(column - 1, column - 1) = wrong;
        EXPECT_EQ(factor(uplo, a), column) << uplo << ' ' << wrong;
      }
    }
  }
}

TYPED_TEST(Potrf, StopsWhenTheUserWants) {
  const with_tuning tuning(small_tiles);
  const with_threads count(4);
  auto tiled = definite_matrix<TypeParam>(100, 3), small = definite_matrix<TypeParam>(29, 3);
  const with_progress progress("POTRF", {29, 48});
  EXPECT_EQ(factor("L", tiled), -1002);
  EXPECT_EQ(factor("U", small), -1002);
  // Order 100 reports after each tile of 16 columns and ends at 48, before the rest. Order 29 is
  // below the crossover and reports once, with all its columns.
  EXPECT_EQ(progress.steps(), (std::vector<int>{16, 32, 48, 29}));
}

TEST(Potrf, ReportsWrongArgumentsOfEverySize) {
  const with_reports reports;
  const with_threads count(4);
  // Small and large orders may take different paths, and both must check the arguments before they
  // touch the null matrix.
  for (const index_t n : {4, 1000}) {
    const index_t lda = n - 1, negative = -1;
    index_t info;
    nuq_lapack_dpotrf("U", &n, nullptr, &lda, &info);
    EXPECT_EQ(info, -4);
    nuq_lapack_dpotrf("X", &n, nullptr, &n, &info);
    EXPECT_EQ(info, -1);
    nuq_lapack_dpotrf("L", &negative, nullptr, &n, &info);
    EXPECT_EQ(info, -2);
  }
}

}  // namespace
}  // namespace nuq::test
