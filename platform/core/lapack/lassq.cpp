// scale^2 * sumsq gains the squares of a vector's elements. The archive's version forgets what it has when a sum passes one of
// its thresholds. Its norms call this one: the linker finds these names here before it looks into the archive.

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

template <class R>
wide<R> sum_of_squares(index_t n, const R* x, index_t incx) {
  if constexpr (sizeof(R) == sizeof(double)) {
    // Wide numbers take several times as long.
    const R sum = squares<R>(n, x, incx);
    if (sum <= std::numeric_limits<R>::max() && sum >= static_cast<R>(n) * core::smallest_square<R>) return sum;
  }
  return squares<wide<R>>(n, x, incx);
}
template <class R>
wide<R> sum_of_squares(index_t n, const std::complex<R>* x, index_t incx) {
  const R* const parts = reinterpret_cast<const R*>(x);
  if (incx == 1) return sum_of_squares(2 * n, parts, 1);
  return sum_of_squares(n, parts, 2 * incx) + sum_of_squares(n, parts + 1, 2 * incx);
}

template <class T>
void lassq(const index_t* n, const T* x, const index_t* incx, real_of<T>* scale, real_of<T>* sumsq) {
  using R = real_of<T>;
  if (*n < 1 || std::isnan(*scale) || std::isnan(*sumsq)) return;
  const wide<R> factor = *scale, sum = factor * factor * *sumsq + sum_of_squares(*n, x, std::abs(*incx));
  const bool has_size = sum > 0 && std::isfinite(sum);
  const int half = has_size ? std::ilogb(sum) / 2 : 0;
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
