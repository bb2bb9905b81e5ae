#pragma once

#include <algorithm>

#include "blas/split.hpp"

namespace nuq {

// The archive's products y := alpha * A * x + beta * y add the columns to y one after the other, a few together. The larger a
// sum has grown, the more it loses of what is added: in single precision, a sum of ones ends at 2^24. So the columns of a wide
// matrix are taken in slices, each with sums of its own.
inline constexpr index_t most_columns_at_once = 32 * 1024;

template <class Multiply, class T>
[[gnu::noinline]] void multiply_by_slices(const Multiply& multiply, const char* trans, const index_t* m, const index_t* n,
                                          const T* alpha, const T* a, const index_t* lda, const T* x, const index_t* incx,
                                          const T* beta, T* y, const index_t* incy) {
  constexpr index_t most_rows = 16 * 1024 / sizeof(T), unit = 1;
  const bool refused = *m < 1 || *lda < *m || *incx == 0 || *incy == 0;
  if (refused || !same_letter(trans, 'N') || *alpha == T{}) return multiply(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);
  const T zero{};
  for_each_block({0, *n}, most_columns_at_once, false, [&](range slice) {
    const T *const columns = a + slice.start * *lda, *const factors = part_of(x, *n, slice, *incx);
    if (slice.start == 0) return multiply(trans, m, &slice.length, alpha, a, lda, factors, incx, beta, y, incy);
    for_each_block({0, *m}, most_rows, false, [&](range rows) {
      T sums[most_rows];
      multiply(trans, &rows.length, &slice.length, alpha, columns + rows.start, lda, factors, incx, &zero, sums, &unit);
      T* const first = part_of(y, *m, {rows.start, 1}, *incy);
      for (index_t i = 0; i < rows.length; ++i) first[i * *incy] += sums[i];
    });
  });
}

}  // namespace nuq
