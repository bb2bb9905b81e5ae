/*
 * Most tests go through gemv_problem, which builds the operands, works out the answer with plain
 * loops and compares it with what the driver makes of a copy of y. A table supplies shapes, steps
 * and letters, and some tests change single fields before they call check. Others call the driver
 * directly, for NaN that must appear, for results that must not depend on where y lies in memory,
 * and for a y with step zero.
 */
#include <limits>

#include "blas/drivers.hpp"
#include "support/matrix.hpp"
#include "support/strided.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
class Gemv : public testing::Test {};
TYPED_TEST_SUITE(Gemv, all_types);

// A product, its operands and the answer of plain loops.
template <class T>
struct gemv_problem {
  const char* trans;
  index_t m, n;
  T alpha = make_value<T>(2, -1), beta;
  matrix<T> a;
  // The order of y and wanted matters: members are initialized as declared, and wanted starts as a
  // copy of y, from which it gets its length and step.
  strided<T> x, y, wanted;

  gemv_problem(const char* trans, index_t m, index_t n, index_t incx, index_t incy, T beta)
      : trans(trans),
        m(m),
        n(n),
        beta(beta),
        a(m, n, 1),
        x(*trans == 'N' ? n : m, incx, 2),
        y(*trans == 'N' ? m : n, incy, 3),
        wanted(y) {
    for (index_t i = 0; i < *y.n(); ++i) wanted[i] = beta == T{} ? T{} : beta * y[i];
    for (index_t j = 0; j < n; ++j) {
      for (index_t i = 0; i < m; ++i) {
        // Every letter but N takes the transposed path and only C conjugates, so R and X in the
        // table below are expected to act like T. The lengths of x and y follow the same rule: n
        // and m for N, m and n for the rest.
        if (*trans == 'N')
          wanted[i] += alpha * a(i, j) * x[j];
        else
          wanted[j] += alpha * (*trans == 'C' ? conjugate(a(i, j)) : a(i, j)) * x[i];
      }
    }
    // Nobody may read what beta = 0 is going to overwrite.
    for (index_t i = 0; beta == T{} && i < *y.n(); ++i) y[i] = std::numeric_limits<real_of<T>>::quiet_NaN();
  }

  void check() {
    // The driver works on a copy, so check can be repeated for every team and every failing
    // allocation. wanted holds ordinary numbers when beta is 0, so a NaN read from the old y shows
    // up as a difference.
    strided<T> got = y;
    driver::gemv(trans, &m, &n, &alpha, a.data(), a.ld(), x.data(), x.inc(), &beta, got.data(), got.inc());
    EXPECT_EQ(got, wanted);
  }
};

TYPED_TEST(Gemv, AgreesWithPlainLoops) {
  struct row {
    const char *name, *trans;
    index_t m, n, incx, incy;
    double beta;
  };
  for (const row& r : {
           row{"small", "N", 30, 20, 1, 1, 2},
           {"rows of the result", "N", 1501, 90, 1, 1, 2},
           {"rows of the result, with steps", "N", 1501, 90, -2, -1, 0},
           {"fewer rows than threads", "N", 5, 4000, 1, 2, 1},
           {"sums over columns", "N", 101, 2000, 2, -3, 2},
           {"sums over columns, old values ignored", "N", 101, 2000, 1, 1, 0},
           {"columns", "T", 90, 1501, -1, 2, 2},
           {"conjugated columns", "C", 90, 1501, 1, 1, 0},
           {"sums over rows", "T", 20001, 13, 2, -1, 2},
           {"conjugated sums over rows", "C", 20001, 13, 1, 1, 1},
           {"columns, by a letter that the kernel knows otherwise", "R", 1501, 90, 1, 1, 2},
           {"sums over rows, by a letter that the kernel refuses", "X", 20001, 13, 1, 1, 0},
       }) {
    SCOPED_TRACE(r.name);
    gemv_problem<TypeParam> problem(r.trans, r.m, r.n, r.incx, r.incy, TypeParam(r.beta));
    in_every_team([&] { problem.check(); });
    const with_threads count(8);
    // An allocation that fails may change how the work is done but not the answer.
    with_each_allocation_failing([&] { problem.check(); });
  }
}

TYPED_TEST(Gemv, LeavesYAloneWithoutAMatrix) {
  gemv_problem<TypeParam> problem("N", 10, 0, 1, 1, TypeParam(1));
  // This has to come after the constructor, which saw beta = 1 and therefore made wanted equal to
  // y. The check now demands that y keeps its values when there are no columns, although beta = 0
  // would otherwise overwrite them.
  problem.beta = 0;
  problem.check();
}

