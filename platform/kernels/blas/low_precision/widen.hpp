#pragma once

#include "blas/scalar.hpp"

namespace nuq {

// target := source + offset, or its transpose, in the type in which products of such elements are exact. `rows` and `columns`
// are the target's. 16 bits without sign are a bfloat16.
#define NUQ_WIDEN(S, T)                                                                                          \
  void widen(bool transposed, index_t rows, index_t columns, const S* source, index_t ld, int offset, T* target, \
             index_t target_ld);
NUQ_WIDEN(std::int8_t, float)
NUQ_WIDEN(std::uint8_t, float)
NUQ_WIDEN(std::uint16_t, float)
NUQ_WIDEN(std::int16_t, double)
NUQ_WIDEN(float, float)
NUQ_WIDEN(double, double)
#undef NUQ_WIDEN

}  // namespace nuq
