/*
 * Checks LU, inverse, Cholesky and QR routines that work on many small matrices at once, stored
 * interleaved in packs as wide as a vector register. `packs` spreads ordinary matrices over that
 * storage and gathers the results again, so that each one can be judged by itself with dense
 * algebra. `for_each_layout` repeats a test for both storage orders, three pack formats and two
 * thread counts. The matrices differ from each other, so a mix-up between lanes shows as a large
 * error.
 */
#include "lapack/chol/definite.hpp"
#include "lapack/drivers.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

template <class T>
struct CompactFactors : testing::Test {};
TYPED_TEST_SUITE(CompactFactors, all_types);

constexpr int by_rows = 101, by_columns = 102, upper = 121, lower = 122;
constexpr index_t count = 37, ld = 9;  // the last pack of every width stays incomplete

// s and c have equal argument types: the routine is chosen by the element's.
template <class T>
struct routines;
#define NUQ_COMPACT_ROUTINES(T, letter)                                    \
  template <>                                                              \
  struct routines<T> {                                                     \
    static constexpr auto* getrfnp = nuq_lapack_##letter##getrfnp_compact; \
    static constexpr auto* getrinp = nuq_lapack_##letter##getrinp_compact; \
    static constexpr auto* potrf = nuq_lapack_##letter##potrf_compact;     \
    static constexpr auto* geqrf = nuq_lapack_##letter##geqrf_compact;     \
  };
NUQ_COMPACT_ROUTINES(float, s)
NUQ_COMPACT_ROUTINES(double, d)
NUQ_COMPACT_ROUTINES(cfloat, c)
NUQ_COMPACT_ROUTINES(cdouble, z)

// Whole packs of matrices, element by element side by side.
template <class T>
struct packs {
  using R = real_of<T>;
  // A complex element takes two groups of `width()` reals: the real parts of the whole pack, then
  // the imaginary parts.
  static constexpr index_t reals = is_complex<T> ? 2 : 1;
  int layout, format;
  // The widest pack has 16 lanes, so 37 matrices need 48 of the 64 places. Lanes behind the last
  // matrix start as ones, which isn't positive definite (the second pivot is 1 - 1 = 0); Cholesky
  // must not count them in `info`.
  std::vector<R> values = std::vector<R>(64 * ld * ld * reals, R(1));

  // The formats stand for 16, 32 and 64 bytes: 4, 8 or 16 floats, and 2, 4 or 8 doubles.
  index_t width() const { return (16 << (format - 181)) / sizeof(R); }
  // Whole packs come first, then the place in the matrix, then the lane. For doubles in format
  // 181, matrix 5 with 63 elements has its place 10 at (2 * 63 + 10) * 2 + 1 = 273.
  R* element(std::vector<R>& from, index_t l, index_t place, index_t elements) const {
    return from.data() + (l / width() * elements + place) * reals * width() + l % width();
  }
  index_t place(index_t i, index_t j) const { return layout == by_columns ? i + j * ld : j + i * ld; }
  T get(std::vector<R>& from, index_t l, index_t place, index_t elements) const {
    const R* const found = element(from, l, place, elements);
    return make_value<T>(found[0], is_complex<T> ? found[(reals - 1) * width()] : 0);
  }
  void put(const std::vector<matrix<T>>& matrices) {
    for (index_t l = 0; l < count; ++l) {
      const matrix<T>& a = matrices[l];
      // The distance between packs follows from the matrix size, padding up to ld included.
      // `matrix_of` finds the elements only if it is given the size that was put.
      const index_t elements = ld * (layout == by_columns ? *a.columns() : *a.rows());
      for (index_t i = 0; i < *a.rows(); ++i) {
        for (index_t j = 0; j < *a.columns(); ++j) {
          R* const to = element(values, l, place(i, j), elements);
          // For a real type this position belongs to the next element, so it must not be written.
          if constexpr (is_complex<T>) to[width()] = std::imag(a(i, j));
          to[0] = std::real(a(i, j));
        }
      }
    }
  }
  matrix<T> matrix_of(index_t l, index_t m, index_t n) {
    const index_t elements = ld * (layout == by_columns ? n : m);
    return filled<T>(m, n, [&](index_t i, index_t j) { return get(values, l, place(i, j), elements); });
  }
};

template <class Body>
void for_each_layout(const Body& body) {
  for (const int threads : {1, 4}) {
    const with_threads used(threads);
    for (const int layout : {by_rows, by_columns}) {
      for (const int format : {181, 182, 183}) {
        SCOPED_TRACE(testing::Message() << layout << " " << format << " on " << threads);
        body(layout, format);
      }
    }
  }
}

