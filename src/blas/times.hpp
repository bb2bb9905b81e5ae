#pragma once

#include "blas/scalar.hpp"

namespace nuq {

// The plain product: the one of the language repairs infinite complex results, which costs more than the rest.
template <class T>
[[gnu::always_inline]] constexpr T times(T a, T b) {
  if constexpr (is_complex<T>)
    return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
  else
    return a * b;
}

}  // namespace nuq
