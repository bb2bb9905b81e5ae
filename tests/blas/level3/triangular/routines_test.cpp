/*
 * Checks the public products and solves against pairs of matrices known beforehand, over shapes
 * chosen to lead to different ways of sharing the work. The shapes run in teams of several sizes,
 * and the small ones also in a reproducible mode and with an older kernel interface. The last test
 * covers alpha zero, where A must not be touched.
 */
#include "blas/level3/triangular/front.hpp"

#include "blas/level3/triangular_problem.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
class Triangular : public testing::Test {};
TYPED_TEST_SUITE(Triangular, all_types);

TYPED_TEST(Triangular, ProductAndSolutionAreInverse) {
  for_all_letters([](char side, char uplo, char trans, char diag) {
    const bool left = side == 'L';
    for (const triangular_case& s : {
             // The order of A is the same on both sides within a row, here 70: B is one column on
             // the left and one row on the right.
             triangular_case{"one kernel call", side, uplo, trans, diag, 16, 9},
             {"one vector", side, uplo, trans, diag, left ? 70 : 1, left ? 1 : 70, 1},
             {"a thread's share each", side, uplo, trans, diag, left ? 120 : 203, left ? 203 : 120},
             {"fewer granules than threads", side, uplo, trans, diag, left ? 160 : 19, left ? 19 : 160},
         }) {
      SCOPED_TRACE(s.name);
      const triangular_pair<TypeParam> p(s);
      const auto check = [&] { check_routines(p); };
      in_every_team(check);
      {
        // The inner block ends this setting before the older interface is chosen below, so the two
        // are never combined.
        const with strict(controls().cbwr_mode, 0x10000 | 1);
        check();
      }
      // Stays in force to the end of the loop's body, so only the last round of checks runs with
      // it.
      const with_kernel_interface older(1);
      in_every_team(check);
    }
  });
}

// A large product on the left, whose threads share the packed triangle, and a thin solve that is halved again and again.
TYPED_TEST(Triangular, LargeOrders) {
  const with_threads count(4);
  check_routines(triangular_pair<TypeParam>({"", 'L', 'U', 'T', 'N', 2501, 257}));
  check_routines(triangular_pair<TypeParam>({"", 'R', 'L', 'N', 'U', 60, 1601}));
}

// So many lines of B that the threads take them in pieces.
TYPED_TEST(Triangular, ManyLines) {
  for (const char side : {'L', 'R'}) {
    SCOPED_TRACE(side);
    const triangular_pair<TypeParam> p({"", side, 'U', 'N', 'N', side == 'L' ? 70 : 3111, side == 'L' ? 3111 : 70});
    in_every_team([&] { check_routines(p); });
  }
}

TYPED_TEST(Triangular, ZeroAlphaReadsNothing) {
  using T = TypeParam;
  const index_t m = 40, n = 50, ldb = 43;
  // Negative zero must count as zero too, and the null A makes any read of the matrix crash.
  const T zero = -T{}, *const a = nullptr;
  for (const int version : {1, 2}) {
    const with_kernel_interface older(version);
    std::vector<T> b(ldb * n, not_a_number<T>), expected = b;
    // Each column has 40 rows in B and 3 of padding, as ldb is 43. B becomes zero although it held
    // NaN, so it may not be merely multiplied by alpha, and the padding must stay NaN.
    for (index_t j = 0; j < n; ++j) std::fill_n(&expected[j * ldb], m, T{});
    driver::trsm("R", "u", "n", "n", &m, &n, &zero, a, &n, b.data(), &ldb);
    EXPECT_EQ(different_elements(b, expected), 0);
    // The product must start from NaN again; the zeros left by the solve would hide a routine that
    // does nothing.
    std::fill(b.begin(), b.end(), not_a_number<T>);
    driver::trmm("l", "u", "n", "n", &m, &n, &zero, a, &m, b.data(), &ldb);
    EXPECT_EQ(different_elements(b, expected), 0);
  }
}

}  // namespace
}  // namespace nuq::test
