#pragma once

#include "blas/magnitude.hpp"
#include "platform/core/solver/supernode/dense.hpp"
#include "platform/core/solver/supernode/pivots.hpp"

// LU factors of a dense square block, with pivots that never leave it: a small one is replaced.
namespace nuq::solver {

template <class T>
void take_lu_pivot(index_t n, T* a, index_t ld, index_t k, pivot_limits limits, pivot_counts& counts) {
  T& pivot = a[k * ld + k];
  count_pivot(pivot, limits, counts);
  divisor(pivot).divide(n - k - 1, &pivot + 1);
}

// The columns from k + 1 up to `end` lose what the pivot at k takes from them.
template <class T>
void eliminate(index_t n, T* a, index_t ld, index_t k, index_t end) {
  const T* multipliers = a + k * ld;
  for (index_t j = k + 1; j < end; ++j) {
    T* column = a + j * ld;
    const T factor = column[k];
    if (factor == T(0)) continue;
    for (index_t i = k + 1; i < n; ++i) column[i] -= multipliers[i] * factor;
  }
}

template <class T>
struct lu_place {
  index_t row, column;
  real_of<T> size;
};

// The largest number in columns `begin` to `end` and the rows from k on.
template <class T>
lu_place<T> largest_in(index_t n, const T* a, index_t ld, index_t k, index_t begin, index_t end) {
  lu_place<T> found{k, begin, 0};
  for (index_t j = begin; j < end; ++j) {
    const T* const column = a + j * ld;
    // Most columns have none, which a loop that keeps nothing sees in half the time.
    if (std::none_of(column + k, column + n, [&](T value) { return abs1(value) > found.size; })) continue;
    for (index_t i = k; i < n; ++i) {
      if (const real_of<T> size = abs1(column[i]); size > found.size) found = {i, j, size};
    }
  }
  return found;
}

// The row for column k. The diagonal entry keeps its place unless another one is ten times as large: the analysis has put it
// there. A row that takes another's place leaves rounding errors of its own terms there, and these may be far larger.
template <class T>
lu_place<T> best_row(index_t n, const T* a, index_t ld, index_t k, double smallest) {
  const T* const column = a + k * ld;
  const lu_place<T> own{k, k, abs1(column[k])};
  bool is_poor = !(own.size > smallest);
  for (index_t i = k + 1; i < n; ++i) is_poor |= abs1(column[i]) > 10 * own.size;
  return is_poor ? largest_in(n, a, ld, k, k, k + 1) : own;
}

template <class T, class I>
void exchange(index_t n, index_t height, T* a, index_t ld, index_t k, const lu_place<T>& pivot, I* rows, I* columns) {
  rows[k] = static_cast<I>(pivot.row + 1);
  columns[k] = static_cast<I>(pivot.column + 1);
  if (pivot.row != k) dense::swap_rows(n, a + k, a + pivot.row, ld);
  if (pivot.column != k) std::swap_ranges(a + k * ld, a + k * ld + height, a + pivot.column * ld);
}

// Exchanges rows, and columns only where one has too small a pivot: it waits for what the others do to it. What is small to the
// end comes last, where its replacement changes nothing else in the block. Of a block with a single group, rows below it may
// take part: up to `height`.
constexpr index_t lu_group = 16;
template <class T, class I>
void factor_lu(index_t n, index_t height, T* a, index_t ld, I* rows, I* columns, pivot_limits limits, pivot_counts& counts) {
  const double smallest = limits.usual;
  bool all_small = false;
  for (index_t start = 0, end; start < n; start = end) {
    const index_t behind = std::min(start + lu_group, n);  // columns that the group hasn't changed yet
    end = behind;
    for (index_t k = start; k < end; ++k) {
      lu_place<T> pivot = best_row(n, a, ld, k, smallest);
      if (pivot.size <= smallest && !all_small) {
        pivot = largest_in(n, a, ld, k, k, end);
        if (pivot.size <= smallest && end < n) {
          if (k > start) {
            end = k;
            break;
          }
          pivot = largest_in(n, a, ld, k, k, n);
        }
        all_small = pivot.size <= smallest;
      }
      exchange(n, height, a, ld, k, pivot, rows, columns);
      take_lu_pivot(height, a, ld, k, limits, counts);
      eliminate(height, a, ld, k, end);
    }
    if (end == n) break;
    T* right = a + behind * ld;
    dense::solve("L", "L", "N", "U", end - start, n - behind, a + start * ld + start, ld, right + start, ld);
    dense::multiply("N", "N", n - end, n - behind, end - start, T(-1), a + start * ld + end, ld, right + start, ld, T(1),
                    right + end, ld);
  }
}

// Exchanges rows and columns: the largest number of all that is left comes first.
template <class T, class I>
void factor_lu_completely(index_t n, T* a, index_t ld, I* rows, I* columns, pivot_limits limits, pivot_counts& counts) {
  for (index_t k = 0; k < n; ++k) {
    exchange(n, n, a, ld, k, largest_in(n, a, ld, k, k, n), rows, columns);
    take_lu_pivot(n, a, ld, k, limits, counts);
    eliminate(n, a, ld, k, n);
  }
}

}  // namespace nuq::solver
