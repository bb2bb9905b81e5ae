#include "blas/level3/tri_front.hpp"

#include "blas/level3/triangular_problem.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

constexpr double few_roundings = 200;

template <class T>
class Triangular : public testing::Test {};
TYPED_TEST_SUITE(Triangular, all_types);

TYPED_TEST(Triangular, ProductAndSolutionAreInverse) {
  for_all_letters([](char side, char uplo, char trans, char diag) {
    const bool left = side == 'L';
    for (const triangular_case& s : {
             triangular_case{"one kernel call", side, uplo, trans, diag, 16, 9},
             {"one vector", side, uplo, trans, diag, left ? 70 : 1, left ? 1 : 70, 1},
             {"a thread's share each", side, uplo, trans, diag, left ? 120 : 203, left ? 203 : 120},
             {"fewer granules than threads", side, uplo, trans, diag, left ? 160 : 19, left ? 19 : 160},
         }) {
      SCOPED_TRACE(s.name);
      const triangular_pair<TypeParam> p(s);
      const auto check = [&] {
        EXPECT_EQ(p.wrong_products(driver::trmm), 0);
        EXPECT_LT(p.error_of_solution(driver::trsm), few_roundings);
      };
      in_every_team(check);
      const with_kernel_interface older(1);
      in_every_team(check);
    }
  });
}

}  // namespace
}  // namespace nuq::test
