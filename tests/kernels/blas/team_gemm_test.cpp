/*
 * Checks a matrix product shared by a team of four against the ordinary kernel. All members make
 * the same calls with one handle and one barrier: operation 0 sets the handle, 1 must leave C
 * unchanged, 2 forms the product and 4 sets the handle back to 0.
 */
#include <gtest/gtest.h>

#include "blas/kernels.hpp"
#include "support/numbers.hpp"
#include "threading/barrier.hpp"
#include "threading/team.hpp"

namespace nuq {
namespace {

constexpr detail::kernel_family<nuq_blas_xsgemm_internal_team, nuq_blas_xdgemm_internal_team, nuq_blas_xcgemm_internal_team,
                                nuq_blas_xzgemm_internal_team>
    xgemm_team;

template <class T>
class TeamGemm : public testing::Test {};
TYPED_TEST_SUITE(TeamGemm, test::all_types);

TYPED_TEST(TeamGemm, MembersFormOneProduct) {
  using T = TypeParam;
  const index_t ld = 90, k = 7, slots = 2, team = 0, teams = 1;
  // With beta = 1 a piece of the product that two members both formed would be added twice.
  const T alpha = -1, beta = 1;
  const auto a = test::whole_numbers<T>(ld * ld, 1), b = test::whole_numbers<T>(ld * ld, 2),
             before = test::whole_numbers<T>(ld * ld, 3);
  // The long side is the rows, then the columns. In 3 x 3 neither has enough for one per member.
  for (const auto& [m, n] : {std::pair<index_t, index_t>{83, 5}, {5, 83}, {3, 3}}) {
    auto expected = before, c = before;
    xgemm("N", "N", &m, &n, &k, &alpha, a.data(), &ld, b.data(), &ld, &beta, expected.data(), &ld);
    index_t handle = 0;
    nuq_barrier barrier;
    const auto call = [&](index_t operation) {
      run_team(4, [&, m = m, n = n](index_t rank, index_t size) {
        EXPECT_EQ(xgemm_team("N", "N", &m, &n, &k, &alpha, a.data(), &ld, b.data(), &ld, &beta, c.data(), &ld, &operation,
                             &handle, &team, &slots, &team, &teams, &rank, &size, &barrier),
                  0);
      });
    };
    call(0);
    EXPECT_NE(handle, 0) << "the caller releases what it sees";
    call(1);
    EXPECT_EQ(c, before);
    call(2);
    EXPECT_EQ(c, expected);
    call(4);
    EXPECT_EQ(handle, 0);
  }
}

}  // namespace
}  // namespace nuq
