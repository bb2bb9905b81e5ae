// Plane rotations that turn (a, b) into (r, 0). Squares are added in a wider type, where they neither overflow nor vanish.

#include <cmath>

#include "blas/kernels/stubs.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

template <class R>
using wide = std::conditional_t<sizeof(R) == sizeof(float), double, long double>;

template <class R>
wide<R> square(R x) {
  return static_cast<wide<R>>(x) * x;
}
template <class R>
wide<R> square(std::complex<R> x) {
  return square(x.real()) + square(x.imag());
}

// b becomes the one number from which callers find c and s again.
template <class R>
void rotg(R* a, R* b, R* c, R* s) {
  const R x = *a, y = *b;
  if (x == 0 && y == 0) {
    *c = 1;
    *s = *b = 0;
    return;
  }
  const bool first_is_larger = std::abs(x) > std::abs(y);
  const wide<R> r = std::copysign(std::sqrt(square(x) + square(y)), static_cast<wide<R>>(first_is_larger ? x : y));
  *a = static_cast<R>(r);
  *c = static_cast<R>(x / r);
  *s = static_cast<R>(y / r);
  *b = first_is_larger ? *s : *c != 0 ? 1 / *c : 1;
}

template <class R>
void complex_rotg(std::complex<R>* a, std::complex<R>* b, R* c, std::complex<R>* s) {
  const std::complex<R> x = *a, y = *b;
  if (x == R(0)) {
    *a = y;
    *c = 0;
    *s = 1;
    return;
  }
  const wide<R> size = std::sqrt(square(x)), length = std::sqrt(square(x) + square(y));
  const std::complex<wide<R>> direction(x.real() / size, x.imag() / size);
  *a = std::complex<R>(direction * length);
  *c = static_cast<R>(size / length);
  *s = std::complex<R>(direction * std::complex<wide<R>>(y.real() / length, -y.imag() / length));
}

const kernel_rows rows = {NUQ_KERNEL(nuq_blas_srotg, rotg<float>), NUQ_KERNEL(nuq_blas_drotg, rotg<double>),
                          NUQ_KERNEL(nuq_blas_crotg, complex_rotg<float>), NUQ_KERNEL(nuq_blas_zrotg, complex_rotg<double>)};

}  // namespace
}  // namespace nuq
