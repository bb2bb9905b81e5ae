#pragma once

#include <utility>

#include "lapack/check.hpp"

// Judges an LU factorization by its parts.
namespace nuq::test {

// A with the rows exchanged as the pivots say, which count from 1.
template <class T>
matrix<T> exchanged(matrix<T> a, const std::vector<index_t>& pivots) {
  for (index_t i = 0; i < static_cast<index_t>(pivots.size()); ++i) {
    if (pivots[i] == i + 1) continue;
    for (index_t j = 0; j < *a.columns(); ++j) std::swap(a(i, j), a(pivots[i] - 1, j));
  }
  return a;
}

// L U from the array in which both are returned. Only the first `eliminated` columns have been, the rest is what remains of A.
template <class T>
matrix<T> product_of_factors(const matrix<T>& lu, index_t eliminated) {
  const index_t m = *lu.rows(), n = *lu.columns();
  const auto lower = filled<T>(m, m, [&](index_t i, index_t j) {
    return i == j ? T{1} : i > j && j < eliminated ? lu(i, j) : T{};
  });
  const auto upper =
      filled<T>(m, n, [&](index_t i, index_t j) { return j >= i || (i >= eliminated && j >= eliminated) ? lu(i, j) : T{}; });
  return lower * upper;
}

// Too small for LAPACK's usual numbers, but with nearly all of their digits.
template <class T>
matrix<T> tiny(const matrix<T>& a) {
  constexpr real_of<T> factor = std::numeric_limits<real_of<T>>::min() / 8;
  return filled<T>(*a.rows(), *a.columns(), [&](index_t i, index_t j) { return factor * a(i, j); });
}

template <class T>
bool has_sound_guards(const matrix<T>& a) {
  for (index_t j = 0; j < *a.columns(); ++j) {
    for (index_t i = *a.rows(); i < *a.ld(); ++i) {
      if (a(i, j) != T(77)) return false;
    }
  }
  return true;
}

}  // namespace nuq::test
