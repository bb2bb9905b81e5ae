/*
 * Runs a matrix product on eight ranks, split by rows, by columns, by depth or not at all, and
 * expects exactly the elements that a plain alpha * a * b + beta * c gives. The last part repeats
 * the split by depth while allocations fail, against a result computed before.
 */
#include "lapack/lu/team_gemm.hpp"

#include "lapack/check.hpp"
#include "lapack/common/region.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
struct TeamGemm : testing::Test {};
TYPED_TEST_SUITE(TeamGemm, all_types);

TYPED_TEST(TeamGemm, SharesAProductInEveryWay) {
  using T = TypeParam;
  const T alpha = make_value<T>(2, -1), beta = -3;
  // c comes by value, so each way starts from the same elements and beta is applied once.
  const auto multiply = [&](product_split way, const matrix<T>& a, const matrix<T>& b, matrix<T> c) {
    // One room serves all ranks of a product and must outlive the region.
    team_room room{};
    run_region(8, [&](int rank, int size) {
      team_gemm({rank, size, &room}, way, *c.rows(), *c.columns(), *a.columns(), alpha, a.data(), *a.ld(), b.data(), *b.ld(),
                beta, c.data(), *c.ld());
    });
    return c;
  };
  in_every_team([&] {
    for (const auto [m, n, k] : {std::array<index_t, 3>{20, 3, 9}, {3, 20, 2}, {1, 1, 50}}) {
      const matrix<T> a(m, k, 1), b(k, n, 2), c(m, n, 3);
      const matrix<T> product = a * b;
      matrix<T> expected = c;
      for (index_t j = 0; j < n; ++j) {
        for (index_t i = 0; i < m; ++i) expected(i, j) = alpha * product(i, j) + beta * c(i, j);
      }
      for (const product_split way : {product_split::none, product_split::rows, product_split::columns, product_split::depth}) {
        SCOPED_TRACE(testing::Message() << m << " x " << n << " x " << k << ", way " << static_cast<int>(way));
        EXPECT_EQ(multiply(way, a, b, c), expected);
      }
    }
  });
  const with_threads count(4);
  const matrix<T> a(5, 6, 1), b(6, 7, 2), c(5, 7, 3);
  const matrix<T> expected = multiply(product_split::none, a, b, c);
  with_each_allocation_failing([&] { EXPECT_EQ(multiply(product_split::depth, a, b, c), expected); });
}

}  // namespace
}  // namespace nuq::test
