#include "blas/level3/tri_iterative.hpp"

#include "blas/level3/triangular_problem.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

template <class T>
class TriangularAlongDiagonal : public testing::Test {};
TYPED_TEST_SUITE(TriangularAlongDiagonal, all_types);

template <operation_code operation, class T, class Driver>
auto routine_of(const Driver& driver) {
  return [&driver](NUQ_ARGS_trmm(T, real_of<T>, index_t)) {
    thread_info ti;
    initialize_thread_info(&ti, 6, 3, 3);
    driver(make_triangular_problem<operation, T>(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb), ti);
  };
}

template <class T, class Driver>
void check(const triangular_case& s, const Driver& driver) {
  const triangular_pair<T> p(s);
  EXPECT_EQ(p.wrong_products(routine_of<op_trmm, T>(driver)), 0);
  EXPECT_LT(p.error_of_solution(routine_of<op_trsm, T>(driver)), 200);
}

TYPED_TEST(TriangularAlongDiagonal, InBlocksOfAnyLength) {
  for_all_letters([](char side, char uplo, char trans, char diag) {
    for (const index_t step : {1, 7, 100}) {
      SCOPED_TRACE(testing::Message() << "blocks of " << step);
      check<TypeParam>({"", side, uplo, trans, diag, side == 'L' ? 24 : 19, side == 'L' ? 19 : 24},
                       [&](const auto& p, const thread_info& ti) { run_along_diagonal(p, ti, step); });
    }
  });
}

TYPED_TEST(TriangularAlongDiagonal, InTheKernelsBlocks) {
  for (char side : {'L', 'R'}) {
    SCOPED_TRACE(side);
    check<TypeParam>({"", side, 'L', 'N', 'N', side == 'L' ? 520 : 40, side == 'L' ? 40 : 520},
                     [](const auto& p, const thread_info& ti) { omp_driver_iterative(p, ti); });
  }
}

}  // namespace
}  // namespace nuq::test
