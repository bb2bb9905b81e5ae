/*
 * Tests small routines that larger solvers are built from: factorizations, triangular inversion,
 * plane rotations, norms, sums of squares, random numbers and filling. Where two routines do the
 * same job, a lambda takes the routine as its argument and puts both to the same check. Factors
 * are multiplied back and compared with the given matrix.
 */
#include <gtest/gtest.h>

#include "lapack/check.hpp"
#include "platform/core/lapack/routines.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Pieces : testing::Test {};
TYPED_TEST_SUITE(Pieces, all_types);

const index_t n = 5, one = 1;

template <class T>
matrix<T> well_conditioned(unsigned seed) {
  const matrix<T> a(n, n, fractions<T>(n * n, seed));
  return a * adjoint(a) + identity<T>(n);
}

TYPED_TEST(Pieces, FactorizeWithAndWithoutBlocks) {
  using T = TypeParam;
  const matrix<T> a = well_conditioned<T>(1);
  const index_t backwards = -1;
  index_t info = -1;
  const auto check_lu = [&](const auto& factorize) {
    matrix<T> lu = a;
    std::vector<index_t> ipiv(n);
    factorize(&n, &n, lu.data(), lu.ld(), ipiv.data(), &info);
    EXPECT_EQ(info, 0);
    matrix<T> product = (lower_part(lu, 1) + identity<T>(n)) * upper_part(lu);
    // L times U is the matrix with its rows exchanged. Undoing that takes the exchanges in reverse
    // order, hence the stride of -1.
    core::xlaswp(&n, product.data(), product.ld(), &one, &n, ipiv.data(), &backwards);
    EXPECT_LT(error(product, a), sound);
  };
  check_lu(core::xgetrf);
  check_lu(core::getf2);
  const auto check_cholesky = [&](const auto& factorize) {
    matrix<T> l = a;
    factorize("L", &n, l.data(), l.ld(), &info);
    EXPECT_EQ(info, 0);
    // The upper triangle still holds elements of a and is cut away first.
    EXPECT_LT(error(lower_part(l) * adjoint(lower_part(l)), a), sound);
  };
  check_cholesky(core::xpotrf);
  check_cholesky(core::potf2);
  const auto check_inverse = [&](const auto& invert) {
    matrix<T> inverse = a;
    invert("U", "N", &n, inverse.data(), inverse.ld(), &info);
    EXPECT_EQ(info, 0);
    EXPECT_LT(error(upper_part(inverse) * upper_part(a), identity<T>(n)), 10 * sound);
  };
  check_inverse(core::xtrtri);
  check_inverse(core::trti2);
}

TYPED_TEST(Pieces, KeepInfiniteNumbersOfATriangleToWhatDependsOnThem) {
  using T = TypeParam;
  const index_t order = 20;
  for (const char* uplo : {"U", "L"}) {
    const bool upper = *uplo == 'U';
    const index_t row = upper ? 4 : 15, column = upper ? 15 : 4;
    matrix<T> a = filled<T>(order, order, [](index_t i, index_t j) { return i == j ? T(2) : T(0.125); });
    a(row, column) = std::numeric_limits<real_of<T>>::infinity();
    index_t info = -1;
    core::xtrtri(uplo, "N", &order, a.data(), a.ld(), &info);
    EXPECT_EQ(info, 0);
    for (index_t j = 0; j < order; ++j) {
      for (index_t i = 0; i < order; ++i) {
        // Element (4, 15) of an upper triangle enters the inverse only in rows up to 4 and columns
        // from 15 on. Those may become infinite or NaN. Elsewhere a needless product of zero and
        // infinity would show up as NaN.
        const bool depends = upper ? i <= row && j >= column : i >= row && j <= column;
        EXPECT_TRUE(depends || std::isfinite(std::abs(a(i, j)))) << uplo << i << ' ' << j;
      }
    }
  }
}

TYPED_TEST(Pieces, Rotate) {
  using T = TypeParam;
  using R = real_of<T>;
  // The rows are c, conj(s) and -s, c, as laev2 defines its rotation. lartg has the conjugate at
  // the other sine, so its s is passed conjugated.
  const auto rotation = [](R c, T s) {
    matrix<T> j(2, 2);
    j(0, 0) = j(1, 1) = c;
    j(0, 1) = conjugate(s);
    j(1, 0) = -s;
    return j;
  };
  const matrix<T> x(2, 1, fractions<T>(2, 2));
  R c, larger, smaller;
  T s, r;
  core::lartg(&x(0, 0), &x(1, 0), &c, &s, &r);
  EXPECT_LT(error(rotation(c, conjugate(s)) * x, matrix<T>(2, 1, std::vector<T>{r, 0})), sound);

  const T a = 2, b = make_value<T>(.5, .25), d = -1;
  core::laev2(&a, &b, &d, &larger, &smaller, &c, &s);
  const matrix<T> hermitian(2, 2, std::vector<T>{a, conjugate(b), b, d});
  const matrix<T> diagonal(2, 2, std::vector<T>{T(larger), 0, 0, T(smaller)});
  EXPECT_LT(error(rotation(c, s) * hermitian * adjoint(rotation(c, s)), diagonal), sound);
}

