#include "blas/level3/triangular_problem.hpp"

namespace nuq::test {
namespace {

template <class T>
class TrmmKernel : public testing::Test {};
TYPED_TEST_SUITE(TrmmKernel, all_types);

// As many columns of B as one or two registers hold, or not quite, and more, for which A is cut into halves. The order leaves
// some columns of A over.
TYPED_TEST(TrmmKernel, MultipliesFewColumns) {
  constexpr index_t width = 64 / sizeof(real_of<TypeParam>);
  for_all_letters([](char side, char uplo, char trans, char diag) {
    for (const index_t few : {width, 2 * width, 2 * width - 1, index_t{40}}) {
      for (const int alpha : {1, 2}) {
        SCOPED_TRACE(testing::Message() << few << " columns, alpha " << alpha);
        const bool left = side == 'L';
        const triangular_pair<TypeParam> p({"", side, uplo, trans, diag, left ? 259 : few, left ? few : 259, alpha});
        EXPECT_EQ(p.wrong_products(xtrmm), 0);
      }
    }
  });
}

// Few lines of B, and so many that they fill registers.
TYPED_TEST(TrmmKernel, NotANumberReachesOnlyWhatDependsOnIt) {
  using T = TypeParam;
  for_all_letters([](char side, char uplo, char trans, char diag) {
    const bool left = side == 'L', from_first = (uplo == 'L') == (trans == 'N') == left;
    const index_t order = 50;
    const T one{1};
    const std::vector<T> a(order * order, one);
    for (const index_t others : {3, 20, 600})
      for (const index_t missing : {0, 21, 49}) {
        const index_t m = left ? order : others, n = left ? others : order, ldb = m + 1;
        const index_t step = left ? 1 : ldb, to_last = (others - 1) * (left ? ldb : 1);
        std::vector<T> b(ldb * n, one);
        b[missing * step + to_last] = not_a_number<T>;
        xtrmm(&side, &uplo, &trans, &diag, &m, &n, &one, a.data(), &order, b.data(), &ldb);
        for (index_t i = 0; i < order; ++i) {
          const bool depends = from_first ? i >= missing : i <= missing;
          EXPECT_EQ(std::isnan(std::real(b[i * step + to_last])), depends) << i << " of " << others << ", missing " << missing;
        }
      }
  });
}

}  // namespace
}  // namespace nuq::test
