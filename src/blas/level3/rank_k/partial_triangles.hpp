#pragma once

#include "blas/gemm/engine/reduce.hpp"

namespace nuq {

// Adds the triangles of `count` n by n matrices, which follow each other at `parts`, to the given columns of C's triangle.
template <class T>
void add_partial_triangles(bool upper, index_t n, range columns, T* c, index_t ldc, const T* parts, index_t count) {
  using R = real_of<T>;
  constexpr index_t reals = sizeof(T) / sizeof(R);
  for (index_t j = columns.start; j < columns.end(); ++j) {
    const index_t first = upper ? 0 : j, rows = upper ? j + 1 : n - j;
    const partial_results<R> column{reinterpret_cast<const R*>(parts + first + j * n), 0, n * n * reals, count};
    add_partial_results(rows * reals, {0, 1}, reinterpret_cast<R*>(c + first + j * ldc), 0, column);
  }
}

}  // namespace nuq