template <class T>
struct RealPieces : testing::Test {};
TYPED_TEST_SUITE(RealPieces, real_types);

TYPED_TEST(RealPieces, RotateRowAfterRow) {
  using T = TypeParam;
  const matrix<T> a(n, n, fractions<T>(n * n, 3));
  // The squares of each pair add up to 1. The third pair exchanges two rows and changes one sign,
  // the fourth changes nothing.
  const std::vector<T> cosines = {T(.6), T(.8), 0, 1}, sines = {T(.8), T(-.6), 1, 0};
  matrix<T> expected = a;
  for (index_t i = 0; i < n - 1; ++i) {
    core::rot_csd(&n, &expected(i, 0), a.ld(), &expected(i + 1, 0), a.ld(), &cosines[i], &sines[i]);
  }
  // The expected rows come from the library itself, so this line ties the direction of rotation to
  // numbers worked out here. Row 0 takes part in the first rotation only.
  EXPECT_NEAR(expected(0, 0), .6 * a(0, 0) + .8 * a(1, 0), 1e-6);
  const auto check = [&](const auto& rotate) {
    matrix<T> result = a;
    rotate("L", "V", "F", &n, &n, cosines.data(), sines.data(), result.data(), result.ld());
    EXPECT_LT(error(result, expected), sound);
  };
  check(core::lasr);
  check(core::lasr_csd);
}

TYPED_TEST(RealPieces, Numbers) {
  using T = TypeParam;
  const T three = 3, four = -4;
  EXPECT_EQ(core::lapy2(&three, &four), 5);
  EXPECT_EQ(core::lamc3(&three, &four), -1);
  T small = std::numeric_limits<T>::min(), large = 1 / small;
  // The range of T is not wide enough for labad to narrow it.
  core::labad(&small, &large);
  EXPECT_EQ(small, std::numeric_limits<T>::min());
}

TYPED_TEST(Pieces, MeasureAndFill) {
  using T = TypeParam;
  using R = real_of<T>;
  const matrix<T> a = well_conditioned<T>(4);
  std::vector<R> work(n);
  const R expected = static_cast<R>(norm(a)), tolerance = 100 * expected * std::numeric_limits<R>::epsilon();
  EXPECT_NEAR(core::ref_lange("1", &n, &n, a.data(), a.ld(), work.data()), expected, tolerance);
  // In this norm a Hermitian matrix may pass as symmetric, since mirrored elements have the same
  // absolute value.
  EXPECT_NEAR(core::ref_lansy("1", "L", &n, a.data(), a.ld(), work.data()), expected, tolerance);
  if constexpr (is_complex<T>) {
    EXPECT_NEAR(core::ref_lanhe("1", "L", &n, a.data(), a.ld(), work.data()), expected, tolerance);
  }
  // lanhs reads from the first subdiagonal up, hence the -1.
  EXPECT_NEAR(core::lanhs("1", &n, a.data(), a.ld(), work.data()), norm(upper_part(a, -1)), tolerance);

  R scale = 1, sum = 1;  // of 1 already
  // lassq keeps a sum of squares as scale^2 * sum and adds to it, so the result is 1 more than the
  // column's own sum.
  core::lassq(&n, a.data(), &one, &scale, &sum);
  const matrix<T> column(n, 1, std::vector<T>(a.data(), a.data() + n));
  EXPECT_NEAR(scale * scale * sum, 1 + std::real((adjoint(column) * column)(0, 0)), 100 * tolerance);

  const index_t uniform = 2;
  // The last number of a seed has to be odd.
  index_t seed[] = {1, 2, 3, 5};
  std::vector<T> random(n);
  core::larnv(&uniform, seed, &n, random.data());
  for (const T& each : random) EXPECT_LT(std::abs(std::real(each)), 1);
  EXPECT_NE(random[0], random[1]);

  matrix<T> filled(n, n, 1);
  const T alpha = 0, beta = 1;
  core::xlaset("A", &n, &n, &alpha, &beta, filled.data(), filled.ld());
  EXPECT_EQ(filled, identity<T>(n));
}

}  // namespace
}  // namespace nuq::test
