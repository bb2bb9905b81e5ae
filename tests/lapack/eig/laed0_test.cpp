/*
 * Solves symmetric tridiagonal eigenproblems by divide and conquer and judges the results by their
 * residuals, not by stored numbers. Generators supply matrices whose halves merge in different
 * ways. solve brings the workspace and overwrites the matrix with its eigenvalues and q with
 * vectors, so the checks hand it copies and keep the given matrix. The vectors must then be
 * orthogonal, the values ascending, and the matrix times the vectors equal to the vectors times
 * the values. The tests vary order, scale, threads and failing allocations, and finally provoke
 * errors.
 */
#include <cmath>

#include "lapack/check.hpp"
#include "lapack/drivers.hpp"
#include "support/reports.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
struct DivideAndConquer : testing::Test {};
TYPED_TEST_SUITE(DivideAndConquer, all_types);

template <class R>
struct tridiagonal {
  // d is the diagonal, and e[i] couples rows i and i + 1. The generators make e as long as d;
  // times leaves its last element out.
  std::vector<R> d, e;

  matrix<R> times(const matrix<R>& x) const {
    const index_t n = *x.rows();
    return filled<R>(n, *x.columns(), [&](index_t i, index_t j) {
      return d[i] * x(i, j) + (i > 0 ? e[i - 1] * x(i - 1, j) : 0) + (i + 1 < n ? e[i] * x(i + 1, j) : 0);
    });
  }
};

template <class R>
tridiagonal<R> random_matrix(index_t n) {
  return {fractions<R>(n, 1), fractions<R>(n, 2)};
}
// Pairs of eigenvalues that agree in all digits: most are settled before any equation is solved.
template <class R>
tridiagonal<R> wilkinson_matrix(index_t n) {
  // For n = 5 the diagonal is 3, 2, 1, 2, 3 and for n = 4 it is 2.5, 1.5, 1.5, 2.5. The cast comes
  // before the division, which keeps the halves.
  tridiagonal<R> result{std::vector<R>(n), std::vector<R>(n, 1)};
  for (index_t i = 0; i < n; ++i) result.d[i] = static_cast<R>(std::abs(2 * i - (n - 1))) / 2 + 1;
  return result;
}
// Many small matrices that hang together by little: eigenvalues in tight clusters.
template <class R>
tridiagonal<R> glued_matrix(index_t n) {
  constexpr index_t piece = 21;
  tridiagonal<R> result{std::vector<R>(n), std::vector<R>(n, 1)};
  for (index_t i = 0; i < n; ++i) {
    // A full piece has the diagonal 10, 9 and so on down to 0 and up to 10 again. Its last row is
    // coupled to the next piece by -8 epsilon, where other neighbours have 1.
    result.d[i] = static_cast<R>(std::abs(i % piece - piece / 2));
    if (i % piece == piece - 1) result.e[i] = -8 * std::numeric_limits<R>::epsilon();
  }
  return result;
}
template <class R>
tridiagonal<R> diagonal_matrix(index_t n) {
  // Without any coupling the eigenvalues are the diagonal elements, put in ascending order.
  return {fractions<R>(n, 3), std::vector<R>(n)};
}

// LAPACK's sizes.
index_t work_length(index_t n) { return 1 + 3 * n + 2 * n * static_cast<index_t>(std::ceil(std::log2(n))) + 3 * n * n; }
index_t iwork_length(index_t n) { return 6 + 6 * n + 5 * n * static_cast<index_t>(std::ceil(std::log2(n))); }

template <class T>
index_t solve(index_t mode, tridiagonal<real_of<T>>& t, matrix<T>& q) {
  const index_t n = static_cast<index_t>(t.d.size());
  matrix<T> store(n, n);
  std::vector<real_of<T>> work(work_length(n));
  std::vector<index_t> iwork(iwork_length(n));
  // Neither success nor the number of an argument, so a call that leaves info alone can't pass for
  // a good one.
  index_t info = -99;
  // The complex routines take no mode: they update the q they are given, as mode 1 does for real
  // types.
  if constexpr (is_complex<T>) {
    driver::laed0(q.rows(), &n, t.d.data(), t.e.data(), q.data(), q.ld(), store.data(), store.ld(), work.data(), iwork.data(),
                  &info);
  } else {
    driver::laed0(&mode, q.rows(), &n, t.d.data(), t.e.data(), q.data(), q.ld(), store.data(), store.ld(), work.data(),
                  iwork.data(), &info);
  }
  return info;
}

