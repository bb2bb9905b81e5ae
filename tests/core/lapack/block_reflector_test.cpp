/*
 * Applies a block reflector I - V op(T) V^H to a matrix through larfb and compares with the
 * product written out in full. check builds V and T twice, once complete for the plain product and
 * once as a caller would hand them over, and the typed test drives it through the sixteen
 * combinations of side, transposition, direction and storage.
 */
#include <gtest/gtest.h>

#include "lapack/check.hpp"
#include "platform/core/lapack/routines.hpp"

namespace nuq::test {
namespace {

template <class T>
struct BlockReflector : testing::Test {};
TYPED_TEST_SUITE(BlockReflector, all_types);

// In whole numbers the result is exact. Whatever the routine must not read is NaN.
template <class T>
void check(char side, char trans, char direct, char storev, index_t m, index_t n, index_t k) {
  const T nan = std::numeric_limits<real_of<T>>::quiet_NaN();
  // First row of V's unit triangle: it takes the top k rows for 'F' and the bottom k for 'B', so
  // order 7 and k 3 give 0 or 4.
  const index_t order = side == 'L' ? m : n, triangle = direct == 'F' ? 0 : order - k;
  matrix<T> v(order, k, whole_numbers<T>(order * k, 1, 2)), t(k, k, whole_numbers<T>(k * k, 2, 2));
  matrix<T> c(m, n, whole_numbers<T>(m * n, 3, 2));
  matrix<T> v_given = v, t_given = t;
  for (index_t j = 0; j < k; ++j) {
    for (index_t i = 0; i < k; ++i) {
      const bool v_is_implied = direct == 'F' ? i <= j : i >= j, t_is_zero = direct == 'F' ? i > j : i < j;
      if (v_is_implied) {
        v(triangle + i, j) = i == j;
        v_given(triangle + i, j) = nan;
      }
      if (t_is_zero) {
        t(i, j) = 0;
        t_given(i, j) = nan;
      }
    }
  }
  const matrix<T> reflector = v * (trans == 'N' ? t : adjoint(t)) * adjoint(v);
  const matrix<T> expected = c - (side == 'L' ? reflector * c : c * reflector);

  if (storev == 'R') v_given = adjoint(v_given);
  const index_t ldwork = side == 'L' ? n : m;
  // The work space starts as NaN too: a value read before it is written would reach c, and NaN
  // equals nothing.
  std::vector<T> work(ldwork * k + 1, nan);
  core::larfb(&side, &trans, &direct, &storev, &m, &n, &k, v_given.data(), v_given.ld(), t_given.data(), t_given.ld(), c.data(),
              c.ld(), work.data(), &ldwork);
  EXPECT_EQ(c, expected);
}

TYPED_TEST(BlockReflector, AgreesWithTheWholeReflectorInAllForms) {
  for (const char side : {'L', 'R'}) {
    for (const char trans : {'N', is_complex<TypeParam> ? 'C' : 'T'}) {
      for (const char direct : {'F', 'B'}) {
        for (const char storev : {'C', 'R'}) {
          const char form[] = {side, trans, direct, storev, 0};
          SCOPED_TRACE(form);
          check<TypeParam>(side, trans, direct, storev, 7, 6, 3);
          // Here V is the triangle alone, as order equals k.
          check<TypeParam>(side, trans, direct, storev, 3, 3, 3);
          check<TypeParam>(side, trans, direct, storev, side == 'L' ? 3 : 20, side == 'L' ? 20 : 3, 3);  // many lines, no V2
        }
      }
    }
  }
}

}  // namespace
}  // namespace nuq::test
