/*
 * Tests the vector kernels where simple loops go wrong: ties and NaN in searches, rounding in long
 * sums, squares that overflow or vanish, zero times infinity, and vectors that overlap or stand
 * still. Each test builds its vectors with one or more steps and compares the kernel with a known
 * answer or a plain loop. With steps above 1, several tests also notice when the elements in
 * between are read or changed.
 */
#include <gtest/gtest.h>

#include <limits>

#include "blas/kernels.hpp"
#include "support/numbers.hpp"

namespace nuq {
namespace {

template <class T>
class Level1Kernels : public testing::Test {};
TYPED_TEST_SUITE(Level1Kernels, test::all_types);

TYPED_TEST(Level1Kernels, ExtremeMagnitudes) {
  const double nan = std::numeric_limits<double>::quiet_NaN(), inf = std::numeric_limits<double>::infinity();
  struct search_case {
    const char* name;
    index_t at;
    double value;
    // Both expected results are positions counted from 1, like `at`.
    index_t largest, smallest;
  };
  for (const search_case& c : {search_case{"ties keep the first", 7, 3, 1, 1},
                               {"sign doesn't matter", 1500, -9, 1500, 1},
                               {"a zero late in the vector", 2999, 0, 1, 2999},
                               {"infinity", 1024, -inf, 1024, 1},
                               {"NaN beats all", 1025, nan, 1025, 1025}}) {
    for (const index_t step : {1, 3}) {
      SCOPED_TRACE(c.name + std::string(", step ") + std::to_string(step));
      const index_t n = 3000;
      std::vector<TypeParam> x(n * step);
      // The background has magnitude 3 everywhere, so the first of equals must win: with -9 at
      // place 1500 the largest is 1500 and the smallest 1. Gaps between steps stay 0, and reading
      // one would spoil the smallest.
      for (index_t i = 0; i < n; ++i) x[i * step] = test::make_value<TypeParam>(i % 2 ? 3 : -3, 0);
      x[(c.at - 1) * step] = test::make_value<TypeParam>(c.value, 0);
      EXPECT_EQ(xiamax(&n, x.data(), &step), c.largest);
      EXPECT_EQ(xiamin(&n, x.data(), &step), c.smallest);
    }
  }
}

TYPED_TEST(Level1Kernels, EveryPlaceOfShortVectors) {
  // Lengths from 1 to 70 with the special element at every place reach the kernel's main loop as
  // well as whatever it does with leftovers.
  for (index_t n = 1; n <= 70; ++n) {
    for (const index_t step : {1, 2}) {
      std::vector<TypeParam> x(n * step, test::make_value<TypeParam>(-2, 0));
      for (index_t at = 1; at <= n; ++at) {
        // A reference into x, changed in place for each search and put back at the end, so that
        // the next place again has only equal neighbours.
        TypeParam& element = x[(at - 1) * step];
        const TypeParam others = element;
        SCOPED_TRACE(testing::Message() << "place " << at << " of " << n << ", step " << step);
        element = test::make_value<TypeParam>(3, 0);
        EXPECT_EQ(xiamax(&n, x.data(), &step), at);
        element = test::make_value<TypeParam>(1, 0);
        EXPECT_EQ(xiamin(&n, x.data(), &step), at);
        // NaN must be found by both searches, although it compares as neither larger nor smaller.
        element = test::make_value<TypeParam>(std::numeric_limits<double>::quiet_NaN(), 0);
        EXPECT_EQ(xiamax(&n, x.data(), &step), at);
        EXPECT_EQ(xiamin(&n, x.data(), &step), at);
        element = others;
      }
    }
  }
}

TYPED_TEST(Level1Kernels, SumsOfMagnitudes) {
  for (const index_t n : {1, 8, 9, 40, 333}) {
    for (const index_t step : {1, 2}) {
      const auto x = test::whole_numbers<TypeParam>(n * step, 1);
      double sum = 0;
      // Complex elements count as |re| + |im|, not as their modulus: 3 - 4i adds 7, not 5.
      for (index_t i = 0; i < n; ++i) sum += std::abs(std::real(x[i * step])) + std::abs(std::imag(x[i * step]));
      EXPECT_EQ(xasum(&n, x.data(), &step), sum) << n << " elements, step " << step;
    }
  }
}

// Each addition to one growing sum is rounded the same way.
TYPED_TEST(Level1Kernels, SumsOfEqualMagnitudesKeepTheirDigits) {
  using R = real_of<TypeParam>;
  const index_t n = 10000, unit = 1;
  const R number = R{1} / 10;
  const std::vector<TypeParam> x(n, test::make_value<TypeParam>(number, number));
  // Uses the number as rounded to R, so the rounding of 0.1 itself isn't counted as an error of
  // the sum. Complex elements contribute two magnitudes each.
  const long double sum = (is_complex<TypeParam> ? 2 : 1) * n * static_cast<long double>(number);
  EXPECT_LT(std::abs(xasum(&n, x.data(), &unit) / sum - 1), 64 * std::numeric_limits<R>::epsilon());
}

// The plain sum of their squares would be 0, infinite or short of digits.
TYPED_TEST(Level1Kernels, NormsOfExtremeNumbers) {
  using limits = std::numeric_limits<real_of<TypeParam>>;
  // The largest size still leaves room for the answer: 5/8 of the maximum is finite, though the
  // squares aren't. With 64 times the smallest denormal, the elements and the norm are 192, 256
  // and 320 units, all exact.
  for (const double size : {1.0, double{limits::max()} / 8, double{limits::min()}, 64.0 * limits::denorm_min(),
                            std::sqrt(double{limits::min()}), double{limits::infinity()}, 0.0}) {
    for (const index_t n : {2, 20}) {
      for (const index_t step : {1, 2}) {
        std::vector<TypeParam> x(n * step);
        // A 3-4-5 triangle at the two ends of the vector with zeros between, so the norm is 5 *
        // size.
        x[0] = test::make_value<TypeParam>(3 * size, 0);
        x[(n - 1) * step] = test::make_value<TypeParam>(4 * size, 0);
        const double norm = xnrm2(&n, x.data(), &step);
        SCOPED_TRACE(testing::Message() << size << ", " << n << " elements, step " << step);
        // 0 and infinity can't be divided out, as both quotients would be NaN.
        if (size == 0 || std::isinf(size))
          EXPECT_EQ(norm, size);
        else
          EXPECT_NEAR(norm / size, 5, 8 * limits::epsilon());
        // The last element stays as it was, so in the infinite case NaN has to win over infinity.
        x[0] = limits::quiet_NaN();
        EXPECT_TRUE(std::isnan(xnrm2(&n, x.data(), &step)));
      }
    }
  }
}

TYPED_TEST(Level1Kernels, ScalingByZeroShowsWhatIsNoNumber) {
  using R = real_of<TypeParam>;
  const TypeParam zero = 0;
  const R real_zero = 0;
  for (const index_t step : {1, 2}) {
    const index_t n = 40;
    std::vector<TypeParam> x(n * step, TypeParam(3));
    // Elements 1 and 2 of the stepped vector; zero times either of them is NaN, so a kernel that
    // merely stores zeros fails.
    x[step] = std::numeric_limits<R>::quiet_NaN();
    x[2 * step] = std::numeric_limits<R>::infinity();
    auto scaled = x, scaled_by_real = x;
    xscal(&n, &zero, scaled.data(), &step);
    xscal(&n, &real_zero, scaled_by_real.data(), &step);
    for (const auto& result : {scaled, scaled_by_real}) {
      for (index_t i = 0; i < n; ++i) EXPECT_EQ(std::isnan(std::abs(result[i * step])), i == 1 || i == 2) << i;
      EXPECT_EQ(result[0], zero);
      // With step 2 this is the gap after the first element and must keep its 3; with step 1 it is
      // the first element again.
      EXPECT_EQ(result[step - 1], step == 1 ? zero : x[1]);
    }
  }
}

// Every element of y grows by a multiple of itself, or of one number.
TYPED_TEST(Level1Kernels, AddingAVectorToItselfOrOneNumberToAll) {
  const TypeParam alpha = test::make_value<TypeParam>(2, -1);
  // With step 0 xaxpy reads the same number for each element of y.
  const index_t still = 0;
  for (const index_t n : {1, 31, 203}) {
    for (const index_t step : {1, 2, -1}) {
      SCOPED_TRACE(testing::Message() << n << " elements, step " << step);
      const auto before = test::whole_numbers<TypeParam>(n * std::abs(step), 1);
      const TypeParam number = before[0];
      auto doubled = before, shifted = before;
      // Both vectors are one buffer, so each element must be read before its own update is stored,
      // and not again afterwards.
      xaxpy(&n, &alpha, doubled.data(), &step, doubled.data(), &step);
      xaxpy(&n, &alpha, &number, &still, shifted.data(), &step);
      for (index_t i = 0; i < index_t(before.size()); ++i) {
        // A remainder by -1 is 0 for every i, so step -1 expects the same elements to change as
        // step 1.
        const bool counts = i % step == 0;
        EXPECT_EQ(doubled[i], counts ? before[i] + alpha * before[i] : before[i]) << i;
        EXPECT_EQ(shifted[i], counts ? before[i] + alpha * number : before[i]) << i;
      }
    }
  }
}

constexpr detail::kernel_family<nuq_blas_srotg, nuq_blas_drotg, nuq_blas_crotg, nuq_blas_zrotg> rotg;

// [c s; -conj(s) c] (a, b) = (r, 0). The squares of these numbers are infinite or 0.
TYPED_TEST(Level1Kernels, RotationsOfExtremeNumbers) {
  using R = real_of<TypeParam>;
  const R large = std::numeric_limits<R>::max() / 64, small = 64 * std::numeric_limits<R>::min(), near = 1e-6F;
  for (const R size : {R{1}, large, small}) {
    for (const auto& [x, y] : {std::pair<R, R>{3, 4}, {-4, 3}, {0, 5}, {-5, 0}, {0, 0}}) {
      SCOPED_TRACE(testing::Message() << size << " times " << x << ", " << y);
      // For complex types both numbers have two nonzero parts in most cases; for real types only x
      // and y remain.
      const TypeParam a = test::make_value<TypeParam>(x, -y) * size, b = test::make_value<TypeParam>(y, x) * size;
      // rotg works in place, so it gets copies and the checks below still have a and b.
      TypeParam r = a, z = b, s;
      R c;
      rotg(&r, &z, &c, &s);
      // Dividing by size first keeps the check itself from overflowing. For real 3 and 4, c = 0.6,
      // s = 0.8 and r = 5 fit: 1.8 + 3.2 - 5 = 0, and below 2.4 - 2.4 = 0.
      EXPECT_LT(std::abs(c * (a / size) + s * (b / size) - r / size), near);
      EXPECT_LT(std::abs(c * (b / size) - conjugate(s) * (a / size)), near);
      // This holds for a = b = 0 too, so c and s can't both be 0 there.
      EXPECT_NEAR(c * c + std::norm(s), 1, near);
    }
  }
}

}  // namespace
}  // namespace nuq
