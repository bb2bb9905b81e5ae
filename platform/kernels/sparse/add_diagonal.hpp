#pragma once

#include "blas/scalar.hpp"

namespace nuq::sparse {

// sums += values * b, element by element in the widest registers that the processor has, with a factor for the real and one for
// the imaginary part of the values.
#define NUQ_ADD_DIAGONAL(T) \
  void add_diagonal(index_t length, real_of<T> real, real_of<T> imaginary, const T* values, const T* b, T* sums);
NUQ_ADD_DIAGONAL(float) NUQ_ADD_DIAGONAL(double) NUQ_ADD_DIAGONAL(cfloat) NUQ_ADD_DIAGONAL(cdouble)
#undef NUQ_ADD_DIAGONAL

}  // namespace nuq::sparse
