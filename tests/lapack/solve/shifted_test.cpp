/*
 * Solves many shifted systems that share one upper triangle and puts the solutions back into the
 * equations. The test builds the matrix, the column norms, the shifts and the right-hand sides,
 * calls the driver for the plain and the adjoint form, then has residual() rebuild each system on
 * its own block of the matrix. The outcome counts in units of the type's epsilon, so one bound
 * serves both precisions.
 */
#include "lapack/check.hpp"
#include "lapack/drivers.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Shifted : testing::Test {};
using complex_types = testing::Types<cfloat, cdouble>;
TYPED_TEST_SUITE(Shifted, complex_types);

// The largest residual against the largest sum of sizes that went into one. Where solutions grow beyond the range, the small
// elements of a scaled one are lost.
template <class T>
double residual(const matrix<T>& a, bool adjoint, index_t first, index_t order, const T* x, const T* b, T shift, double scale,
                double smin) {
  // The tiny start keeps the division at the end defined when all terms are 0.
  double worst = 0, largest = 1e-300;
  for (index_t i = 0; i < order; ++i) {
    std::complex<double> sum = 0;
    double size = 0;
    for (index_t j = 0; j < order; ++j) {
      const index_t row = adjoint ? j : i, column = adjoint ? i : j;
      if (row > column) continue;
      std::complex<double> element = a(first + row, first + column);
      if (row == column) {
        // A shifted diagonal element below smin counts as smin, which the driver gets as an
        // argument too. With a shift equal to the element, 0 becomes 0.001.
        element -= std::complex<double>(shift);
        if (std::abs(element.real()) + std::abs(element.imag()) < smin) element = smin;
      }
      if (adjoint) element = std::conj(element);
      sum += element * std::complex<double>(x[j]);
      size += std::abs(element) * std::abs(x[j]);
    }
    // The equation to fulfil is matrix times x = scale times b, so a solution that was scaled down
    // still fits.
    worst = larger(worst, std::abs(sum - scale * std::complex<double>(b[i])));
    largest = std::max(largest, size + scale * std::abs(b[i]));
  }
  return worst / (largest * static_cast<double>(order) * std::numeric_limits<real_of<T>>::epsilon());
}

TYPED_TEST(Shifted, SystemsAreSolvedUpToTheirScale) {
  using T = TypeParam;
  using real = real_of<T>;
  constexpr index_t n = 40;
  const real smin = real(1e-3), tscal = 1;
  // Elements far above the diagonal's let solutions grow beyond the type's range.
  for (const real growth : {real(1), real(1e6)}) {
    matrix<T> a(n, n, fractions<T>(n * n, 3));
    for (index_t j = 0; j < n; ++j) {
      for (index_t i = 0; i < j; ++i) a(i, j) *= growth;
      a(j, j) += T(1);
    }
    // Sums only what lies above the diagonal, since the diagonal differs from shift to shift.
    std::vector<real> cnorm(n);
    for (index_t j = 0; j < n; ++j) {
      for (index_t i = 0; i < j; ++i) cnorm[j] += std::abs(a(i, j).real()) + std::abs(a(i, j).imag());
    }
    in_every_team([&] {
      for (const index_t k : {index_t{1}, index_t{7}, n + 1}) {
        std::vector<T> w(k);  // each second shift meets a diagonal element
        for (index_t r = 0; r < k; ++r) w[r] = r % 2 ? a(r % n, r % n) : T(real(0.1) * static_cast<real>(r));
        for (const char trans : {'N', 'C'}) {
          SCOPED_TRACE(testing::Message() << trans << ", " << k << " systems, growth " << growth);
          const matrix<T> b(n, k, fractions<T>(n * k, 9));
          matrix<T> x = b;
          // The 77 shows whether a scale was written at all: an empty system has to come back with
          // 1.
          std::vector<real> scale(k, real(77));
          driver::latrsm_uxny(&trans, &n, &k, a.data(), a.ld(), x.data(), x.ld(), scale.data(), cnorm.data(), w.data(), &smin,
                              &tscal);
          for (index_t r = 0; r < k; ++r) {
            // Each system has its own block. With k = 7, 'N' takes the leading 34 to 40 rows and
            // 'C' the trailing 40 down to 34. With k = 41, system 0 of 'N' and system 40 of 'C'
            // are empty.
            const index_t order = std::max<index_t>(trans == 'N' ? n - k + r + 1 : n - r, 0);
            const index_t first = trans == 'N' || order == 0 ? 0 : r;
            if (order == 0) {
              EXPECT_EQ(scale[r], 1);
              continue;
            }
            EXPECT_LT(residual(a, trans == 'C', first, order, &x(first, r), &b(first, r), w[r], scale[r], smin), sound) << r;
          }
        }
      }
    });
  }
}

}  // namespace
}  // namespace nuq::test
