/*
 * Rank-one updates of a matrix are compared with plain loops, for shapes that are cut among
 * threads in different ways. geru and gerc get the same input and are checked against results
 * without and with a conjugated y, while gemmger conjugates x and also scales the old matrix. Two
 * more tests cover a matrix without columns and a factor that is itself an element of the matrix.
 */
#include "blas/drivers.hpp"
#include "support/matrix.hpp"
#include "support/reports.hpp"
#include "support/strided.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
class Ger : public testing::Test {};
TYPED_TEST_SUITE(Ger, all_types);

struct shape {
  const char* name;
  index_t m, n, incx, incy;
};
// 127 columns are one fewer than ger needs for several threads, and 130 columns on four threads
// are 32 each with 2 left over. The last shape has a single row, so its columns are as short as
// they can be.
const shape shapes[] = {
    {"one kernel call", 20, 127, 1, 1}, {"uneven blocks", 7, 130, 2, -2}, {"a block for each thread", 1, 1000, -1, 3}};

TYPED_TEST(Ger, UpdatesEveryColumnOnce) {
  const TypeParam alpha = make_value<TypeParam>(2, -1);
  for (const shape& s : shapes) {
    SCOPED_TRACE(s.name);
    strided<TypeParam> x(s.m, s.incx, 1), y(s.n, s.incy, 2);
    const matrix<TypeParam> a(s.m, s.n, 3);
    matrix<TypeParam> unconjugated = a, conjugated = a;
    for (index_t j = 0; j < s.n; ++j) {
      for (index_t i = 0; i < s.m; ++i) {
        unconjugated(i, j) += alpha * x[i] * y[j];
        conjugated(i, j) += alpha * x[i] * conjugate(y[j]);
      }
    }
    in_every_team([&] {
      matrix<TypeParam> u = a, c = a;
      driver::geru(&s.m, &s.n, &alpha, x.data(), x.inc(), y.data(), y.inc(), u.data(), u.ld());
      driver::gerc(&s.m, &s.n, &alpha, x.data(), x.inc(), y.data(), y.inc(), c.data(), c.ld());
      EXPECT_EQ(u, unconjugated);
      EXPECT_EQ(c, conjugated);
    });
  }
}

TYPED_TEST(Ger, AcceptsAnyOrderWithoutColumns) {
  const with_reports reports;
  const index_t m = 1, one = 1;
  for (const index_t n : {0, -1}) {
    // One variable serves as factor, x, y and matrix at once, so a write through any of these
    // pointers would show. Even n = -1 must pass without an error report.
    TypeParam number = 1;
    driver::geru(&m, &n, &number, &number, &one, &number, &one, &number, &one);
    EXPECT_EQ(number, TypeParam(1));
  }
  EXPECT_EQ(reports.take(), "");
}

// Without a copy of the factor, some threads would take its new value.
TYPED_TEST(Ger, TheFactorMayStandInTheMatrix) {
  const index_t n = 500, one = 1;
  const with_threads count(8);
  const std::vector<TypeParam> x(n, TypeParam(1));
  // The first element is the factor 3 and becomes 3 + 3 * 1 * 1 = 6 during the update. A thread
  // that read it afterwards would write 3 + 6 = 9. That depends on timing, hence the repeats.
  for (int repeat = 0; repeat < 20; ++repeat) {
    std::vector<TypeParam> a(n * n, TypeParam(3));
    driver::geru(&n, &n, a.data(), x.data(), &one, x.data(), &one, a.data(), &n);
    ASSERT_EQ(a, std::vector<TypeParam>(n * n, TypeParam(6)));
  }
}

TYPED_TEST(Ger, GemmgerScalesAndConjugates) {
  const TypeParam alpha = make_value<TypeParam>(2, -1), beta = make_value<TypeParam>(-1, 3);
  for (const shape& s : shapes) {
    SCOPED_TRACE(s.name);
    strided<TypeParam> x(s.m, s.incx, 1), y(s.n, s.incy, 2);
    const matrix<TypeParam> c(s.m, s.n, 3);
    matrix<TypeParam> wanted = c;
    for (index_t j = 0; j < s.n; ++j)
      for (index_t i = 0; i < s.m; ++i) wanted(i, j) = alpha * conjugate(x[i]) * y[j] + beta * wanted(i, j);
    in_every_team([&] {
      matrix<TypeParam> got = c;
      // The C belongs to x and the T to y, so here x is conjugated and y taken as it is, the
      // reverse of gerc.
      driver::gemmger("C", "T", &s.m, &s.n, &alpha, x.data(), x.inc(), y.data(), y.inc(), &beta, got.data(), got.ld());
      EXPECT_EQ(got, wanted);
    });
  }
}

}  // namespace
}  // namespace nuq::test
