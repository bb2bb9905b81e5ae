#pragma once

#include "lapack/check.hpp"

// Positive definite matrices, and one triangle of them.
namespace nuq::test {

template <class T>
matrix<T> definite_matrix(index_t n, unsigned seed) {
  const matrix<T> b(n, n, fractions<T>(n * n, seed));
  return adjoint(b) * b + identity<T>(n);
}

inline bool is_stored(const char* uplo, index_t i, index_t j) { return same_letter(uplo, 'U') ? i <= j : i >= j; }

// What must not be read is NaN: the other triangle, and the imaginary parts of the diagonal, which stay numbers only so that a
// factor can be judged by its product.
template <class T>
matrix<T> stored_triangle(const char* uplo, const matrix<T>& a) {
  return filled<T>(*a.rows(), *a.rows(), [&](index_t i, index_t j) {
    if (!is_stored(uplo, i, j)) return T(std::numeric_limits<real_of<T>>::quiet_NaN());
    if constexpr (is_complex<T>) {
      if (i == j) return T(std::real(a(i, j)), 5);
    }
    return a(i, j);
  });
}

template <class T>
bool has_untouched_rest(const char* uplo, const matrix<T>& a) {
  for (index_t j = 0; j < *a.columns(); ++j) {
    for (index_t i = 0; i < *a.rows(); ++i) {
      if (!is_stored(uplo, i, j) && !std::isnan(std::real(a(i, j)))) return false;
    }
    for (index_t i = *a.rows(); i < *a.ld(); ++i) {
      if (a(i, j) != T(77)) return false;
    }
  }
  return true;
}

// U^H U or L L^H.
template <class T>
matrix<T> product_of_triangle(const char* uplo, const matrix<T>& f) {
  const auto triangle =
      filled<T>(*f.rows(), *f.rows(), [&](index_t i, index_t j) { return is_stored(uplo, i, j) ? f(i, j) : T{}; });
  return same_letter(uplo, 'U') ? adjoint(triangle) * triangle : triangle * adjoint(triangle);
}

}  // namespace nuq::test
