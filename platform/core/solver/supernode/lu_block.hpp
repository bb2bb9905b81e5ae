#pragma once

#include "platform/core/solver/supernode/dense.hpp"
#include "platform/core/solver/supernode/pivots.hpp"

// LU factors of a dense square block, with pivots that never leave it: a small one is replaced.
namespace nuq::solver {

template <class T>
real_of<T> pivot_size(T value) {
  if constexpr (is_complex<T>) return std::abs(value.real()) + std::abs(value.imag());
  return std::abs(value);
}

template <class T>
void take_lu_pivot(index_t n, T* a, index_t ld, index_t k, real_of<T> smallest, pivot_counts& counts) {
  T& pivot = a[k * ld + k];
  count_pivot(pivot, smallest, counts);
  const T inverse = T(1) / pivot;
  for (index_t i = k + 1; i < n; ++i) a[k * ld + i] *= inverse;
}

// The columns from k + 1 up to `end` lose what the pivot at k takes from them.
template <class T>
void eliminate(index_t n, T* a, index_t ld, index_t k, index_t end) {
  const T* multipliers = a + k * ld;
  for (index_t j = k + 1; j < end; ++j) {
    T* column = a + j * ld;
    const T factor = column[k];
    for (index_t i = k + 1; i < n; ++i) column[i] -= multipliers[i] * factor;
  }
}

// Exchanges rows only.
template <class T, class I>
void factor_lu(index_t n, T* a, index_t ld, I* rows, real_of<T> smallest, pivot_counts& counts) {
  constexpr index_t group = 16;
  for (index_t start = 0; start < n; start += group) {
    const index_t end = std::min(start + group, n);
    for (index_t k = start; k < end; ++k) {
      index_t p = k;
      for (index_t i = k + 1; i < n; ++i) {
        if (pivot_size(a[k * ld + i]) > pivot_size(a[k * ld + p])) p = i;
      }
      rows[k] = static_cast<I>(p + 1);
      if (p != k) dense::swap_rows(n, a + k, a + p, ld);
      take_lu_pivot(n, a, ld, k, smallest, counts);
      eliminate(n, a, ld, k, end);
    }
    T* right = a + end * ld;
    dense::solve("L", "L", "N", "U", end - start, n - end, a + start * ld + start, ld, right + start, ld);
    dense::multiply("N", "N", n - end, n - end, end - start, T(-1), a + start * ld + end, ld, right + start, ld, T(1),
                    right + end, ld);
  }
}

// Exchanges rows and columns: the largest number of all that is left comes first.
template <class T, class I>
void factor_lu_completely(index_t n, T* a, index_t ld, I* rows, I* columns, real_of<T> smallest, pivot_counts& counts) {
  for (index_t k = 0; k < n; ++k) {
    index_t row = k, column = k;
    for (index_t j = k; j < n; ++j) {
      for (index_t i = k; i < n; ++i) {
        if (pivot_size(a[j * ld + i]) > pivot_size(a[column * ld + row])) row = i, column = j;
      }
    }
    rows[k] = static_cast<I>(row + 1);
    columns[k] = static_cast<I>(column + 1);
    if (row != k) dense::swap_rows(n, a + k, a + row, ld);
    if (column != k) dense::swap_columns(n, a + k * ld, a + column * ld);
    take_lu_pivot(n, a, ld, k, smallest, counts);
    eliminate(n, a, ld, k, n);
  }
}

}  // namespace nuq::solver
