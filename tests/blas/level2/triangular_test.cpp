#include <limits>

#include "blas/drivers.hpp"
#include "support/matrix.hpp"
#include "support/strided.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
class Triangular : public testing::Test {};
TYPED_TEST_SUITE(Triangular, all_types);

struct letters {
  const char *uplo, *trans, *diag;
};
const letters all_letters[] = {{"U", "N", "N"}, {"U", "T", "U"}, {"U", "C", "N"},
                               {"L", "N", "U"}, {"L", "T", "N"}, {"L", "C", "U"},
                               {"?", "R", "N"}};  // taken for L, T, N

// Elements that may not be read are NaN.
template <class T>
matrix<T> triangle(index_t n, const letters& l) {
  matrix<T> a(n, n, 1);
  for (index_t j = 0; j < n; ++j)
    for (index_t i = 0; i < n; ++i)
      if (i == j ? *l.diag == 'U' : (i < j) != (*l.uplo == 'U')) a(i, j) = std::numeric_limits<real_of<T>>::quiet_NaN();
  return a;
}

template <class T>
strided<T> product(matrix<T>& a, const letters& l, strided<T> x) {
  const index_t n = *x.n();
  strided<T> result = x;
  for (index_t i = 0; i < n; ++i) result[i] = *l.diag == 'U' ? x[i] : T{};
  for (index_t j = 0; j < n; ++j) {
    const index_t first = *l.uplo == 'U' ? 0 : j, last = *l.uplo == 'U' ? j : n - 1;
    for (index_t i = first; i <= last; ++i) {
      if (i == j && *l.diag == 'U') continue;
      if (*l.trans == 'N')
        result[i] += a(i, j) * x[j];
      else
        result[j] += (*l.trans == 'C' ? conjugate(a(i, j)) : a(i, j)) * x[i];
    }
  }
  return result;
}

TYPED_TEST(Triangular, ProductsAgreeWithPlainLoops) {
  for (index_t n : {70, 203, 1030}) {
    for (const letters& l : all_letters) {
      for (index_t inc : {1, -2}) {
        SCOPED_TRACE(testing::Message() << l.uplo << l.trans << l.diag << ", n = " << n << ", step " << inc);
        matrix<TypeParam> a = triangle<TypeParam>(n, l);
        const strided<TypeParam> x(n, inc, 2), wanted = product(a, l, x);
        const auto check = [&] {
          strided<TypeParam> got = x;
          driver::trmv(l.uplo, l.trans, l.diag, &n, a.data(), a.ld(), got.data(), got.inc());
          EXPECT_EQ(got, wanted);
        };
        in_every_team(check);
        const with_threads count(8);
        with_each_allocation_failing(check);
      }
    }
  }
}

TYPED_TEST(Triangular, SolvesUndoProducts) {
  const index_t n = 40;
  for (const letters& l : all_letters) {
    matrix<TypeParam> a = triangle<TypeParam>(n, l);
    // Whole numbers stay exact through the solve when it divides by twos.
    for (index_t i = 0; i < n && *l.diag == 'N'; ++i) a(i, i) = 2;
    const strided<TypeParam> wanted(n, -1, 2);
    strided<TypeParam> x = product(a, l, wanted);
    driver::trsv(l.uplo, l.trans, l.diag, &n, a.data(), a.ld(), x.data(), x.inc());
    EXPECT_EQ(x, wanted) << l.uplo << l.trans << l.diag;
  }
}

}  // namespace
}  // namespace nuq::test
