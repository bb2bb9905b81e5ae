#pragma once

#include "blas/scalar.hpp"

// What reflectors do to a few columns, which stay in the first caches meanwhile. Most fronts are so small that calls of BLAS
// would take longer than their work. `rows` are rounded up to whole vectors of 32 bytes.
namespace nuq {

// Terms that are alike are rounded alike: what longer running sums leave of a dependent column would pass for an independent
// part. So many short ones are added in a wider type.
inline constexpr index_t summed_at_once = 64;
template <class T>
using total_of = std::conditional_t<sizeof(T) == sizeof(float), double, long double>;

// C := C - tau v v' C
template <class T>
void reflect_columns(index_t rows, const T* v, T tau, index_t columns, T* c, index_t ldc);

template <class T>
T sum_of_squares(index_t rows, const T* x);

}  // namespace nuq
