#pragma once

#include "blas/scalar.hpp"

// What reflectors do to a few columns, which stay in the first caches meanwhile. Most fronts are so small that calls of BLAS
// would take longer than their work. `rows` are rounded up to whole vectors of 32 bytes.
namespace nuq {

// One running sum of millions of floats would lose half of their digits.
inline constexpr index_t summed_at_once = 2048;

// C := C - tau v v' C
template <class T>
void reflect_columns(index_t rows, const T* v, T tau, index_t columns, T* c, index_t ldc);

template <class T>
T sum_of_squares(index_t rows, const T* x);

}  // namespace nuq
