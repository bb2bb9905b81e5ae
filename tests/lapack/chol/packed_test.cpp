/*
 * Checks Cholesky factorization and solution for a triangle packed column by column without gaps.
 * `packed` and `unpacked` convert between that form and full matrices, so that factors can be
 * multiplied out and compared. Most tests run their body again with allocations failing, as the
 * result has to be sound without additional memory too. Small tuned block sizes let matrices of
 * moderate order take the blocked path.
 */
#include "lapack/chol/definite.hpp"
#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "platform/core/lapack/services.hpp"
#include "support/progress.hpp"
#include "support/reports.hpp"
#include "support/tuning.hpp"

namespace nuq::test {
namespace {

template <class T>
struct PackedCholesky : testing::Test {};
TYPED_TEST_SUITE(PackedCholesky, all_types);

// With blocks of 16, order 107 gives six whole blocks and a rest of 11, while orders 20 and 21 lie
// at the crossover and just behind it.
const std::vector<tuning_answer> small_blocks = {
    {"PPTRF", query::crossover, 20}, {"PPTRF", query::block, 16}, {"PPTRS", query::crossover, 20}, {"PPTRS", query::block, 16}};

template <class T>
std::vector<T> packed(const char* uplo, const matrix<T>& a) {
  std::vector<T> ap;
  // Columns go outside, rows inside: an upper triangle starts with (0, 0), (0, 1), (1, 1), and
  // order n gives n (n + 1) / 2 elements.
  for (index_t j = 0; j < *a.columns(); ++j) {
    for (index_t i = 0; i < *a.rows(); ++i) {
      if (is_stored(uplo, i, j)) ap.push_back(a(i, j));
    }
  }
  return ap;
}
template <class T>
matrix<T> unpacked(const char* uplo, index_t n, const std::vector<T>& ap) {
  auto next = ap.begin();
  // This relies on `filled` visiting elements column by column with rising rows, the order in
  // which `packed` wrote them. In another order `next` would hand out the wrong ones.
  return filled<T>(n, n, [&](index_t i, index_t j) { return is_stored(uplo, i, j) ? *next++ : T{}; });
}

template <class T>
index_t factor(const char* uplo, index_t n, std::vector<T>& ap) {
  index_t info = 7;
  driver::pptrf(uplo, &n, ap.data(), &info);
  return info;
}

TYPED_TEST(PackedCholesky, FactorsAndSolves) {
  const with_tuning tuning(small_blocks);
  for (const int granted : {1, 3, 8}) {
    const with_threads count(8);
    // The program asks for 8 threads but gets at most this many, so the work must be divided by
    // the team's real size.
    const with_granted cap(granted);
    for (const char* uplo : {"U", "l"}) {
      for (const index_t n : {1, 20, 21, 107, 170}) {
        SCOPED_TRACE(testing::Message() << uplo << " " << n << " on " << granted);
        const auto a = definite_matrix<TypeParam>(n, 1);
        // Packing drops the NaNs of the other triangle. What remains of the marks is the imaginary
        // part 5 on a complex diagonal, which the factorization has to ignore.
        const std::vector<TypeParam> given = packed(uplo, stored_triangle(uplo, a));
        with_each_allocation_failing([&] {
          // The factorization overwrites its input, so each repeat needs a new copy.
          std::vector<TypeParam> ap = given;
          ASSERT_EQ(factor(uplo, n, ap), 0);
          EXPECT_LT(error(product_of_triangle(uplo, unpacked(uplo, n, ap)), a), sound);
        });
        // Factored once more with memory available, for use by all the solves below; these must
        // leave it unchanged.
        std::vector<TypeParam> ap = given;
        factor(uplo, n, ap);
        for (const index_t nrhs : {1, 9, 70}) {
          const matrix<TypeParam> x(n, nrhs, fractions<TypeParam>(n * nrhs, 2));
          with_each_allocation_failing([&] {
            matrix<TypeParam> b = a * x;
            index_t info = 7;
            driver::pptrs(uplo, &n, &nrhs, ap.data(), b.data(), b.ld(), &info);
            EXPECT_EQ(info, 0);
            // After the solve b holds the solution. Comparing a * b with the right-hand side
            // judges the residual, which stays small even where the condition of the matrix makes
            // b differ from x.
            EXPECT_LT(error(a * b, a * x), sound);
          });
        }
      }
    }
  }
}

TYPED_TEST(PackedCholesky, NamesTheFirstColumnThatIsNotPositive) {
  const with_tuning tuning(small_blocks);
  const with_threads count(4);
  const index_t n = 70;
  for (const char* uplo : {"U", "L"}) {
    for (const index_t column : {1, 16, 17, 70}) {
      auto a = definite_matrix<TypeParam>(n, 2);
      // The last column is spoilt as well, so the routine must name the earlier of two. Columns 16
      // and 17 are the end of the first block and the start of the second.
      for (const index_t each : {column, n}) a(each - 1, each - 1) = -1;
      const std::vector<TypeParam> given = packed(uplo, a);
      with_each_allocation_failing([&] {
        std::vector<TypeParam> ap = given;
        EXPECT_EQ(factor(uplo, n, ap), column) << uplo;
      });
    }
  }
}

// On any number of threads and whether or not there is memory.
TYPED_TEST(PackedCholesky, LetsAPivotPassThatIsNoNumber) {
  const with_tuning tuning(small_blocks);
  const index_t n = 70, nan_at = 20;
  auto a = definite_matrix<TypeParam>(n, 2);
  a(nan_at, nan_at) = std::numeric_limits<real_of<TypeParam>>::quiet_NaN();
  for (const int threads : {1, 4}) {
    SCOPED_TRACE(threads);
    const with_threads count(threads);
    for (const char* uplo : {"U", "L"}) {
      const std::vector<TypeParam> given = packed(uplo, a);
      with_each_allocation_failing([&] {
        std::vector<TypeParam> ap = given;
        // Unlike `potrf`, which reports a NaN pivot as not positive, the packed routine carries on
        // and returns 0.
        EXPECT_EQ(factor(uplo, n, ap), 0);
        const matrix<TypeParam> found = unpacked(uplo, n, ap);
        // The pivot just before must still be a number: the NaN may spread only to later columns.
        for (const index_t i : {nan_at - 1, nan_at})
          EXPECT_EQ(std::isnan(std::real(found(i, i))), i >= nan_at) << uplo << " " << i;
      });
    }
  }
}

TEST(PackedCholesky, StopsAndRefuses) {
  const with_reports reports;
  const with_tuning tuning(small_blocks);
  const with_threads count(4);
  const index_t n = 40, negative = -1, one = 1;
  const std::vector<double> given = packed("U", definite_matrix<double>(n, 2));
  std::vector<double> ap = given;
  {
    const with_progress progress("PPTRF", {16});
    // The callback asks to stop at step 16. The caller then finds its triangle as it was, not half
    // factored.
    EXPECT_EQ(factor("U", n, ap), -1002);
    EXPECT_EQ(ap, given);
  }
  // Both arguments are wrong here, and the first one is named.
  EXPECT_EQ(factor("X", negative, ap), -1);
  EXPECT_EQ(factor("U", negative, ap), -2);
  const auto solve = [&](const char* uplo, const index_t& order, const index_t& nrhs, const index_t& ldb) {
    index_t info = 7;
    // The right-hand sides are null, so the arguments have to be refused before anything is read.
    driver::pptrs(uplo, &order, &nrhs, ap.data(), static_cast<double*>(nullptr), &ldb, &info);
    return info;
  };
  EXPECT_EQ(solve("X", n, one, n), -1);
  EXPECT_EQ(solve("U", negative, negative, n), -2);
  EXPECT_EQ(solve("U", n, negative, n), -3);
  EXPECT_EQ(solve("U", n, one, one), -6);
  // The stop leaves no entry: it is not an argument error.
  EXPECT_EQ(reports.take(), "DPPTRF 1;DPPTRF 2;DPPTRS 1;DPPTRS 2;DPPTRS 3;DPPTRS 6;");
}

}  // namespace
}  // namespace nuq::test