template <class T>
std::vector<matrix<T>> matrices(index_t m, index_t n, T diagonal) {
  // The seed is the matrix's number. The addition to the diagonal is for LU without row exchanges,
  // which can't avoid a small pivot by choosing another row.
  std::vector<matrix<T>> result;
  for (index_t l = 0; l < count; ++l) {
    result.emplace_back(m, n, fractions<T>(m * n, l));
    for (index_t i = 0; i < std::min(m, n); ++i) result.back()(i, i) += diagonal;
  }
  return result;
}

TYPED_TEST(CompactFactors, LuAndInverse) {
  const index_t n = 7;
  const auto given = matrices<TypeParam>(n, n, 8);
  for_each_layout([&](int layout, int format) {
    packs<TypeParam> p{layout, format};
    p.put(given);
    index_t info = 7;
    routines<TypeParam>::getrfnp(layout, n, n, p.values.data(), ld, &info, format, count);
    EXPECT_EQ(info, 0);
    for (index_t l = 0; l < count; ++l) {
      const auto f = p.matrix_of(l, n, n);
      // L is kept without its diagonal of ones, which the identity restores. No permutation enters
      // the product.
      EXPECT_LT(error((lower_part(f, 1) + identity<TypeParam>(n)) * upper_part(f), given[l]), sound) << l;
    }
    real_of<TypeParam> length;
    // With a length of -1 the routine only answers how many reals it wants, so it gets no
    // matrices.
    routines<TypeParam>::getrinp(layout, n, nullptr, ld, &length, -1, &info, format, count);
    EXPECT_EQ(info, 0);
    // A shorter array than asked for means fewer threads.
    for (const index_t lwork : {static_cast<index_t>(length), static_cast<index_t>(length) / 2}) {
      // Each length starts from a copy, since inversion overwrites the factors that the next one
      // needs.
      packs<TypeParam> inverse = p;
      // The additional last element is a guard: it must still be 77 after the call, even if the
      // length was refused.
      std::vector<real_of<TypeParam>> work(lwork + 1, 77);
      routines<TypeParam>::getrinp(layout, n, inverse.values.data(), ld, work.data(), lwork, &info, format, count);
      EXPECT_EQ(work.back(), 77);
      // The sixth argument is the length. If it is refused there is no inverse to judge.
      if (info == -6) continue;
      EXPECT_EQ(info, 0);
      for (index_t l = 0; l < count; ++l) {
        EXPECT_LT(error(given[l] * inverse.matrix_of(l, n, n), identity<TypeParam>(n)), sound) << l;
      }
    }
  });
}

TYPED_TEST(CompactFactors, Cholesky) {
  const index_t n = 6;
  std::vector<matrix<TypeParam>> given;
  for (index_t l = 0; l < count; ++l) given.push_back(definite_matrix<TypeParam>(n, l));
  for_each_layout([&](int layout, int format) {
    for (const int uplo : {upper, lower}) {
      const char* const letter = uplo == upper ? "U" : "L";
      packs<TypeParam> p{layout, format};
      p.put(given);
      index_t info = 7;
      routines<TypeParam>::potrf(layout, uplo, n, p.values.data(), ld, &info, format, count);
      EXPECT_EQ(info, 0);
      for (index_t l = 0; l < count; ++l) {
        EXPECT_LT(error(product_of_triangle(letter, p.matrix_of(l, n, n)), given[l]), sound) << letter << l;
      }
      auto failing = given;
      // Even with 16 lanes, matrices 9 and 30 are in different packs, which different threads may
      // factor.
      failing[9](3, 3) = failing[30](1, 1) = -1;
      p.put(failing);
      routines<TypeParam>::potrf(layout, uplo, n, p.values.data(), ld, &info, format, count);
      // The first failing matrix decides, not the smallest column: matrix 9 fails in column 4,
      // matrix 30 already in column 2.
      EXPECT_EQ(info, 4);
    }
  });
}

