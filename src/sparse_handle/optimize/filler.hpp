#pragma once

#include <cmath>

#include "blas/scalar.hpp"

// Places in a storage that no entry fills hold a negative zero. Stored zeros are positive there: they count, as in every other
// storage, when they meet an infinite element of a vector.
namespace nuq {

template <class T>
T filler() {
  if constexpr (is_complex<T>)
    return {-real_of<T>{0}, -real_of<T>{0}};
  else
    return -T{0};
}

template <class T>
bool is_filler(T value) {
  return value == T{} && std::signbit(std::real(value));
}

// The sum of a negative and a positive zero is positive.
template <class T>
T as_entry(T value) {
  return value + T{};
}

}  // namespace nuq
