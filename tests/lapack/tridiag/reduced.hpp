/*
 * Builds test matrices for reductions to tridiagonal form and turns what a reduction leaves
 * behind, the diagonals and the reflectors, back into full matrices that can be multiplied.
 */
#pragma once

#include "lapack/reflectors.hpp"

namespace nuq::test {

template <class T>
matrix<T> hermitian_matrix(index_t n, unsigned seed) {
  const matrix<T> values(n, n, fractions<T>(n * n, seed));
  // The sum is exactly Hermitian, with a real diagonal.
  return values + adjoint(values);
}

template <class T>
matrix<T> tridiagonal(const std::vector<real_of<T>>& d, const std::vector<real_of<T>>& e) {
  const index_t n = static_cast<index_t>(d.size());
  return filled<T>(n, n, [&](index_t i, index_t j) {
    return i == j ? T(d[i]) : std::abs(i - j) == 1 ? T(e[std::min(i, j)]) : T{};
  });
}

// The product of the reflectors whose vectors a reduction to tridiagonal form left in `a`, outside the tridiagonal part.
template <class T>
matrix<T> reflectors_of(const matrix<T>& a, const std::vector<T>& tau, bool is_upper) {
  const index_t n = *a.rows();
  matrix<T> q = identity<T>(n);
  for (index_t step = 0; step < n - 1; ++step) {
    // With n = 4, an upper triangle takes i = 2, 1, 0 with column i + 1 and the implied 1 in row
    // i; a lower one takes i = 0, 1, 2 with column i and the 1 in row i + 1.
    const index_t i = is_upper ? n - 2 - step : step, head = is_upper ? i : i + 1, column = is_upper ? i + 1 : i;
    q = times_reflector(q, tau[i], [&](index_t row) {
      if (row == head) return T{1};
      return (is_upper ? row < head : row > head) ? a(row, column) : T{};
    });
  }
  return q;
}

}  // namespace nuq::test
