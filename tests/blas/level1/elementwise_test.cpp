/*
 * Routines that work element by element are listed in a table that pairs a driver call with a
 * function for one pair of elements. The main test walks the table over lengths and steps, applies
 * the element function to copies in a plain loop, and compares both vectors after the driver has
 * run in every team. Two more tests cover a source with step zero and a factor that lies inside
 * the vector it scales.
 */
#include <functional>

#include "blas/drivers.hpp"
#include "support/strided.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
struct routine {
  const char* name;
  // Runs the driver on whole vectors. Routines with one operand ignore y, which is compared all
  // the same and so must come back unchanged.
  std::function<void(strided<T>& x, strided<T>& y)> call;
  std::function<void(T& x, T& y)> element;  // what it does to each pair
  bool backwards = true;                    // x may have a negative step
};

// Whole factors keep every result exact.
template <class T>
std::vector<routine<T>> routines() {
  using v = strided<T>;
  // The lambdas outlive this function inside the returned table, so they capture the factors by
  // value and give the driver the address of their own copy. Capturing by reference would leave
  // dangling pointers.
  const T alpha = make_value<T>(2, -1), beta = make_value<T>(-3, 1), sine = make_value<T>(3, 2);
  const real_of<T> cosine = 2, real = 3;
  std::vector<routine<T>> all = {
      {"axpy", [=](v& x, v& y) { driver::axpy(x.n(), &alpha, x.data(), x.inc(), y.data(), y.inc()); },
       [=](T& x, T& y) { y += alpha * x; }},
      {"axpby", [=](v& x, v& y) { driver::axpby(x.n(), &alpha, x.data(), x.inc(), &beta, y.data(), y.inc()); },
       [=](T& x, T& y) { y = alpha * x + beta * y; }},
      {"copy", [=](v& x, v& y) { driver::copy(x.n(), x.data(), x.inc(), y.data(), y.inc()); }, [](T& x, T& y) { y = x; }},
      {"swap", [=](v& x, v& y) { driver::swap(x.n(), x.data(), x.inc(), y.data(), y.inc()); },
       [](T& x, T& y) { std::swap(x, y); }},
      {"rot", [=](v& x, v& y) { driver::rot(x.n(), x.data(), x.inc(), y.data(), y.inc(), &cosine, &sine); },
       [=](T& x, T& y) {
         const T old = x;
         x = cosine * x + sine * y;
         y = cosine * y - conjugate(sine) * old;
       }},
      {"scal", [=](v& x, v&) { driver::scal(x.n(), &alpha, x.data(), x.inc()); }, [=](T& x, T&) { x *= alpha; }, false}};
  if constexpr (is_complex<T>) {
    all.push_back({"scal by a real number", [=](v& x, v&) { driver::scal(x.n(), &real, x.data(), x.inc()); },
                   [=](T& x, T&) { x *= real; }, false});
    all.push_back({"rot with a real sine",
                   [=](v& x, v& y) { driver::rot(x.n(), x.data(), x.inc(), y.data(), y.inc(), &cosine, &real); },
                   [=](T& x, T& y) {
                     // Both results need the x from before the rotation. With x = 1, y = 2, cosine
                     // 2 and sine 3, x becomes 2 + 6 = 8 and y becomes 4 - 3 = 1; using the new x
                     // would give 4 - 24.
                     const T old = x;
                     x = cosine * x + real * y;
                     y = cosine * y - real * old;
                   }});
  } else {
    const std::vector<T> param = {-1, 2, 3, -1, 4};  // -1: the whole matrix follows, by columns
    all.push_back({"rotm", [=](v& x, v& y) { driver::rotm(x.n(), x.data(), x.inc(), y.data(), y.inc(), param.data()); },
                   [=](T& x, T& y) {
                     const T old = x;
                     // With x = 1 and y = 2 this gives x = 2 * 1 - 1 * 2 = 0 and then y = 3 * 1 +
                     // 4 * 2 = 11.
                     x = param[1] * x + param[3] * y;
                     y = param[2] * old + param[4] * y;
                   }});
  }
  return all;
}

template <class T>
class Elementwise : public testing::Test {};
TYPED_TEST_SUITE(Elementwise, all_types);

TYPED_TEST(Elementwise, TreatsEveryElementOnceAndNothingElse) {
  // The number of elements in 32 KiB: 4096 for double, 8192 for float. The lengths below include
  // one less, exactly this many and five times as many plus one, so short and long vectors are
  // both covered, as is a length that doesn't divide evenly.
  const index_t threshold = 32 * 1024 / sizeof(TypeParam);
  struct steps {
    index_t x, y;
  };
  for (index_t n : {index_t{0}, index_t{1}, index_t{21}, threshold - 1, threshold, 5 * threshold + 1}) {
    for (const steps& inc : {steps{1, 1}, steps{2, -1}, steps{-3, 2}}) {
      for (const auto& routine : routines<TypeParam>()) {
        // Of the three pairs of steps only -3 and 2 is affected: scaling has no entry that allows
        // a negative step.
        if (inc.x < 0 && !routine.backwards) continue;
        SCOPED_TRACE(testing::Message() << routine.name << ", n = " << n << ", steps " << inc.x << " and " << inc.y);
        const strided<TypeParam> x(n, inc.x, 1), y(n, inc.y, 2);
        strided<TypeParam> wanted_x = x, wanted_y = y;
        for (index_t i = 0; i < n; ++i) routine.element(wanted_x[i], wanted_y[i]);
        in_every_team([&] {
          strided<TypeParam> got_x = x, got_y = y;
          routine.call(got_x, got_y);
          EXPECT_TRUE(got_x == wanted_x && got_y == wanted_y);
        });
      }
    }
  }
}

TYPED_TEST(Elementwise, OneElementCanFillAVector) {
  const index_t n = 40000, still = 0;
  const TypeParam value = make_value<TypeParam>(5, 6);
  in_every_team([&] {
    strided<TypeParam> y(n, -2, 1);
    driver::copy(&n, &value, &still, y.data(), y.inc());
    EXPECT_EQ(y, strided<TypeParam>(n, -2, std::vector<TypeParam>(n, value)));
  });
}

// Without a copy of the factor, all threads but the first would multiply by its square.
TYPED_TEST(Elementwise, AVectorCanBeScaledByItsOwnFirstElement) {
  const index_t n = 40000, one = 1;
  const with_threads count(8);
  // Whether a thread reads the factor after it has been overwritten is a matter of timing, so one
  // run would prove little. The right answer is 3 * 3 = 9, and a late reader would give 3 * 9 =
  // 27.
  for (int repeat = 0; repeat < 20; ++repeat) {
    std::vector<TypeParam> x(n, TypeParam(3));
    driver::scal(&n, x.data(), x.data(), &one);
    ASSERT_EQ(x, std::vector<TypeParam>(n, TypeParam(9)));
  }
}

}  // namespace
}  // namespace nuq::test
