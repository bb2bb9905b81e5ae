#pragma once

#include <limits>

#include "blas/magnitude.hpp"
#include "blas/split.hpp"

// Triangular solves that divide by the diagonal. The fast ones multiply by its reciprocals, which are infinite for the smallest
// numbers.
namespace nuq {

template <class T, class Diagonal>
bool has_small_divisor(index_t n, const Diagonal& diagonal) {
  for (index_t i = 0; i < n; ++i) {
    if (abs1(diagonal(i)) < std::numeric_limits<real_of<T>>::min()) return true;
  }
  return false;
}

// x becomes the solution of op(A) x = x. A row of the triangle has `reach` elements beside the diagonal at most.
template <class T, class Element>
void solve_dividing(index_t n, index_t reach, bool is_lower, const Element& element, T* x, index_t step) {
  for (index_t found = 0; found < n; ++found) {
    const index_t i = is_lower ? found : n - 1 - found;
    const range known = is_lower ? range{i - std::min(i, reach), std::min(i, reach)} : range{i + 1, std::min(found, reach)};
    T rest = x[i * step];
    for (index_t j = known.start; j < known.end(); ++j) rest -= element(i, j) * x[j * step];
    x[i * step] = rest / element(i, i);
  }
}

}  // namespace nuq
