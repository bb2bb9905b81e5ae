/*
 * Factors symmetric and Hermitian indefinite matrices with the panel routines lasyf and lahef,
 * which stop after some columns and say in kb how many they finished. factor_full calls them on
 * what is left until the matrix is done, and solution_error judges the factors by solving with
 * them. The packed routines are held against the full ones for one panel. for_each_problem runs a
 * test body once per kind of matrix and thread limit.
 */
#include "lapack/check.hpp"
#include "lapack/drivers.hpp"
#include "lapack/lu/factors.hpp"
#include "platform/core/lapack/routines.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

template <class T>
struct PivotPanels : testing::Test {};
TYPED_TEST_SUITE(PivotPanels, all_types);

template <class T>
struct problem {
  bool is_hermitian, is_upper;
  matrix<T> a;
  // Counted from 1 in the whole matrix, and negative for the rows of a 2 by 2 pivot.
  std::vector<index_t> pivots;
  index_t info = 0;

  const char* uplo() const { return is_upper ? "U" : "L"; }
  index_t n() const { return *a.rows(); }
};

// Mirrors the lower triangle of the values, conjugated if Hermitian, and keeps the diagonal real.
// Without a diagonal the first pivot cannot be a single element, so 2 by 2 pivots are needed.
template <class T>
matrix<T> indefinite_matrix(index_t n, bool is_hermitian, bool has_diagonal) {
  const matrix<T> values(n, n, fractions<T>(n * n, 3));
  return filled<T>(n, n, [&](index_t i, index_t j) {
    if (i == j) return has_diagonal ? T(std::real(values(i, i))) : T{};
    const T x = values(std::max(i, j), std::min(i, j));
    return is_hermitian && i < j ? conjugate(x) : x;
  });
}

// Factors panel by panel. A lower triangle's rest begins behind the panel and counts its pivots from there.
template <class T>
void factor_full(problem<T>& p, index_t width) {
  index_t done = 0;
  matrix<T> w(p.n(), std::max(width, p.n()));
  while (done < p.n()) {
    // An upper triangle is eliminated from its last column, so what is left of it begins at 0. A
    // panel may end one column short of nb to keep a 2 by 2 pivot whole, hence the extra column at
    // the end: with rest = 5, nb = 6 lets kb reach 5.
    const index_t rest = p.n() - done, start = p.is_upper ? 0 : done, nb = rest <= width ? rest + 1 : width;
    index_t kb = 0, info = 7;
    std::vector<index_t> pivots(rest);
    matrix<T> work(p.n(), nb);
    if constexpr (is_complex<T>) {
      if (p.is_hermitian) {
        driver::lahef(p.uplo(), &rest, &nb, &kb, &p.a(start, start), p.a.ld(), pivots.data(), work.data(), work.ld(), &info);
      }
    }
    if (!p.is_hermitian) {
      driver::lasyf(p.uplo(), &rest, &nb, &kb, &p.a(start, start), p.a.ld(), pivots.data(), work.data(), work.ld(), &info);
    }
    ASSERT_EQ(info, 0);
    ASSERT_TRUE(kb == rest || kb == nb || kb == nb - 1);
    // With start = 8 a lower pivot of 5 becomes 13 and -5 becomes -13, so the sign survives the
    // shift. For an upper triangle with rest = 53 the finished pivots lie at 52 and below.
    for (index_t i = 0; i < kb; ++i) {
      const index_t at = p.is_upper ? rest - 1 - i : i;
      p.pivots[start + at] = pivots[at] + (pivots[at] > 0 ? start : -start);
    }
    done += kb;
  }
}

// Solves with the archive's routine, which reads the same factors.
template <class T>
double solution_error(const problem<T>& p, const matrix<T>& a) {
  const index_t n = p.n(), nrhs = 2;
  const matrix<T> x(n, nrhs, fractions<T>(n * nrhs, 4));
  matrix<T> b = a * x;
  index_t info = 7;
  if constexpr (is_complex<T>) {
    if (p.is_hermitian) core::xhetrs(p.uplo(), &n, &nrhs, p.a.data(), p.a.ld(), p.pivots.data(), b.data(), b.ld(), &info);
  }
  if (!p.is_hermitian) core::xsytrs(p.uplo(), &n, &nrhs, p.a.data(), p.a.ld(), p.pivots.data(), b.data(), b.ld(), &info);
  EXPECT_EQ(info, 0);
  // By now b holds the computed solution. Dividing by n, the precision and both norms lets one
  // limit serve for different sizes and types.
  return norm(a * b - a * x) / (static_cast<double>(n) * std::numeric_limits<real_of<T>>::epsilon() * norm(a) * norm(b));
}

template <class Body>
void for_each_problem(bool is_complex, const Body& body) {
  for (const int granted : {1, 3, 8}) {
    const with_threads count(8);
    const with_granted cap(granted);
    for (const bool is_hermitian : {false, true}) {
      if (is_hermitian && !is_complex) continue;
      for (const bool is_upper : {false, true}) {
        for (const bool has_diagonal : {false, true}) {
          SCOPED_TRACE(testing::Message() << is_hermitian << is_upper << has_diagonal << " on " << granted);
          body(is_hermitian, is_upper, has_diagonal);
        }
      }
    }
  }
}

