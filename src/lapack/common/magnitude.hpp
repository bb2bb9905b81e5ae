#pragma once

#include <cmath>

#include "blas/scalar.hpp"

namespace nuq {

// How LAPACK compares elements where an absolute value would cost a root.
template <class T>
real_of<T> abs1(T z) {
  return std::abs(std::real(z)) + std::abs(std::imag(z));
}

}  // namespace nuq
