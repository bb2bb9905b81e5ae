#pragma once

#include <algorithm>
#include <array>

#include "blas/scalar.hpp"
#include "platform/kernels/blas/processor_clones.hpp"

namespace nuq::solver {

template <class T>
struct strip_numbers {
  typedef real_of<T> type __attribute__((vector_size(64), may_alias));
};

// The same row of several vectors, side by side: what a number of a matrix meets at once. Imaginary parts stand apart. With
// single `Numbers` it is the row of one vector as it lies in memory.
template <class T, class Numbers = typename strip_numbers<T>::type>
struct strip {
  using real = real_of<T>;
  static constexpr int width = sizeof(Numbers) / sizeof(real), parts = is_complex<T> ? 2 : 1;

  Numbers part[parts];

  void set(int vector, T value) {
    real* const all = reinterpret_cast<real*>(part);
    all[vector] = std::real(value);
    if constexpr (is_complex<T>) all[width + vector] = value.imag();
  }
  T at(int vector) const {
    const real* const all = reinterpret_cast<const real*>(part);
    if constexpr (is_complex<T>) return {all[vector], all[width + vector]};
    return all[vector];
  }
};

// from -= factor x, or its conjugate with the sign -1
template <class T, class N>
NUQ_INLINE_IN_CLONES void subtract_product(strip<T, N>& from, const T* factor, const strip<T, N>& x, real_of<T> sign = 1) {
  const auto* const parts = reinterpret_cast<const real_of<T>*>(factor);
  from.part[0] -= parts[0] * x.part[0];
  if constexpr (is_complex<T>) {
    const real_of<T> imaginary = sign * parts[1];
    from.part[0] += imaginary * x.part[1];
    from.part[1] -= parts[0] * x.part[1];
    from.part[1] -= imaginary * x.part[0];
  }
}

// The columns that a strip takes, from the first one on. Where there are fewer, the last one stands for those that are missing.
template <class T>
std::array<T*, strip<std::remove_const_t<T>>::width> strip_columns(T* first, std::int64_t count, std::int64_t ld) {
  std::array<T*, strip<std::remove_const_t<T>>::width> result;
  for (std::int64_t j = 0; T * &column : result) column = first + std::min(j++, count - 1) * ld;
  return result;
}

}  // namespace nuq::solver
