// Sums in extended precision: y starts as alpha * op(A) * x rounded, and beta is -1. What is left is the rounding error of y,
// which sums in the type's own precision know nothing about.

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "blas/extended/stubs.hpp"
#include "blas/split.hpp"
#include "support/numbers.hpp"

namespace nuq {
namespace {

// Tests the extended-precision matrix-vector products, with x alone and with x plus a tail,
// against sums of 128-bit integers. Each test describes op(A) as a function of (i, j) and hands it
// to expect_rounding_errors together with a call of the routine. That function sums exactly,
// stores the rounded sums in y, runs the routine on y and expects the exact sum minus the rounded
// one. With float, an exact 16777217 is stored as 16777216, and the routine has to return 1.
template <class T>
struct routines;
// The table goes by T because call turns its arguments into void pointers. Nothing in a call shows
// its type, so the compiler can't catch a wrong order, or an int where an index_t belongs.
#define K(name, T, family)                                         \
  template <>                                                      \
  struct routines<T> {                                             \
    static constexpr auto* gemv = nuq_xblas_blas_##name##gemv_x;   \
    static constexpr auto* gemv2 = nuq_xblas_blas_##name##gemv2_x; \
    static constexpr auto* gbmv = nuq_xblas_blas_##name##gbmv_x;   \
    static constexpr auto* gbmv2 = nuq_xblas_blas_##name##gbmv2_x; \
    static constexpr auto* symv = nuq_xblas_blas_##name##symv_x;   \
    static constexpr auto* symv2 = nuq_xblas_blas_##name##symv2_x; \
  };
NUQ_SDCZ(, , )
#undef K

void call(auto* routine, const auto*... arguments) { routine(const_cast<void*>(static_cast<const void*>(arguments))...); }

// Whole complex numbers without rounding. For double, a product of two parts reaches 2^60; complex
// arithmetic, 13 terms and alpha bring a sum to about 2^67, too much for 64 bits and far from
// 2^127.
struct exact {
  __int128 re = 0, im = 0;
  exact() = default;
  template <class T>
  explicit exact(T value) : re(static_cast<__int128>(std::real(value))), im(static_cast<__int128>(std::imag(value))) {}
  exact operator*(exact b) const { return make(re * b.re - im * b.im, re * b.im + im * b.re); }
  exact operator+(exact b) const { return make(re + b.re, im + b.im); }
  exact operator-(exact b) const { return make(re - b.re, im - b.im); }
  // The way through double still rounds just once: sums for float stay below 2^48, which double
  // holds exactly, and for double the second step changes nothing.
  template <class T>
  T as() const {
    return test::make_value<T>(static_cast<double>(re), static_cast<double>(im));
  }

 private:
  static exact make(__int128 re, __int128 im) {
    exact result;
    result.re = re, result.im = im;
    return result;
  }
};

template <class T>
class ExtendedProducts : public testing::Test {
 protected:
  static constexpr index_t m = 13, n = 9, ld = 15, incx = 2, incy = -3;
  // Products of such numbers have more digits than the type.
  static constexpr int largest = sizeof(real_of<T>) == 4 ? 1 << 20 : 1 << 30;
  const std::vector<T> a = test::whole_numbers<T>(ld * ld, 1, largest), x = test::whole_numbers<T>(incx * m, 2, largest),
                       tail = test::whole_numbers<T>(incx * m, 3, 1000);
  const T alpha = test::make_value<T>(3, 1), beta = -1;
  const index_t precision = 214;

