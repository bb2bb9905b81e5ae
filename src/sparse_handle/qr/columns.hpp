#pragma once

#include "blas/scalar.hpp"

// What reflectors do to a few columns, which stay in the first caches meanwhile. Most fronts are so small that calls of BLAS
// would take longer than their work. `rows` are rounded up to whole vectors of 32 bytes.
namespace nuq {

// C := C - tau v v' C
void reflect_columns(index_t rows, const float* v, float tau, index_t columns, float* c, index_t ldc);
void reflect_columns(index_t rows, const double* v, double tau, index_t columns, double* c, index_t ldc);

float sum_of_squares(index_t rows, const float* x);
double sum_of_squares(index_t rows, const double* x);

}  // namespace nuq
