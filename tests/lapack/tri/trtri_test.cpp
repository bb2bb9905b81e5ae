/*
 * Inverts triangular matrices in place and multiplies the result by the original, which has to
 * give the identity. Everything the routine has no business reading is NaN in the input, and
 * read_triangle() turns that into the zeros and ones it stands for before any arithmetic. Further
 * tests run two inversions at once, and check the answers to zero diagonal elements and wrong
 * arguments.
 */
#include <thread>

#include "lapack/check.hpp"
#include "lapack/drivers.hpp"
#include "platform/core/lapack/services.hpp"
#include "support/reports.hpp"
#include "support/tuning.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Trtri : testing::Test {};
TYPED_TEST_SUITE(Trtri, all_types);

// Blocks of 16 let small matrices span several of them.
const std::vector<tuning_answer> small_tiles = {{"TRTRI", query::block, 16}};

// What doesn't belong to the triangle is NaN.
template <class T>
matrix<T> triangle(const char* uplo, const char* diag, index_t n) {
  const matrix<T> values(n, n, fractions<T>(n * n, 1));
  return filled<T>(n, n, [&](index_t i, index_t j) {
    const bool is_stored = *uplo == 'U' ? i <= j : i >= j;
    if (!is_stored || (i == j && *diag == 'U')) return T(std::numeric_limits<real_of<T>>::quiet_NaN());
    // A diagonal raised by 4 beside elements divided by n keeps the matrix far from singular at
    // any size.
    return i == j ? values(i, j) + T(4) : values(i, j) / T(static_cast<real_of<T>>(n));
  });
}
template <class T>
matrix<T> read_triangle(const char* diag, const matrix<T>& a) {
  return filled<T>(*a.rows(), *a.rows(), [&](index_t i, index_t j) {
    if (i == j && *diag == 'U') return T(1);
    // A number written outside the triangle is no NaN any more, so it stays and spoils the
    // product.
    return std::isnan(std::real(a(i, j))) ? T{} : a(i, j);
  });
}

template <class T>
double inversion_error(const char* uplo, const char* diag, index_t n) {
  const matrix<T> a = triangle<T>(uplo, diag, n);
  matrix<T> inverse = a;
  index_t info = 7;
  driver::trtri(uplo, diag, &n, inverse.data(), inverse.ld(), &info);
  EXPECT_EQ(info, 0);
  return error(read_triangle(diag, a) * read_triangle(diag, inverse), identity<T>(n));
}

TYPED_TEST(Trtri, GivesTheInverse) {
  const with_tuning tuning(small_tiles);
  for (const int granted : {1, 3, 8}) {
    const with_threads count(8);
    const with_granted cap(granted);
    for (const char* uplo : {"U", "L"}) {
      for (const char* diag : {"N", "U"}) {
        // Up to one block, exactly three, three and a rest of 1 or 15, and eight with a rest of 2.
        for (const index_t n : {1, 16, 48, 49, 63, 130}) {
          EXPECT_LT(inversion_error<TypeParam>(uplo, diag, n), sound) << uplo << diag << n << " on " << granted;
        }
      }
    }
  }
}

TEST(Trtri, LeavesThreadCountsAloneWhenCalledFromTwoThreads) {
  const with_tuning tuning(small_tiles);
  const int before = nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS);
  const auto work = [] {
    const with_threads count(4);
    for (int i = 0; i < 50; ++i) EXPECT_LT(inversion_error<double>("L", "N", 100), sound);
  };
  std::thread other(work);
  work();
  // The count is compared only after both threads have ended.
  other.join();
  EXPECT_EQ(nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS), before);
}

TEST(Trtri, NamesZeroDiagonalsAndWrongArguments) {
  const with_reports reports;
  const with_threads count(4);
  const with_tuning tuning(small_tiles);
  const index_t n = 50, negative = -1;
  matrix<double> a = triangle<double>("U", "N", n);
  a(20, 20) = a(40, 40) = 0;
  // Raw matrices could never compare equal, as NaN differs from itself, so both sides go through
  // read_triangle().
  const matrix<double> before = read_triangle("N", a);
  index_t info;
  driver::trtri("u", "n", &n, a.data(), a.ld(), &info);
  // The first zero is named, counted from 1: index 20 gives 21, and the one at 40 goes
  // unmentioned.
  EXPECT_EQ(info, 21);
  EXPECT_EQ(read_triangle("N", a), before);
  const auto result = [&](const char* uplo, const char* diag, const index_t& order, const index_t& lda) {
    driver::trtri(uplo, diag, &order, a.data(), &lda, &info);
    return info;
  };
  EXPECT_EQ(result("x", "x", n, n), -1);
  EXPECT_EQ(result("U", "x", n, n), -2);
  EXPECT_EQ(result("U", "N", negative, n), -3);
  EXPECT_EQ(result("U", "N", n, 49), -5);
  // Refused calls leave one report each, the zero diagonal none.
  EXPECT_EQ(reports.take(), "DTRTRI 1;DTRTRI 2;DTRTRI 3;DTRTRI 5;");
}

}  // namespace
}  // namespace nuq::test