// A unitary matrix with more rows than columns, cheap to make: reflections of the unit vectors.
template <class T>
matrix<T> orthogonal_columns(index_t rows, index_t columns) {
  const std::vector<T> v = fractions<T>(rows, 4);
  real_of<T> norm2 = 0;
  for (const T& x : v) norm2 += std::norm(x);
  // The first columns of I - 2 v v^H / |v|^2, which is unitary for any v but 0.
  return filled<T>(rows, columns, [&](index_t i, index_t j) { return T(i == j) - T(2 / norm2) * v[i] * conjugate(v[j]); });
}

template <class T>
void expect_solved(const char* name, const tridiagonal<real_of<T>>& t) {
  using R = real_of<T>;
  const index_t n = static_cast<index_t>(t.d.size());
  SCOPED_TRACE(testing::Message() << name << ' ' << n);
  const auto expect_eigenpairs = [&](const std::vector<R>& values, const matrix<R>& vectors) {
    EXPECT_TRUE(std::is_sorted(values.begin(), values.end()));
    EXPECT_LT(orthogonality_error(vectors), sound);
    const matrix<R> scaled = filled<R>(n, n, [&](index_t i, index_t j) { return vectors(i, j) * values[j]; });
    EXPECT_LT(error(t.times(vectors), scaled), sound);
  };
  const matrix<T> q = orthogonal_columns<T>(n + 5, n);
  matrix<T> vectors = q;
  tridiagonal<R> solved = t;
  ASSERT_EQ(solve(1, solved, vectors), 0);
  // The routine has multiplied q by the vectors of the tridiagonal matrix. Since q^H q = I, this
  // product gives those back, and they are real even for complex types. Anything outside the span
  // of q is lost here and leaves the columns too short to pass as orthonormal.
  const matrix<T> own = adjoint(q) * vectors;
  expect_eigenpairs(solved.d, filled<R>(n, n, [&](index_t i, index_t j) { return std::real(own(i, j)); }));

  if constexpr (!is_complex<T>) {
    matrix<T> of_tridiagonal(n, n, 5);  // what stands there before doesn't count
    tridiagonal<R> again = t, values = t;
    ASSERT_EQ(solve(2, again, of_tridiagonal), 0);
    expect_eigenpairs(again.d, of_tridiagonal);
    ASSERT_EQ(solve(0, values, of_tridiagonal), 0);
    // The values ascend, so the largest in absolute value stands at one of the ends. Rounding
    // errors are measured by it, and small orders are still allowed 30 units.
    const R unit = std::numeric_limits<R>::epsilon() * std::max(std::abs(values.d[0]), std::abs(values.d[n - 1]));
    const R tolerance = static_cast<R>(std::max<index_t>(n, 30)) * unit;
    for (index_t i = 0; i < n; ++i) EXPECT_NEAR(values.d[i], again.d[i], tolerance);
  }
}

template <class T>
void expect_all_solved(index_t n) {
  using R = real_of<T>;
  expect_solved<T>("random", random_matrix<R>(n));
  expect_solved<T>("Wilkinson", wilkinson_matrix<R>(n));
  expect_solved<T>("glued", glued_matrix<R>(n));
}

TYPED_TEST(DivideAndConquer, SolvesSmallProblemsInEveryTeam) {
  in_every_team([] {
    for (const index_t n : {1, 2, 25, 26, 60}) expect_all_solved<TypeParam>(n);
    expect_solved<TypeParam>("diagonal", diagonal_matrix<real_of<TypeParam>>(60));
  });
}

