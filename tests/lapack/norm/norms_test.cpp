/*
 * Compares the norm routines for general, symmetric and Hermitian matrices with sums in long
 * double. plain_norm computes the expected value from a function that gives the size of an
 * element, so the same loops serve a whole matrix and one mirrored from a triangle; expect_norm
 * then compares by ratio, or directly for infinities and NaN. The later tests aim at what a simple
 * loop gets wrong: small terms lost beside a large one, and squares that overflow or underflow.
 */
#include "lapack/check.hpp"
#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

// element(i, j) of the whole matrix, in long double.
template <class Element>
long double plain_norm(char letter, index_t m, index_t n, const Element& element) {
  std::vector<long double> rows(m), columns(n);
  long double largest = 0, squares = 0;
  for (index_t j = 0; j < n; ++j) {
    for (index_t i = 0; i < m; ++i) {
      const long double size = element(i, j);
      largest = larger(largest, size);
      rows[i] += size, columns[j] += size, squares += size * size;
    }
  }
  const auto last = [](const std::vector<long double>& sums) {
    long double result = 0;
    for (const long double sum : sums) result = larger(result, sum);
    return result;
  };
  switch (letter) {
    case 'm': return largest;
    case 'I': return last(rows);
    case 'F':
    case 'e': return std::sqrt(squares);
    default: return last(columns);
  }
}

template <class T>
void expect_norm(real_of<T> norm, long double expected, index_t size) {
  // Infinity over infinity is NaN, so only finite values can be compared by their ratio, and an
  // expected 0 must not be passed in.
  if (std::isnan(expected)) {
    EXPECT_TRUE(std::isnan(norm));
  } else if (std::isinf(expected)) {
    EXPECT_EQ(norm, expected);
  } else {
    EXPECT_NEAR(static_cast<double>(norm / expected), 1, 2.0 * size * std::numeric_limits<real_of<T>>::epsilon());
  }
}

template <class T>
long double size_of(T value) {
  // hypot doesn't square its arguments out of range, so large elements keep a usable size.
  return std::hypot(static_cast<long double>(std::real(value)), static_cast<long double>(std::imag(value)));
}

constexpr double infinity = std::numeric_limits<double>::infinity(), nan = std::numeric_limits<double>::quiet_NaN();

struct special_case {
  const char* name;
  // Row, column and value; the places must lie within the smallest order, 127.
  std::vector<std::pair<std::pair<index_t, index_t>, double>> elements;
  bool scaled = false;  // some columns near the ends of the type's range
};
const special_case cases[] = {
    {"usual", {}},
    {"large and small columns", {}, true},
    {"NaN in the first row", {{{0, 120}, nan}}},
    {"NaN on the diagonal", {{{77, 77}, nan}}},
    {"one infinite element", {{{5, 100}, infinity}}},
    {"two infinite columns", {{{5, 100}, infinity}, {{9, 30}, -infinity}}},
    {"infinite and NaN", {{{5, 100}, infinity}, {{9, 30}, nan}}},
};

template <class T>
struct Norms : testing::Test {};
TYPED_TEST_SUITE(Norms, all_types);

TYPED_TEST(Norms, AgreeWithPlainLoops) {
  using T = TypeParam;
  using real = real_of<T>;
  // The squares of far and of 1 / far leave the range of the type: 1e50 is too large for float,
  // 1e-50 too small.
  const real far = sizeof(real) == 4 ? real(1e25) : real(1e200);
  for (const special_case& c : cases) {
    for (const index_t n : {127, 161}) {
      const index_t m = n + 20;
      matrix<T> a(m, n, fractions<T>(m * n, 11));
      for (index_t j = 0; c.scaled && j < n; j += 10) {
        // Columns 10, 30, 50 and so on become large, columns 0, 20, 40 and so on small.
        for (index_t i = 0; i < m; ++i) a(i, j) *= j % 20 ? far : 1 / far;
      }
      // These places lie on or above the diagonal, and the ones above it must have no effect on a
      // norm from the lower triangle.
      for (const auto& [place, value] : c.elements) a(place.first, place.second) = T(real(value));
      std::vector<long double> sizes;
      for (index_t j = 0; j < n; ++j) {
        for (index_t i = 0; i < m; ++i) sizes.push_back(size_of(a(i, j)));
      }
      const auto at = [&](index_t i, index_t j) { return sizes[i + j * m]; };
      const auto mirrored = [&](char uplo, bool hermitian) {
        return [&, uplo, hermitian](index_t i, index_t j) {
          // The diagonal of a Hermitian matrix is real, so whatever imaginary part is stored there
          // must be ignored.
          if (i == j && hermitian) return std::abs(static_cast<long double>(std::real(a(i, i))));
          // With uplo 'L', element (2, 5) lies above the diagonal and is read from (5, 2); (5, 2)
          // itself is read where it lies.
          return (uplo == 'u') == (i < j) ? at(i, j) : at(j, i);
        };
      };
      for (const char letter : {'m', 'O', '1', 'I', 'F', 'e'}) {
        SCOPED_TRACE(testing::Message() << c.name << ", order " << n << ", " << letter);
        const long double general = plain_norm(letter, m, n, at);
        in_every_team([&] {
          std::vector<real> work(m);
          expect_norm<T>(driver::lange(&letter, &m, &n, a.data(), a.ld(), work.data()), general, m);
        });
        for (const char uplo : {'u', 'L'}) {
          const long double symmetric = plain_norm(letter, n, n, mirrored(uplo, false));
          const long double hermitian = plain_norm(letter, n, n, mirrored(uplo, true));
          in_every_team([&] {
            std::vector<real> sums(n);
            expect_norm<T>(driver::lansy(&letter, &uplo, &n, a.data(), a.ld(), sums.data()), symmetric, n);
            if constexpr (is_complex<T>) {
              expect_norm<T>(driver::lanhe(&letter, &uplo, &n, a.data(), a.ld(), sums.data()), hermitian, n);
            }
          });
        }
      }
    }
  }
}

