#pragma once

#include "sparse_handle/products/own_lines.hpp"

namespace nuq {

// The sum of conjugate(x) * y, the same bits for any team.
template <class T>
T dot_of(index_t n, const T* x, const T* y) {
  const sized_parts work(nuq_serv_get_max_threads(), 2.0 * sizeof(T) * static_cast<double>(n));
  return sum_of_parts<T>(work.threads, static_cast<int>(work.parts), [&](int part) {
    const range own = split::proportional(n, work.parts, part);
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
