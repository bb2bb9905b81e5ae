/*
 * Checks the reduction of a Hermitian band matrix to a real tridiagonal one, with and without the
 * unitary factor Q. A dense matrix is cut to a band, laid out by `stored` and reduced through one
 * of two drivers, whose diagonals come back as a `form`. The result with Q is judged by comparing
 * Q T Q^H with the matrix; the other ways of calling must then give exactly the same `form`.
 * Failing allocations are switched on in shared controls and have to be switched off again.
 */
#include "lapack/drivers.hpp"
#include "lapack/tridiag/reduced.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
struct BandToTridiagonal : testing::Test {};
TYPED_TEST_SUITE(BandToTridiagonal, all_types);

template <class T>
matrix<T> band_matrix(index_t n, index_t kd) {
  const auto full = hermitian_matrix<T>(n, 3);
  return filled<T>(n, n, [&](index_t i, index_t j) { return std::abs(i - j) <= kd ? full(i, j) : T{}; });
}

// The triangle's diagonals as rows, the main one in row `diagonal`.
template <class T>
matrix<T> stored(const matrix<T>& a, index_t kd, bool is_upper, index_t diagonal) {
  // Row `row` of column j holds a(j + row - diagonal, j). For an upper triangle with kd = 4 and
  // its diagonal in row 7, row 3 holds the fourth superdiagonal and rows 0 to 2 are spare. Places
  // outside the band or the matrix get 55, so that a routine which takes them for elements gives a
  // wrong result.
  const index_t n = *a.rows();
  return filled<T>(std::max<index_t>(2 * kd, 1), n, [&](index_t row, index_t j) {
    const index_t i = j + row - diagonal;
    return i >= 0 && i < n && (is_upper ? i <= j : i >= j) && std::abs(i - j) <= kd ? a(i, j) : T(55);
  });
}

// Equality has no tolerance: two reductions match only if all of d and e do.
template <class T>
struct form {
  explicit form(index_t n) : d(n), e(n) {}
  friend bool operator==(const form&, const form&) = default;
  std::vector<real_of<T>> d, e;
};

template <class T>
form<T> without_q(const matrix<T>& a, index_t kd, bool is_upper) {
  const index_t n = *a.rows(), lwork = 8 * kd + 1;
  // For kd = 0 the upper formula would give row -1, so the lone diagonal stays in row 0.
  matrix<T> ab = stored(a, kd, is_upper, is_upper && kd > 0 ? 2 * kd - 1 : 0);
  form<T> f(n);
  std::vector<T> work(lwork);
  index_t info = 7;
  driver::hbrdbn(is_upper ? "U" : "L", &n, &kd, ab.data(), ab.ld(), f.d.data(), f.e.data(), work.data(), &lwork, &info);
  EXPECT_EQ(info, 0);
  return f;
}

template <class T>
form<T> with_q(const matrix<T>& a, index_t kd, bool is_upper, const char* vect, matrix<T>& q) {
  const index_t n = *a.rows();
  // Here the diagonal of an upper triangle is in row kd, not in row 2 kd - 1 as for `hbrdbn`.
  matrix<T> ab = stored(a, kd, is_upper, is_upper ? kd : 0);
  form<T> f(n);
  std::vector<T> work(n + kd);
  const index_t lwork = n + kd;
  index_t info = 7;
  driver::hbrdbm(vect, is_upper ? "U" : "L", &n, &kd, ab.data(), ab.ld(), f.d.data(), f.e.data(), q.data(), q.ld(), work.data(),
                 &lwork, &info);
  EXPECT_EQ(info, 0);
  return f;
}

