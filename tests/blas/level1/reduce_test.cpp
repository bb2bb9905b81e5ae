/*
 * Routines that reduce vectors to one number are listed in a table that pairs a driver call with
 * the term it adds up. The terms are summed by a plain loop in double precision, and the driver's
 * answer must lie within a small multiple of the rounding unit of the element type. The other
 * tests combine hundreds of threads with failing allocations, and take a norm whose squares would
 * overflow.
 */
#include <cmath>
#include <functional>
#include <limits>
#include <numeric>

#include "blas/drivers.hpp"
#include "support/strided.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
struct reduction {
  const char* name;
  // The result is widened to cdouble, so real and complex routines can be compared in the same
  // way.
  std::function<cdouble(strided<T>& x, strided<T>& y)> call;
  std::function<cdouble(cdouble x, cdouble y)> term;  // of the sum that it forms
};

// It stands outside the functions so that a lambda without captures can pass its address. The call
// takes it off again: if eight threads each added it, 7000 would be left over.
const float sb = 1000;

template <class T>
std::vector<reduction<T>> reductions() {
  using v = strided<T>;
  // Only the square of nrm2 is a sum of terms, so the call squares what the driver returns: for
  // the elements 3 and 4 that is 5, and 25 is compared with 9 + 16.
  std::vector<reduction<T>> all = {
      {"asum", [](v& x, v&) -> cdouble { return driver::asum(x.n(), x.data(), x.inc()); },
       [](cdouble x, cdouble) -> cdouble { return std::abs(x.real()) + std::abs(x.imag()); }},
      {"nrm2", [](v& x, v&) -> cdouble { return std::pow(driver::nrm2(x.n(), x.data(), x.inc()), 2.); },
       [](cdouble x, cdouble) -> cdouble { return std::norm(x); }}};
  const auto product = [](cdouble x, cdouble y) { return x * y; };
  if constexpr (is_complex<T>) {
    all.push_back({"dotu",
                   [](v& x, v& y) -> cdouble {
                     T result;
                     driver::dotu(&result, x.n(), x.data(), x.inc(), y.data(), y.inc());
                     return result;
                   },
                   product});
    all.push_back({"dotc",
                   [](v& x, v& y) -> cdouble {
                     T result;
                     driver::dotc(&result, x.n(), x.data(), x.inc(), y.data(), y.inc());
                     return result;
                   },
                   [](cdouble x, cdouble y) { return std::conj(x) * y; }});
  } else {
    all.push_back(
        {"dot", [](v& x, v& y) -> cdouble { return driver::dot(x.n(), x.data(), x.inc(), y.data(), y.inc()); }, product});
  }
  if constexpr (std::is_same_v<T, float>) {
    all.push_back(
        {"dsdot", [](v& x, v& y) -> cdouble { return nuq_blas_dsdot(x.n(), x.data(), x.inc(), y.data(), y.inc()); }, product});
    all.push_back({"sdsdot, its addend counted once",
                   [](v& x, v& y) -> cdouble { return nuq_blas_sdsdot(x.n(), &sb, x.data(), x.inc(), y.data(), y.inc()) - sb; },
                   product});
  }
  return all;
}

template <class T>
class Reduce : public testing::Test {};
TYPED_TEST_SUITE(Reduce, all_types);

TYPED_TEST(Reduce, AddsEveryTermOnce) {
  const index_t threshold = 32 * 1024 / sizeof(TypeParam);
  struct steps {
    index_t x, y;
  };
  for (index_t n : {index_t{0}, index_t{1}, index_t{21}, threshold, 20 * threshold + 1}) {
    for (const steps& inc : {steps{1, 1}, steps{2, -1}, steps{3, 2}}) {
      strided<TypeParam> x(n, inc.x, 1), y(n, inc.y, 2);
      for (const auto& routine : reductions<TypeParam>()) {
        SCOPED_TRACE(testing::Message() << routine.name << ", n = " << n << ", steps " << inc.x << " and " << inc.y);
        cdouble wanted = 0;
        for (index_t i = 0; i < n; ++i) wanted += routine.term(x[i], y[i]);
        // The bound is relative to the sum. For n = 0 it is 0, so an empty vector must give
        // exactly 0, and sdsdot must then return its addend unchanged.
        const double allowed = 64 * std::numeric_limits<real_of<TypeParam>>::epsilon() * std::abs(wanted);
        in_every_team([&] { EXPECT_LE(std::abs(routine.call(x, y) - wanted), allowed); });
      }
    }
  }
}

// Results of so many threads don't fit on the stack. A failed allocation may cost the threads, not the result.
TEST(Reduce, WorksForHundredsOfThreads) {
  // Enough for 2048 elements on each of 600 threads. Sums of whole numbers don't depend on how the
  // terms are divided, which is why the test can ask for equality instead of a tolerance.
  const index_t n = 600 * 2048, one = 1;
  const std::vector<double> x = whole_numbers<double>(n, 1);
  const double wanted = std::inner_product(x.begin(), x.end(), x.begin(), 0.0);
  const with_threads count(600);
  const with_granted cap(17);
  with_each_allocation_failing([&] { EXPECT_EQ(nuq_blas_ddot(&n, x.data(), &one, x.data(), &one), wanted); });
}

TYPED_TEST(Reduce, JoinsNormsWithoutOverflow) {
  const index_t n = 40000, one = 1;
  // The square of this is 10000 times the largest finite number, so the squares can't simply be
  // added in the element type. The norm itself fits: it is sqrt(40000) = 200 times large, for
  // float about 200 * 1.8e21 = 3.7e23.
  const real_of<TypeParam> large = std::sqrt(std::numeric_limits<real_of<TypeParam>>::max()) * 100;
  const std::vector<TypeParam> x(n, TypeParam(large));
  const with_threads count(8);
  EXPECT_NEAR(driver::nrm2(&n, x.data(), &one) / large, 200, 1e-3);
}

}  // namespace
}  // namespace nuq::test
