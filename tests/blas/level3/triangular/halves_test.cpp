/*
 * Checks run_recursively on triangles of large order with only 5 lines in B, for all option
 * letters, as a product and as a solve.
 */
#include "blas/level3/triangular/halves.hpp"

#include "blas/level3/triangular_problem.hpp"

namespace nuq::test {
namespace {

template <class T>
class TriangularInHalves : public testing::Test {};
TYPED_TEST_SUITE(TriangularInHalves, all_types);

TYPED_TEST(TriangularInHalves, WithThinRightSides) {
  constexpr index_t order = std::is_same_v<TypeParam, float> ? 1600 : 800, width = 5;
  for_all_letters([](char side, char uplo, char trans, char diag) {
    const bool left = side == 'L';
    check_driver<TypeParam>({"", side, uplo, trans, diag, left ? order : width, left ? width : order},
                            [](const auto& p, const thread_info& ti) {
                              // If the limits move and this shape is no longer worth halving, the
                              // test stops here instead of passing on a problem of the wrong kind.
                              ASSERT_TRUE(is_worth_halving(p, ti));
                              run_recursively(p, ti);
                            });
  });
}

}  // namespace
}  // namespace nuq::test
