/*
 * Checks run_along_diagonal through check_driver, as a product and as a solve, first with block
 * lengths given by the test and then with the length left to the driver.
 */
#include "blas/level3/triangular/along_diagonal.hpp"

#include "blas/level3/triangular_problem.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

template <class T>
class TriangularAlongDiagonal : public testing::Test {};
TYPED_TEST_SUITE(TriangularAlongDiagonal, all_types);

TYPED_TEST(TriangularAlongDiagonal, InBlocksOfAnyLength) {
  for_all_letters([](char side, char uplo, char trans, char diag) {
    // The triangle has order 24 on either side, so this makes 24 blocks of 1, three blocks of 7
    // with 3 left over, and one block longer than the whole triangle.
    for (const index_t step : {1, 7, 100}) {
      SCOPED_TRACE(testing::Message() << "blocks of " << step);
      check_driver<TypeParam>({"", side, uplo, trans, diag, side == 'L' ? 24 : 19, side == 'L' ? 19 : 24},
                              [&](const auto& p, const thread_info& ti) { run_along_diagonal(p, ti, step); });
    }
  });
}

TYPED_TEST(TriangularAlongDiagonal, InTheKernelsBlocks) {
  for (char side : {'L', 'R'}) {
    SCOPED_TRACE(side);
    check_driver<TypeParam>({"", side, 'L', 'N', 'N', side == 'L' ? 520 : 40, side == 'L' ? 40 : 520},
                            [](const auto& p, const thread_info& ti) { run_along_diagonal(p, ti); });
  }
}

}  // namespace
}  // namespace nuq::test