TYPED_TEST(DivideAndConquer, SolvesProblemsOfAnySize) {
  using R = real_of<TypeParam>;
  // The last two sizes bring the entries near the smallest normal and the largest finite number,
  // where plain squares would underflow or overflow.
  for (const R size :
       {R(1e-14), R(1e-35), R(1e30), 1000 * std::numeric_limits<R>::min(), std::numeric_limits<R>::max() / 1000}) {
    tridiagonal<R> t = random_matrix<R>(200);
    for (R& x : t.d) x *= size;
    for (R& x : t.e) x *= size;
    tridiagonal<R> solved = t;
    matrix<TypeParam> q = filled<TypeParam>(200, 200, [](index_t i, index_t j) { return TypeParam(i == j); });
    ASSERT_EQ(solve(1, solved, q), 0);
    // Compared in numbers near 1, whose products are finite.
    for (R& x : t.d) x /= size;
    for (R& x : t.e) x /= size;
    const matrix<R> vectors = filled<R>(200, 200, [&](index_t i, index_t j) { return std::real(q(i, j)); });
    EXPECT_LT(orthogonality_error(vectors), sound) << size;
    EXPECT_LT(error(t.times(vectors),
                    filled<R>(200, 200, [&](index_t i, index_t j) { return vectors(i, j) * (solved.d[j] / size); })),
              sound)
        << size;
  }
}

TYPED_TEST(DivideAndConquer, SolvesLargeOnes) {
  const with_threads count(8);
  expect_all_solved<TypeParam>(400);
  expect_solved<TypeParam>("glued", glued_matrix<real_of<TypeParam>>(1300));
}

TEST(DivideAndConquer, SharesItsLastMergesOfAnyKind) {
  const with_threads count(8);
  expect_solved<double>("random", random_matrix<double>(1300));
  // The cap holds from here to the end of the test; the random matrix above runs without it.
  const with_granted cap(3);
  expect_solved<double>("Wilkinson", wilkinson_matrix<double>(1300));
  expect_solved<double>("diagonal", diagonal_matrix<double>(450));
}

TEST(DivideAndConquer, WorksWithoutBuffers) {
  const with_threads count(4);
  for (int n = 1; n <= 6; ++n) {  // those of the merges; products have their own tests
    controls().fail_allocation = n;
    expect_solved<double>("random", random_matrix<double>(450));
    // Set back in each pass, or the last setting would outlast the test.
    controls().fail_allocation = 0;
  }
}

TEST(DivideAndConquer, NamesWhatFailed) {
  const with_reports reports;
  const with_threads count(4);
  tridiagonal<double> t = random_matrix<double>(60);
  t.d[50] = std::numeric_limits<double>::quiet_NaN();  // in the last of four problems
  matrix<double> q(60, 60);
  // A failure is given as first * (n + 1) + last, with rows counted from 1. Sixty rows halved
  // twice make four problems of 15, and d[50] is row 51, in the one from 46 to 60.
  EXPECT_EQ(solve(2, t, q), 46 * 61 + 60);

  const index_t n = 60, small = 59, mode = 1, wrong_mode = 3;
  index_t info;
  // q also serves as the store, t.d as work, and iwork is null, so these calls rely on being
  // refused before any array is used. Where several arguments are wrong the first one counts: 59
  // rows together with ldq = 59 give -2.
  const auto result = [&](const index_t& which, const index_t& rows, const index_t& ldq, const index_t& ldqs) {
    driver::laed0(&which, &rows, &n, t.d.data(), t.e.data(), q.data(), &ldq, q.data(), &ldqs, t.d.data(), nullptr, &info);
    return info;
  };
  EXPECT_EQ(result(wrong_mode, small, n, n), -1);
  EXPECT_EQ(result(mode, small, small, n), -2);
  EXPECT_EQ(result(mode, n, small, small), -7);
  EXPECT_EQ(result(mode, n, n, small), -9);
  // The failed solve above isn't among the reports, which name wrong arguments alone.
  EXPECT_EQ(reports.take(), "DLAED0 1;DLAED0 2;DLAED0 7;DLAED0 9;");
}

}  // namespace
}  // namespace nuq::test
