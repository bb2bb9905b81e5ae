#pragma once

#include <algorithm>

#include "blas/scalar.hpp"
#include "blas/times.hpp"
#include "platform/kernels/blas/processor_clones.hpp"
#include "threading/dispatch/precisions.h"

// Copies of matrices into and out of panels, and scaling in place.
namespace nuq {

// target := convert(source) or its transpose; `rows` and `columns` are the target's.
template <class S, class T, class Convert>
NUQ_INLINE_IN_CLONES void copy_converted(bool transposed, index_t rows, index_t columns, const S* source, index_t ld, T* target,
                                         index_t target_ld, Convert&& convert) {
  if (!transposed) {
    for (index_t j = 0; j < columns; ++j)
      for (index_t i = 0; i < rows; ++i) target[i + j * target_ld] = convert(source[i + j * ld]);
    return;
  }
  // Small squares: each cache line of either side is used up before it is lost.
  constexpr index_t tile = 8;
  const index_t whole_rows = rows / tile * tile, whole_columns = columns / tile * tile;
  for (index_t j0 = 0; j0 < whole_columns; j0 += tile)
    for (index_t i0 = 0; i0 < whole_rows; i0 += tile)
      for (index_t j = 0; j < tile; ++j)
        for (index_t i = 0; i < tile; ++i) target[i0 + i + (j0 + j) * target_ld] = convert(source[j0 + j + (i0 + i) * ld]);
  for (index_t j = 0; j < columns; ++j)
    for (index_t i = j < whole_columns ? whole_rows : 0; i < rows; ++i) target[i + j * target_ld] = convert(source[j + i * ld]);
}

// Calls use(convert), where convert(x) is alpha * x or alpha * conjugate(x).
template <class T, class Use>
NUQ_INLINE_IN_CLONES void with_factor(T alpha, bool conjugated, const Use& use) {
  // One isn't multiplied by: that would make NaN of the parts beside an infinite one.
  if (alpha == T{1}) return conjugated ? use([](T x) { return conjugate(x); }) : use([](T x) { return x; });
  conjugated ? use([=](T x) { return times(alpha, conjugate(x)); }) : use([=](T x) { return times(alpha, x); });
}

// target := alpha * op(source). The letter R conjugates without transposition.
#define K(name, T, family)                                                                                     \
  void copy_matrix(char trans, index_t rows, index_t columns, T alpha, const T* source, index_t ld, T* target, \
                   index_t target_ld);
NUQ_SDCZ(, , )
#undef K

// A zero factor stores zeros without reading: NaN disappears.
template <class T>
void scale_matrix(index_t rows, index_t columns, T beta, T* matrix, index_t ld) {
  for (index_t j = 0; j < columns; ++j) {
    T* column = matrix + j * ld;
    if (beta == T{})
      std::fill_n(column, rows, T{});
    else
      for (index_t i = 0; i < rows; ++i) column[i] = times(beta, column[i]);
  }
}

}  // namespace nuq
