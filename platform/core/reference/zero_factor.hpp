#pragma once

#include "blas/scalar.hpp"

namespace nuq {

// y := 0 * x + y. The library's axpy and axpby leave out an x whose factor is 0, and with it the NaN that 0 makes of a NaN or
// an infinity: a matrix product adds this where it needs them.
template <class T>
void add_zero_times(index_t n, const T* x, T* y, index_t incy) {
  for (index_t i = 0; i < n; ++i) y[i * incy] += T{} * x[i];
}

}  // namespace nuq