// One element of a row or a column is so large that in single precision each of the others would vanish beside it.
TYPED_TEST(Norms, LongSumsKeepSmallTerms) {
  using T = TypeParam;
  const index_t length = 1 << 18, one = 1, sound = 400;  // of a million units of rounding, the large element may take a few
  // In float 2^24 + 1 rounds back to 2^24, so adding one by one would lose all 2^18 - 1 ones,
  // about 1/65 of the sum, while the tolerance is 800 epsilon, about 1e-4.
  const long double sum = 0x1p24L + length - 1;
  const struct {
    const char* letter;
    index_t m, n;
    double largest;
    long double expected;
  } cases[] = {{"1", length, one, 0x1p24, sum},
               {"I", one, length, 0x1p24, sum},
               {"F", length, one, 0x1p12, std::sqrt(sum)},
               {"F", one, length, 0x1p12, std::sqrt(sum)}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.letter << ", " << c.m << " rows");
    std::vector<T> a(length, T(1));
    // For 'F' the large element is 2^12, whose square brings the same 2^24 into the sum.
    a[0] = T(static_cast<real_of<T>>(c.largest));
    in_every_team([&] {
      std::vector<real_of<T>> work(c.m);
      expect_norm<T>(driver::lange(c.letter, &c.m, &c.n, a.data(), &c.m, work.data()), c.expected, sound);
    });
  }
}

// A running sum passes from one way of adding up to another where squares would leave the type's range.
TYPED_TEST(Norms, SumsOfSquaresOfEverySize) {
  using T = TypeParam;
  using real = real_of<T>;
  const index_t n = 200, one = 1;
  // The largest norm here is 200 times the element, so three powers of ten are left free: in float
  // it ends at 2e37, below the limit of about 3.4e38.
  const int last = std::numeric_limits<real>::max_exponent10 - 3;
  const with_threads count(1);
  for (int exponent = std::numeric_limits<real>::min_exponent10; exponent <= last; ++exponent) {
    SCOPED_TRACE(testing::Message() << "1e" << exponent);
    const T element = std::pow(real(10), real(exponent));
    const matrix<T> a = filled<T>(n, n, [&](index_t, index_t) { return element; });
    const long double size = std::real(element);
    std::vector<real> work(n);
    expect_norm<T>(driver::lange("F", &n, &n, a.data(), a.ld(), work.data()), n * size, n);
    expect_norm<T>(driver::lansy("F", "U", &n, a.data(), a.ld(), work.data()), n * size, n);
    // An upper Hessenberg matrix has the 20100 elements of the upper triangle and 199 below the
    // diagonal, 20299 together.
    const long double elements = n * (n + 1) / 2 + n - 1;
    real unused;
    expect_norm<T>(core::lanhs("F", &n, a.data(), a.ld(), &unused), size * std::sqrt(elements), n);
    if constexpr (is_complex<T>) {
      const matrix<T> diagonal = filled<T>(n, n, [&](index_t i, index_t j) { return i == j ? element : T(0); });
      expect_norm<T>(driver::lanhe("F", "U", &n, diagonal.data(), a.ld(), work.data()), size * std::sqrt(200.0L), n);
    }
    // With a sum from before.
    real scale = static_cast<real>(2 * size), squares = 3;
    // The sum from before is scale^2 * squares = 4 * 3 = 12 squared elements, and the 200 of the
    // first column make 212.
    core::lassq(&n, a.data(), &one, &scale, &squares);
    expect_norm<T>(scale * std::sqrt(squares), size * std::sqrt(212.0L), n);
  }
}

TYPED_TEST(Norms, AreInfiniteWhereNoNumberHoldsThem) {
  using T = TypeParam;
  using real = real_of<T>;
  for (const index_t n : {4, 200}) {
    SCOPED_TRACE(n);
    // Even for order 4 the norm is four times the largest number, so it must become infinity and
    // not NaN.
    const matrix<T> a = filled<T>(n, n, [](index_t, index_t) { return std::numeric_limits<real>::max(); });
    std::vector<real> work(n);
    EXPECT_EQ(driver::lange("F", &n, &n, a.data(), a.ld(), work.data()), infinity);
    EXPECT_EQ(driver::lansy("F", "U", &n, a.data(), a.ld(), work.data()), infinity);
    if constexpr (is_complex<T>) {
      EXPECT_EQ(driver::lanhe("F", "U", &n, a.data(), a.ld(), work.data()), infinity);
    }
  }
}

}  // namespace
}  // namespace nuq::test