// Some of the matrices are so large or small that the squares of their elements aren't numbers.
TYPED_TEST(CompactFactors, Qr) {
  const bool is_single = sizeof(real_of<TypeParam>) == sizeof(float);
  // Sizes go round 2^-100, 1 and 2^100 for single precision, so neighbours in a pack need
  // different scaling. The squares would be near 2^-200 and 2^200, outside the range of a float;
  // 2^900 does the same for doubles.
  const auto size_of = [=](index_t l) -> TypeParam {
    return static_cast<real_of<TypeParam>>(std::pow(2, (l % 3 - 1) * (is_single ? 100 : 900)));
  };
  for (const auto [m, n] : {std::pair<index_t, index_t>{8, 5}, {5, 8}}) {
    const auto given = matrices<TypeParam>(m, n, 0);
    std::vector<matrix<TypeParam>> sized;
    for (index_t l = 0; l < count; ++l) {
      sized.push_back(filled<TypeParam>(m, n, [&](index_t i, index_t j) { return given[l](i, j) * size_of(l); }));
    }
    const index_t order = std::min(m, n);
    for_each_layout([&](int layout, int format) {
      packs<TypeParam> p{layout, format};
      p.put(sized);
      std::vector<real_of<TypeParam>> tau(64 * order * 2), work(100);
      index_t info = 7;
      routines<TypeParam>::geqrf(layout, m, n, p.values.data(), ld, tau.data(), work.data(), 100, &info, format, count);
      EXPECT_EQ(info, 0);
      for (index_t l = 0; l < count; ++l) {
        const auto f = p.matrix_of(l, m, n);
        matrix<TypeParam> q = identity<TypeParam>(m);
        for (index_t k = 0; k < order; ++k) {
          // Reflector k has zeros above element k and an implied one there; only what follows is
          // stored, below the diagonal of R.
          const auto v = filled<TypeParam>(m, 1, [&](index_t i, index_t) {
            return i < k ? TypeParam{} : i == k ? 1 : f(i, k);
          });
          const TypeParam factor = p.get(tau, l, k, order);
          const auto scaled = filled<TypeParam>(m, 1, [&](index_t i, index_t) { return factor * v(i, 0); });
          // Q is the product of I - tau v v^H in ascending order of k, so each factor is applied
          // from the right.
          q = q - (q * scaled) * adjoint(v);
        }
        EXPECT_LT(orthogonality_error(q), sound) << l;
        // Dividing by a power of two undoes the size without rounding, and R is compared at
        // ordinary magnitude.
        const auto r =
            filled<TypeParam>(m, n, [&](index_t i, index_t j) { return i <= j ? f(i, j) / size_of(l) : TypeParam{}; });
        EXPECT_LT(error(q * r, given[l]), sound) << l;
      }
    });
  }
}

// Added to what the first two rows bring, the others would vanish one by one.
TEST(CompactFactors, TallQrKeepsSmallTerms) {
  // Format 181 has 4 floats to a pack, so the four matrices fill exactly one.
  const index_t rows = 1 << 17, columns = 2, lanes = 4;
  std::vector<float> a(rows * columns * lanes, 1), tau(columns * lanes);
  for (index_t j = 0; j < columns; ++j) std::fill_n(a.begin() + j * rows * lanes, 2 * lanes, 0x1p12F);
  float work = 0;
  index_t info = 7;
  nuq_lapack_sgeqrf_compact(by_columns, rows, columns, a.data(), rows, tau.data(), &work, 1, &info, 181, lanes);
  // The squares of the first two rows add up to 2^25, where floats are 4 apart and adding a single
  // 1 changes nothing. Losing all 131070 ones would shorten the length by about 0.2 percent, four
  // times the tolerance.
  const double length = std::sqrt(0x1p25 + rows - 2);
  for (index_t l = 0; l < lanes; ++l) {
    EXPECT_NEAR(-a[l] / length, 1, 5e-4) << l;
    EXPECT_NEAR(-a[rows * lanes + l] / length, 1, 5e-4) << l;  // equal columns
  }
}

TEST(CompactFactors, RefusesWrongArguments) {
  const with_threads used(4);
  std::vector<double> a(10000);
  index_t info;
  // Each call has one wrong argument, and `info` must be its position with a minus sign. Positions
  // count the matrix, fourth, and `info`, sixth.
  const auto potrf = [&](int layout, int uplo, index_t n, index_t lda, int format, index_t matrices) {
    nuq_lapack_dpotrf_compact(layout, uplo, n, a.data(), lda, &info, format, matrices);
    return info;
  };
  EXPECT_EQ(potrf(100, upper, 3, 3, 181, 50), -1);
  EXPECT_EQ(potrf(by_rows, 100, 3, 3, 181, 50), -2);
  EXPECT_EQ(potrf(by_rows, upper, -3, 3, 181, 50), -3);
  EXPECT_EQ(potrf(by_rows, upper, 3, 2, 181, 50), -5);
  EXPECT_EQ(potrf(by_rows, upper, 3, 3, 180, 50), -7);
  EXPECT_EQ(potrf(by_rows, upper, 3, 3, 181, -1), -8);
}

}  // namespace
}  // namespace nuq::test
