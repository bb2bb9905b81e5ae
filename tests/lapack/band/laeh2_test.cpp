/*
 * Checks that laeh2 multiplies a matrix from the right by a staircase of reflectors just as
 * applying them one by one does. Each case builds the expected product first, then runs the driver
 * in every team and once with a failing allocation.
 */
#include "lapack/drivers.hpp"
#include "lapack/reflectors.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
struct StaircaseOfReflectors : testing::Test {};
TYPED_TEST_SUITE(StaircaseOfReflectors, all_types);

TYPED_TEST(StaircaseOfReflectors, AgreesWithOneAfterTheOther) {
  struct {
    const char* name;
    index_t m, n, nb;
  } const cases[] = {{"one column", 5, 1, 4}, {"one reflector", 5, 2, 4},  {"none longer than 1", 4, 9, 1}, {"wide", 3, 40, 4},
                     {"tall", 150, 21, 5},    {"whole blocks", 10, 21, 4}, {"one block", 10, 8, 8}};
  // Reflectors shorter than this are left out: one of length 1 counts only for cdouble.
  const index_t shortest = std::is_same_v<TypeParam, cdouble> ? 1 : 2;
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const matrix<TypeParam> a(c.m, c.n, fractions<TypeParam>(c.m * c.n, 1)), v(c.n, c.nb, fractions<TypeParam>(c.n * c.nb, 2));
    const std::vector<TypeParam> tau = fractions<TypeParam>(c.n, 3);
    matrix<TypeParam> expected = a;
    // The order matters: blocks run from last to first, the reflectors inside a block forwards.
    // With n = 21 and nb = 5 the blocks start at 20, 15, 10, 5 and 0.
    for (index_t block = (c.n - 1) / c.nb; block >= 0; --block) {
      for (index_t i = 0; i < c.nb; ++i) {
        const index_t first = block * c.nb + i;
        // Also skips first >= n, which keeps tau[first] within bounds.
        if (std::min(c.nb, c.n - first) < shortest) continue;
        expected = times_reflector(expected, tau[first],
                                   [&](index_t k) { return k >= first && k < first + c.nb ? v(k, i) : TypeParam{}; });
      }
    }
    const auto expect_product = [&] {
      matrix<TypeParam> result = a;
      std::vector<TypeParam> work(std::max(c.m, c.n));
      driver::laeh2(&c.m, &c.n, &c.nb, tau.data(), v.data(), v.ld(), result.data(), result.ld(), work.data());
      EXPECT_LT(error(result, expected), sound);
    };
    in_every_team(expect_product);
    // Without this memory the product must still be right.
    controls().fail_allocation = 1;
    expect_product();
    controls().fail_allocation = 0;
  }
}

}  // namespace
}  // namespace nuq::test