// Multiplied by a complex one, its imaginary part would be NaN.
TYPED_TEST(Gemv, InfinityStaysInfinite) {
  const TypeParam infinity = std::numeric_limits<real_of<TypeParam>>::infinity();
  for (const auto& [trans, m, n] : {std::tuple{"N", 101, 2000}, {"T", 20001, 13}, {"N", 5, 5}, {"T", 5, 5}}) {
    for (const TypeParam alpha : {0, 1}) {
      gemv_problem<TypeParam> problem(trans, m, n, 1, 1, TypeParam(1));
      std::fill_n(problem.x.data(), *problem.x.n(), TypeParam{});
      std::fill_n(problem.y.data(), *problem.y.n(), infinity);
      // The answer is written in directly, because the constructor formed wanted from the old y.
      // With x all zero the product adds 0, and beta = 1 must leave infinity as it is. Filling n
      // elements from data() reaches the whole vector since the steps are 1.
      std::fill_n(problem.wanted.data(), *problem.y.n(), infinity);
      problem.alpha = alpha;
      in_every_team([&] { problem.check(); });
    }
  }
}

// 0 times infinity is NaN, in the last column too.
TYPED_TEST(Gemv, ZerosDontHideInfinity) {
  using T = TypeParam;
  for (const auto& [trans, m, n] : {std::tuple{"N", 5, 5}, {"N", 70, 1}, {"N", 90, 70}, {"T", 90, 70}, {"C", 90, 70}}) {
    for (const index_t step : {1, -2})
      for (const T beta : {0, 1, 2}) {
        SCOPED_TRACE(testing::Message() << trans << ' ' << m << " x " << n << ", step " << step << ", beta " << beta);
        gemv_problem<T> p(trans, m, n, step, step, beta);
        for (index_t i = 0; i < *p.x.n(); ++i) p.x[i] = 0;
        p.a(m - 1, n - 1) = std::numeric_limits<real_of<T>>::infinity();
        driver::gemv(trans, &p.m, &p.n, &p.alpha, p.a.data(), p.a.ld(), p.x.data(), p.x.inc(), &beta, p.y.data(), p.y.inc());
        const index_t last = *p.y.n() - 1;
        // Only NaN differs from itself. The infinite corner of the matrix meets a zero of x in the
        // last result alone, so that one must be NaN and the others must not. For beta = 0 the
        // constructor has put NaN into y, so the loop below also shows that old values aren't
        // read.
        EXPECT_NE(p.y[last], p.y[last]);
        for (index_t i = 0; i < last; ++i) EXPECT_EQ(p.y[i], p.y[i]) << i;
      }
  }
}

// The last rows of a kernel call are added up in another order than those before, so the cuts between threads show. Complex
// results are reproducible in every mode.
TYPED_TEST(Gemv, ReproducibleResultsDontDependOnWhereYStands) {
  const index_t m = 20000, n = 30, one = 1;
  const TypeParam alpha = 1, beta = 0;
  // Fractions are rounded when they are added, so another order of additions can change the last
  // bits. Whole numbers would hide that.
  const auto a = fractions<TypeParam>(m * n, 1), x = fractions<TypeParam>(n, 2);
  const with mode(controls().cbwr_mode, is_complex<TypeParam> ? 1 : 8);
  const with_threads count(7);
  // Lets y start at offset within its buffer and then drops the elements before it, so that
  // results from different alignments can be compared place by place. The comparison is for
  // equality, without a tolerance.
  const auto result = [&](index_t offset) {
    std::vector<TypeParam> y(m + offset);
    driver::gemv("N", &m, &n, &alpha, a.data(), &m, x.data(), &one, &beta, y.data() + offset, &one);
    y.erase(y.begin(), y.begin() + offset);
    return y;
  };
  const auto first = result(0);
  for (index_t offset : {1, 2, 3, 5}) EXPECT_EQ(result(offset), first) << offset;
}

// All results in one place: threads would lose each other's.
TYPED_TEST(Gemv, OneElementTakesAllResults) {
  const index_t m = 2000, n = 100, one = 1, still = 0;
  const TypeParam alpha = 1, beta = 1;
  matrix<TypeParam> a(m, n, 1);
  const auto x = whole_numbers<TypeParam>(n, 2);
  // Step zero makes all 2000 rows add to the same y, so the run with one thread serves as the
  // reference for the run with eight.
  const auto result = [&](int threads) {
    const with_threads count(threads);
    TypeParam y = 5;
    driver::gemv("N", &m, &n, &alpha, a.data(), a.ld(), x.data(), &one, &beta, &y, &still);
    return y;
  };
  EXPECT_EQ(result(8), result(1));
}

}  // namespace
}  // namespace nuq::test
