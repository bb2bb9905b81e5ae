#pragma once

#include "sparse_blas/slices.hpp"
#include "sparse_handle/products/own_lines.hpp"

namespace nuq {

// The sum of conjugate(x) * y over a range.
template <class T>
T dot_in(range elements, const T* x, const T* y) {
  return sum_in_slices<T>(elements, [=](index_t i) {
    if constexpr (is_complex<T>)
      return T{x[i].real() * y[i].real() + x[i].imag() * y[i].imag(), x[i].real() * y[i].imag() - x[i].imag() * y[i].real()};
    else
      return x[i] * y[i];
  });
}

// The same for whole vectors, with the same bits for any team.
template <class T>
T dot_of(index_t n, const T* x, const T* y) {
  const sized_parts work(nuq_serv_get_max_threads(), 2.0 * sizeof(T) * static_cast<double>(n));
  return sum_of_parts<T>(work.threads, static_cast<int>(work.parts),
                         [&](int part) { return dot_in(split::proportional(n, work.parts, part), x, y); });
}

}  // namespace nuq