  using entry = std::function<T(index_t, index_t)>;  // of op(A)
  using product = std::function<void(T* y)>;
  void expect_rounding_errors(index_t rows, index_t columns, bool has_tail, const entry& element, const product& run) {
    // Two of three elements of y are gaps that start as zero. They are compared as well, so the
    // routine must leave them alone.
    std::vector<T> y(3 * rows), expected;
    std::vector<exact> sums(rows);
    for (index_t i = 0; i < rows; ++i) {
      for (index_t j = 0; j < columns; ++j) {
        // The routines with a tail multiply by x + tail, so the two are added here before anything
        // is rounded.
        const exact whole = exact(x[j * incx]) + (has_tail ? exact(tail[j * incx]) : exact());
        sums[i] = sums[i] + exact(element(i, j)) * whole;
      }
      sums[i] = exact(alpha) * sums[i];
      *part_of(y.data(), rows, {i, 1}, incy) = sums[i].template as<T>();
    }
    expected = y;
    for (index_t i = 0; i < rows; ++i) {
      T& target = *part_of(expected.data(), rows, {i, 1}, incy);
      // target still holds the rounded sum, and beta is -1, so this is alpha * op(A) * x + beta *
      // y. The error is whole and at most half a unit in the sum's last place, so T holds it
      // exactly.
      target = (sums[i] - exact(target)).template as<T>();
    }
    run(y.data());
    EXPECT_EQ(y, expected);
  }
};
TYPED_TEST_SUITE(ExtendedProducts, test::all_types);

TYPED_TEST(ExtendedProducts, GeneralAndBand) {
  using T = TypeParam;
  using call_of = routines<T>;
  const index_t m = this->m, n = this->n, ld = this->ld, incx = this->incx, incy = this->incy, below = 2, above = 4;
  // The standard's codes, and letters.
  for (const index_t trans : {index_t{111}, index_t{'t'}, index_t{113}}) {
    SCOPED_TRACE(trans);
    const index_t rows = trans == 111 ? m : n, columns = trans == 111 ? n : m;
    // i and j count within op(A), while stored counts within A, so a transposition swaps them
    // before the lookup.
    const auto turned = [&](const auto& stored, index_t i, index_t j) {
      return trans == 111 ? stored(i, j) : trans == 113 ? conjugate(stored(j, i)) : stored(j, i);
    };
    const auto full = [&](index_t i, index_t j) { return this->a[i + j * ld]; };
    // The same array read as band storage: the diagonal is in row 4 of a column, and (3, 2) is in
    // row 4 + 3 - 2 = 5 of column 2. Elements outside the band are zero and have no place in the
    // array.
    const auto band = [&](index_t i, index_t j) {
      return i - j > below || j - i > above ? T{} : this->a[above + i - j + j * ld];
    };
    const auto in_full = [&](index_t i, index_t j) { return turned(full, i, j); };
    const auto in_band = [&](index_t i, index_t j) { return turned(band, i, j); };
    const T *a = this->a.data(), *x = this->x.data(), *tail = this->tail.data(), *alpha = &this->alpha, *beta = &this->beta;
    this->expect_rounding_errors(rows, columns, false, in_full, [&](T* y) {
      call(call_of::gemv, &trans, &m, &n, alpha, a, &ld, x, &incx, beta, y, &incy, &this->precision);
    });
    this->expect_rounding_errors(rows, columns, true, in_full, [&](T* y) {
      call(call_of::gemv2, &trans, &m, &n, alpha, a, &ld, x, tail, &incx, beta, y, &incy, &this->precision);
    });
    this->expect_rounding_errors(rows, columns, false, in_band, [&](T* y) {
      call(call_of::gbmv, &trans, &m, &n, &below, &above, alpha, a, &ld, x, &incx, beta, y, &incy, &this->precision);
    });
    this->expect_rounding_errors(rows, columns, true, in_band, [&](T* y) {
      call(call_of::gbmv2, &trans, &m, &n, &below, &above, alpha, a, &ld, x, tail, &incx, beta, y, &incy, &this->precision);
    });
  }
}

TYPED_TEST(ExtendedProducts, SymmetricAndHermitian) {
  using T = TypeParam;
  using call_of = routines<T>;
  const index_t n = this->n, ld = this->ld, incx = this->incx, incy = this->incy;
  const T *a = this->a.data(), *x = this->x.data(), *tail = this->tail.data(), *alpha = &this->alpha, *beta = &this->beta;
  for (const index_t uplo : {index_t{121}, index_t{'L'}}) {
    SCOPED_TRACE(uplo);
    const auto is_stored = [&](index_t i, index_t j) { return uplo == 121 ? i <= j : i >= j; };
    // The other triangle of the array is filled with numbers of its own, so a routine that reads
    // it instead of mirroring the stored one gives another result.
    const auto symmetric = [&](index_t i, index_t j) { return is_stored(i, j) ? a[i + j * ld] : a[j + i * ld]; };
    this->expect_rounding_errors(n, n, false, symmetric, [&](T* y) {
      call(call_of::symv, &uplo, &n, alpha, a, &ld, x, &incx, beta, y, &incy, &this->precision);
    });
    this->expect_rounding_errors(n, n, true, symmetric, [&](T* y) {
      call(call_of::symv2, &uplo, &n, alpha, a, &ld, x, tail, &incx, beta, y, &incy, &this->precision);
    });
    if constexpr (is_complex<T>) {
      // T is complex here, so 8 bytes can mean nothing but cfloat.
      constexpr bool single = sizeof(T) == 8;
      // The array has imaginary parts on its diagonal, but a Hermitian product has to take them as
      // zero.
      const auto hermitian = [&](index_t i, index_t j) {
        return i == j ? T(std::real(a[i + i * ld])) : is_stored(i, j) ? a[i + j * ld] : conjugate(a[j + i * ld]);
      };
      this->expect_rounding_errors(n, n, false, hermitian, [&](T* y) {
        call(single ? nuq_xblas_blas_chemv_x : nuq_xblas_blas_zhemv_x, &uplo, &n, alpha, a, &ld, x, &incx, beta, y, &incy,
             &this->precision);
      });
      this->expect_rounding_errors(n, n, true, hermitian, [&](T* y) {
        call(single ? nuq_xblas_blas_chemv2_x : nuq_xblas_blas_zhemv2_x, &uplo, &n, alpha, a, &ld, x, tail, &incx, beta, y,
             &incy, &this->precision);
      });
    }
  }
}

}  // namespace
}  // namespace nuq
