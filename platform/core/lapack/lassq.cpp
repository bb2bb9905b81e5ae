// scale^2 * sumsq gains the squares of a vector's elements. The archive's version forgets what it has when a sum passes one of
// its thresholds. Its norms call this one: the linker finds these names here before it looks into the archive.

#include <algorithm>
#include <cmath>
#include <limits>

#include "blas/scalar.hpp"
#include "platform/core/lapack/routines.hpp"

namespace nuq {
namespace {

// Holds every square, and sums of very many.
template <class R>
using wide = std::conditional_t<sizeof(R) == sizeof(float), double, long double>;

template <class Sum, class R>
Sum squares(index_t n, const R* x, index_t incx) {
  constexpr index_t together = 8;  // an addition waits for the one before it
  Sum sums[together] = {};
  index_t i = 0;
  for (; i + together <= n; i += together) {
    for (index_t l = 0; l < together; ++l) {
      const Sum value = x[(i + l) * incx];
      sums[l] += value * value;
    }
  }
  for (; i < n; ++i) sums[0] += static_cast<Sum>(x[i * incx]) * x[i * incx];
  return ((sums[0] + sums[4]) + (sums[2] + sums[6])) + ((sums[1] + sums[5]) + (sums[3] + sums[7]));
}

template <class Sum, class T>
Sum sum_of_squares(index_t n, const T* x, index_t incx) {
  const auto* const parts = reinterpret_cast<const real_of<T>*>(x);
  constexpr index_t each = is_complex<T> ? 2 : 1;
  if (incx == 1) return squares<Sum>(each * n, parts, 1);
  const Sum sum = squares<Sum>(n, parts, each * incx);
  return is_complex<T> ? sum + squares<Sum>(n, parts + 1, each * incx) : sum;
}

template <class T>
void lassq(const index_t* n, const T* x, const index_t* incx, real_of<T>* scale, real_of<T>* sumsq) {
  using R = real_of<T>;
  if (*n < 1 || std::isnan(*scale) || std::isnan(*sumsq)) return;
  const auto total = [&]<class Sum>(Sum own) { return Sum{*sumsq} * *scale * *scale + own; };
  const auto holds = [&](double sum, double largest) {
    return sum >= static_cast<double>(*n) * core::smallest_square<R> && sum <= largest;
  };
  // Ordinary sums need neither wide numbers nor a scale, which take longer than a short vector does. Callers may double them.
  constexpr R largest = std::numeric_limits<R>::max();
  const double own = sum_of_squares<double>(*n, x, std::abs(*incx)), ordinary = total(own);
  if (holds(ordinary, largest / 4)) {
    *scale = 1;
    *sumsq = static_cast<R>(ordinary);
    return;
  }
  const wide<R> sum = total(holds(own, largest) ? wide<R>{own} : sum_of_squares<wide<R>>(*n, x, std::abs(*incx)));
  // Any scale above 0 would make zeros of the small numbers that a caller adds by itself.
  if (sum == 0) return;
  // An infinite one would make NaN of them.
  const int half = std::isfinite(sum) ? std::min(std::ilogb(sum) / 2, std::numeric_limits<R>::max_exponent - 1) : 0;
  *scale = static_cast<R>(std::scalbn(wide<R>(1), half));
  *sumsq = static_cast<R>(std::scalbn(sum, -2 * half));
}

}  // namespace
}  // namespace nuq

#define NUQ_LASSQ(letter, T)                                                                                          \
  extern "C" void letter##lassq_(const nuq::index_t* n, const T* x, const nuq::index_t* incx, nuq::real_of<T>* scale, \
                                 nuq::real_of<T>* sumsq) {                                                            \
    nuq::lassq(n, x, incx, scale, sumsq);                                                                             \
  }
NUQ_LASSQ(s, float)
NUQ_LASSQ(d, double)
NUQ_LASSQ(c, nuq::cfloat)
NUQ_LASSQ(z, nuq::cdouble)
