#pragma once

#include <cmath>

#include "blas/scalar.hpp"

namespace nuq {

// Of complex numbers the parts' sizes are added up: that is within a factor of 1.5 of their own, and needs no root.
template <class T>
real_of<T> abs1(T z) {
  if constexpr (is_complex<T>) return std::abs(z.real()) + std::abs(z.imag());
  return std::abs(z);
}

}  // namespace nuq
