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

}  // namespace
}  // namespace nuq::test
