#pragma once

#include <nuq/types.h>

#include <cstdint>

// X(p, T, w, I) for each element type, of letter p, and each ending w of a name with its integer type; X(w, I) for functions
// that take every element type.
#define NUQ_SPARSE_EACH_WIDTH(X) X(i4, int32_t) X(i8, int64_t)
#define NUQ_SPARSE_BOTH_WIDTHS(X, p, T) X(p, T, i4, int32_t) X(p, T, i8, int64_t)
#define NUQ_SPARSE_EACH_TYPE(X)            \
  NUQ_SPARSE_BOTH_WIDTHS(X, s, float)      \
  NUQ_SPARSE_BOTH_WIDTHS(X, d, double)     \
  NUQ_SPARSE_BOTH_WIDTHS(X, c, nuq_cfloat) \
  NUQ_SPARSE_BOTH_WIDTHS(X, z, nuq_cdouble)
