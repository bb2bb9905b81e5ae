#pragma once

#include "sparse_handle/products/own_lines.hpp"

namespace nuq {

// The sum of conjugate(x) * y, the same bits for any team.
template <class T>
T dot_of(index_t n, const T* x, const T* y) {
  const int threads =
      paying_threads(nuq_serv_get_max_threads(), 2.0 * static_cast<double>(n), 2.0 * sizeof(T) * static_cast<double>(n));
  return sum_of_parts<T>(threads, threads, [&](int part) {
    const range own = split::proportional(n, threads, part);
    T sum{};
    for (index_t i = own.start; i < own.end(); ++i) {
      if constexpr (is_complex<T>)
        sum += T{x[i].real() * y[i].real() + x[i].imag() * y[i].imag(), x[i].real() * y[i].imag() - x[i].imag() * y[i].real()};
      else
        sum += x[i] * y[i];
    }
    return sum;
  });
}

}  // namespace nuq
