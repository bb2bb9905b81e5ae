#pragma once

#include <numbers>

#include "sparse_handle/eigen/routines.hpp"
#include "sparse_handle/eigen/vectors.hpp"

// How many eigenvalues lie between the wanted end of a spectrum and a point, by an expansion in Chebyshev polynomials.
namespace nuq {

// The polynomials live on an interval twice as wide as the spectrum, with the wanted end in its middle.
template <class T>
struct wanted_end {
  const char* which;
  T lower, upper;  // of the spectrum

  // From estimated bounds, a bit apart.
  static wanted_end around(const char* which, T lower, T upper, double widening) {
    const T center = (lower + upper) / 2;
    const T half = static_cast<T>(static_cast<double>((upper - lower) / 2) * widening);
    return {which, center - half, center + half};
  }
  T center() const { return *which == 'L' ? upper : lower; }
  T half_width() const { return upper - lower; }
  // Points 0 to `degree` lead from the wanted end to the other one.
  T point(index_t i, index_t degree) const {
    const double turn =
        std::numbers::pi / 2 * (1 + (*which == 'L' ? 1 : -1) * static_cast<double>(i) / static_cast<double>(degree));
    return center() + static_cast<T>(static_cast<double>(half_width()) * std::cos(turn));
  }
};

inline constexpr int no_interval = -6;

// The point up to which there are `target` eigenvalues, and in `coefficients` the expansion that says so. `place` is where it
// lies among the end's points. If all of them have more eigenvalues behind them, it keeps its value, and a negative one is an
// error: then there is no interval. The answer is 0 or an error.
template <class T, class I>
I find_point(const wanted_end<T>& end, I degree, const T* moments, I target, work_array<std::complex<T>>& coefficients,
             index_t& place, T* point) {
  using routines = eigen_routines<T, I>;
  const index_t length = 4 * static_cast<index_t>(degree);
  coefficients = make_work<std::complex<T>>(degree);
  const auto counts = make_work<std::complex<T>>(length);
  if (!coefficients || !counts) return -1;
  if (const I error = routines::cheb_exp_coeff(degree, moments, coefficients.get(), 0, end.which)) return error;
  if (const I error = routines::fft(coefficients.get(), counts.get(), degree, end.which)) return error;
  for (index_t i = degree - 1; i >= 0; --i) {
    if (counts[i].real() < static_cast<T>(target)) {
      place = i;
      break;
    }
  }
  if (place < 0) return no_interval;
  return routines::bisection(degree, coefficients.get(), target, point, end.center(), end.half_width(),
                             end.point(place, degree), end.point(place + 1, degree));
}

}  // namespace nuq