TYPED_TEST(PivotPanels, FactorTheMatrix) {
  for_each_problem(is_complex<TypeParam>, [](bool is_hermitian, bool is_upper, bool has_diagonal) {
    for (const index_t n : {2, 40, 61}) {
      const auto a = indefinite_matrix<TypeParam>(n, is_hermitian, has_diagonal);
      problem<TypeParam> p{is_hermitian, is_upper, a, std::vector<index_t>(n)};
      if constexpr (is_complex<TypeParam>) {
        // The copy in a stays real on its diagonal, so a routine that read these parts would miss
        // the solution.
        for (index_t i = 0; is_hermitian && i < n; ++i) p.a(i, i) += TypeParam(0, 100);  // nobody reads it
      }
      factor_full(p, 8);
      EXPECT_LT(solution_error(p, a), sound) << n;
    }
  });
}

// The reciprocals of nearly all pivots are infinite. L is that of the matrix in its usual size, and D tiny.
TYPED_TEST(PivotPanels, FactorMatricesOfTheSmallestNumbers) {
  static constexpr auto smallest = std::numeric_limits<real_of<TypeParam>>::min();
  for_each_problem(is_complex<TypeParam>, [](bool is_hermitian, bool is_upper, bool has_diagonal) {
    const index_t n = 30;
    problem<TypeParam> p{is_hermitian, is_upper, indefinite_matrix<TypeParam>(n, is_hermitian, has_diagonal),
                         std::vector<index_t>(n)};
    problem<TypeParam> of_tiny = p;
    of_tiny.a = tiny(p.a);
    factor_full(p, 8);
    factor_full(of_tiny, 8);
    EXPECT_EQ(of_tiny.pivots, p.pivots);
    const auto factors = filled<TypeParam>(n, n, [&](index_t i, index_t j) {
      const TypeParam x = of_tiny.a(i, j);
      // Elements of D are told by their size and scaled back: 3 was stored as 3 * min / 8, which
      // divided by min is 0.375 and times 8 is 3 again. The division comes first because 8 / min
      // overflows.
      return std::abs(x) < 100 * smallest ? x / smallest * real_of<TypeParam>(8) : x;
    });
    EXPECT_LT(error(factors, p.a), 100 * sound);  // growing elements lose digits in both
  });
}

TYPED_TEST(PivotPanels, PackedAgreeWithFull) {
  for_each_problem(is_complex<TypeParam>, [](bool is_hermitian, bool is_upper, bool has_diagonal) {
    const index_t n = 45, nb = 9;
    const char* const uplo = is_upper ? "U" : "L";
    // The packed array holds one triangle, so the other must already be in unpacked when it is
    // compared with a.
    matrix<TypeParam> a = indefinite_matrix<TypeParam>(n, is_hermitian, has_diagonal), unpacked = a;
    std::vector<TypeParam> ap(n * (n + 1) / 2);
    const index_t one = 1;
    core::pppack(uplo, ap.data(), &n, &one, &one, &n, &n, a.data(), a.ld());
    index_t kb, packed_kb, info, threads;
    std::vector<index_t> pivots(n), packed_pivots(n);
    // This call asks for the number of threads, which is 8 whatever is granted, and the work space
    // follows from it: 9 * (8 + 2) = 90 columns.
    driver::laspf("T", &n, &nb, &kb, ap.data(), pivots.data(), ap.data(), &n, &threads);
    EXPECT_EQ(threads, 8);
    matrix<TypeParam> w(n, nb * (threads + 2));
    if constexpr (is_complex<TypeParam>) {
      if (is_hermitian) {
        driver::lahef(uplo, &n, &nb, &kb, a.data(), a.ld(), pivots.data(), w.data(), w.ld(), &info);
        driver::lahpf(uplo, &n, &nb, &packed_kb, ap.data(), packed_pivots.data(), w.data(), w.ld(), &info);
      }
    }
    if (!is_hermitian) {
      driver::lasyf(uplo, &n, &nb, &kb, a.data(), a.ld(), pivots.data(), w.data(), w.ld(), &info);
      driver::laspf(uplo, &n, &nb, &packed_kb, ap.data(), packed_pivots.data(), w.data(), w.ld(), &info);
    }
    EXPECT_EQ(kb, packed_kb);
    EXPECT_EQ(pivots, packed_pivots);
    core::ppunpack(uplo, ap.data(), &n, &one, &one, &n, &n, unpacked.data(), unpacked.ld());
    EXPECT_LT(error(unpacked, a), sound);
  });
}

TEST(PivotPanels, NameAZeroColumnAndGoOn) {
  const index_t n = 20, nb = 21;
  for (const bool is_upper : {false, true}) {
    matrix<double> a = indefinite_matrix<double>(n, false, true), w(n, nb);
    for (index_t i = 0; i < n; ++i) {
      for (const index_t j : {0, 19}) a(i, j) = a(j, i) = 0;
    }
    index_t kb, info;
    std::vector<index_t> pivots(n);
    driver::lasyf(is_upper ? "U" : "L", &n, &nb, &kb, a.data(), a.ld(), pivots.data(), w.data(), w.ld(), &info);
    // Columns 1 and 20 are both zero. The upper triangle is taken from the back and meets 20
    // first, the lower one meets 1, and info keeps the first.
    EXPECT_EQ(info, is_upper ? 20 : 1);
    EXPECT_EQ(kb, n);
  }
}

}  // namespace
}  // namespace nuq::test
