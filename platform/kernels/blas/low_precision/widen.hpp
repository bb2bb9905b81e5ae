#pragma once

#include "blas/scalar.hpp"

namespace nuq {

// target := source + offset, or its transpose, in the type in which products of such elements are exact. `rows` and `columns`
// are the target's. 16 bits without sign are a bfloat16.
#define NUQ_FOR_EACH_WIDENING(X) \
  X(std::int8_t, float)          \
  X(std::uint8_t, float)         \
  X(std::uint16_t, float)        \
  X(std::int16_t, double)        \
  X(float, float)                \
  X(double, double)
#define NUQ_WIDEN(S, T)                                                                                          \
  void widen(bool transposed, index_t rows, index_t columns, const S* source, index_t ld, int offset, T* target, \
             index_t target_ld);
NUQ_FOR_EACH_WIDENING(NUQ_WIDEN)
#undef NUQ_WIDEN

}  // namespace nuq
