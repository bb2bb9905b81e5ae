#pragma once

#include "blas/scalar.hpp"

namespace nuq {

// Whether each pivot names a row. The routines that interchange rows don't know how many the matrix has: the leading dimension
// is the limit.
inline bool are_rows(const index_t* pivots, index_t count, index_t stride, index_t lda) {
  for (index_t i = 0; i < count; ++i) {
    if (pivots[i * stride] < 1 || pivots[i * stride] > lda) return false;
  }
  return true;
}

}  // namespace nuq
