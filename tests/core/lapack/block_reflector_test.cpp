#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <vector>

#include "platform/core/lapack/routines.hpp"
#include "support/numbers.hpp"

namespace nuq::test {
namespace {

template <class T>
struct BlockReflector : testing::Test {};
using element_types = testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(BlockReflector, element_types);

template <class T>
struct matrix {
  index_t rows, columns;
  std::vector<T> values = std::vector<T>(rows * columns);
  T& operator()(index_t i, index_t j) { return values[i + j * rows]; }
};

template <class T>
matrix<T> adjoint(matrix<T> a) {
  matrix<T> result{a.columns, a.rows};
  for (index_t j = 0; j < a.columns; ++j)
    for (index_t i = 0; i < a.rows; ++i) result(j, i) = conjugate(a(i, j));
  return result;
}

template <class T>
matrix<T> operator*(matrix<T> a, matrix<T> b) {
  matrix<T> product{a.rows, b.columns};
  for (index_t j = 0; j < b.columns; ++j)
    for (index_t l = 0; l < a.columns; ++l)
      for (index_t i = 0; i < a.rows; ++i) product(i, j) += a(i, l) * b(l, j);
  return product;
}

// In whole numbers the result is exact. Whatever the routine must not read is NaN.
template <class T>
void check(char side, char trans, char direct, char storev, index_t m, index_t n, index_t k) {
  const T nan = std::numeric_limits<real_of<T>>::quiet_NaN();
  const index_t order = side == 'L' ? m : n, triangle = direct == 'F' ? 0 : order - k;
  matrix<T> v{order, k, whole_numbers<T>(order * k, 1, 2)}, t{k, k, whole_numbers<T>(k * k, 2, 2)};
  matrix<T> c{m, n, whole_numbers<T>(m * n, 3, 2)};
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
  matrix<T> change = side == 'L' ? reflector * c : c * reflector, expected = c;
  for (index_t i = 0; i < m * n; ++i) expected.values[i] -= change.values[i];

  if (storev == 'R') v_given = adjoint(v_given);
  const index_t ldwork = side == 'L' ? n : m;
  std::vector<T> work(ldwork * k + 1, nan);
  core::larfb(&side, &trans, &direct, &storev, &m, &n, &k, v_given.values.data(), &v_given.rows, t_given.values.data(), &k,
              c.values.data(), &m, work.data(), &ldwork);
  EXPECT_EQ(c.values, expected.values);
}

TYPED_TEST(BlockReflector, AgreesWithTheWholeReflectorInAllForms) {
  for (const char side : {'L', 'R'}) {
    for (const char trans : {'N', is_complex<TypeParam> ? 'C' : 'T'}) {
      for (const char direct : {'F', 'B'}) {
        for (const char storev : {'C', 'R'}) {
          const char form[] = {side, trans, direct, storev, 0};
          SCOPED_TRACE(form);
          check<TypeParam>(side, trans, direct, storev, 7, 6, 3);
          check<TypeParam>(side, trans, direct, storev, 3, 3, 3);
        }
      }
    }
  }
}

}  // namespace
}  // namespace nuq::test
