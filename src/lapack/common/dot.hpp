/*
 * Takes an inner product over a range of rows, whose start offsets both vectors; a complex result
 * comes back through a pointer.
 */
#pragma once

#include "blas/shared_kernels.hpp"
#include "blas/split.hpp"

namespace nuq {

// The sum of conj(x) * y.
template <class T>
T dot(range rows, const T* x, const T* y) {
  const index_t one = 1;
  T sum{};
  if constexpr (is_complex<T>) {
    xdotc(&sum, &rows.length, x + rows.start, &one, y + rows.start, &one);
  } else {
    sum = xdot(&rows.length, x + rows.start, &one, y + rows.start, &one);
  }
  return sum;
}

}  // namespace nuq