TYPED_TEST(BandToTridiagonal, HasTheSameSpectrum) {
  for (const index_t n : {1, 2, 3, 20, 67}) {
    // Bands wider than the matrix are included: with n = 1 and kd = 8, `stored` holds one element
    // and filler.
    for (const index_t kd : {index_t{0}, index_t{1}, index_t{2}, index_t{3}, index_t{8}, n - 1}) {
      const auto a = band_matrix<TypeParam>(n, kd);
      for (const int threads : {1, 2, 8}) {
        SCOPED_TRACE(testing::Message() << "n = " << n << ", kd = " << kd << " on " << threads);
        const with_threads count(threads);
        // `turned` starts as the permutation that reverses rows. "U" multiplies it by Q from the
        // right, which must give the rows of Q in reverse order, while "V" builds Q itself.
        matrix<TypeParam> q(n, n),
            turned = filled<TypeParam>(n, n, [&](index_t i, index_t j) { return TypeParam(i + j == n - 1); });
        const form<TypeParam> f = with_q(a, kd, false, "V", q);
        const auto t = tridiagonal<TypeParam>(f.d, f.e);
        EXPECT_LT(orthogonality_error(q), sound);
        EXPECT_LT(norm(q * t * adjoint(q) - a) / norm(a), sound * n * std::numeric_limits<real_of<TypeParam>>::epsilon());
        // The arithmetic is always the same.
        EXPECT_EQ(with_q(a, kd, false, "U", turned), f);
        EXPECT_LT(error(turned, filled<TypeParam>(n, n, [&](index_t i, index_t j) { return q(n - 1 - i, j); })), sound);
        EXPECT_EQ(with_q(a, kd, false, "N", q), f);
        EXPECT_EQ(without_q(a, kd, false), f);
        EXPECT_EQ(without_q(a, kd, true), f);
      }
    }
  }
}

TYPED_TEST(BandToTridiagonal, UpperTrianglesAndMissingMemory) {
  const index_t n = 30, kd = 4;
  const auto a = band_matrix<TypeParam>(n, kd);
  const auto expect_form = [&](bool is_upper) {
    matrix<TypeParam> q(n, n);
    const form<TypeParam> f = with_q(a, kd, is_upper, "V", q);
    EXPECT_LT(error(q * tridiagonal<TypeParam>(f.d, f.e) * adjoint(q), a), sound);
  };
  expect_form(true);
  // Without memory the reduction with Q still has to succeed, whereas `hbrdbn` with 8 kd elements
  // of work gives up in the next test.
  controls().fail_allocation = 1;
  expect_form(false);
  controls().fail_allocation = 0;
}

TYPED_TEST(BandToTridiagonal, WithoutMemoryTheBandIsAsBefore) {
  const index_t n = 30, kd = 4, lwork = 8 * kd;
  for (const bool is_upper : {false, true}) {
    const auto before = stored(band_matrix<TypeParam>(n, kd), kd, is_upper, is_upper ? 2 * kd - 1 : 0);
    matrix<TypeParam> ab = before;
    form<TypeParam> f(n);
    std::vector<TypeParam> work(lwork);
    index_t info = 7;
    controls().fail_allocation = 1;
    driver::hbrdbn(is_upper ? "U" : "L", &n, &kd, ab.data(), ab.ld(), f.d.data(), f.e.data(), work.data(), &lwork, &info);
    controls().fail_allocation = 0;
    EXPECT_EQ(info, -100);
    // The failure has to come before the first write to the band, so the caller still has its
    // matrix.
    EXPECT_EQ(ab, before);
  }
}

TYPED_TEST(BandToTridiagonal, TakesAsMuchWorkAsItAskedFor) {
  const with_threads count(1);
  for (const index_t n : {0, 1, 2, 5})
    for (const index_t kd : {0, 1, 3}) {
      const auto a = band_matrix<TypeParam>(n, kd);
      for (const char* vect : {"N", "V"}) {
        matrix<TypeParam> ab = stored(a, kd, false, 0), q(n, n);
        // One element more than needed gives d and e storage even for n = 0.
        form<TypeParam> f(n + 1);
        std::vector<TypeParam> work(1);
        index_t lwork = -1, info = 7;
        // The first call, with lwork = -1, answers the length in work[0]; the second has to manage
        // with exactly that.
        for (int call = 0; call < 2; ++call) {
          driver::hbrdbm(vect, "L", &n, &kd, ab.data(), ab.ld(), f.d.data(), f.e.data(), q.data(), q.ld(), work.data(), &lwork,
                         &info);
          EXPECT_EQ(info, 0) << vect << ", n = " << n << ", kd = " << kd;
          lwork = static_cast<index_t>(std::real(work[0]));
          work.resize(lwork);
        }
      }
    }
}

TEST(BandToTridiagonal, ResultsDontDependOnTiming) {
  const index_t n = 97, kd = 5;
  const auto a = band_matrix<double>(n, kd);
  // Computed before the team of 8 is set up. A race may show in only one of many runs, hence the
  // repeats.
  const form<double> first = without_q(a, kd, false);
  const with_threads count(8);
  for (int repeat = 0; repeat < 20; ++repeat) ASSERT_EQ(without_q(a, kd, false), first);
}

}  // namespace
}  // namespace nuq::test
