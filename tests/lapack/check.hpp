#pragma once

#include <cmath>
#include <limits>

#include "blas/shared_kernels.hpp"
#include "support/matrix.hpp"

// Dense algebra on test matrices, and the distances by which factorizations are judged.
namespace nuq::test {

template <class T>
matrix<T> operator*(const matrix<T>& a, const matrix<T>& b) {
  const T one = 1, zero = 0;
  matrix<T> product(*a.rows(), *b.columns());
  xgemm("N", "N", a.rows(), b.columns(), a.columns(), &one, a.data(), a.ld(), b.data(), b.ld(), &zero, product.data(),
        product.ld());
  return product;
}

// The matrix whose element (i, j) is make(i, j).
template <class T, class Make>
matrix<T> filled(index_t rows, index_t columns, const Make& make) {
  matrix<T> result(rows, columns);
  for (index_t j = 0; j < columns; ++j) {
    for (index_t i = 0; i < rows; ++i) result(i, j) = make(i, j);
  }
  return result;
}

template <class T>
matrix<T> operator-(const matrix<T>& a, const matrix<T>& b) {
  return filled<T>(*a.rows(), *a.columns(), [&](index_t i, index_t j) { return a(i, j) - b(i, j); });
}

template <class T>
matrix<T> operator+(const matrix<T>& a, const matrix<T>& b) {
  return filled<T>(*a.rows(), *a.columns(), [&](index_t i, index_t j) { return a(i, j) + b(i, j); });
}

template <class T>
matrix<T> adjoint(const matrix<T>& a) {
  return filled<T>(*a.columns(), *a.rows(), [&](index_t i, index_t j) { return conjugate(a(j, i)); });
}

template <class T>
matrix<T> identity(index_t order) {
  return filled<T>(order, order, [](index_t i, index_t j) { return T(i == j); });
}

// The elements on and above diagonal k, as many columns right of the main one.
template <class T>
matrix<T> upper_part(const matrix<T>& a, index_t k = 0) {
  return filled<T>(*a.rows(), *a.columns(), [&](index_t i, index_t j) { return j - i >= k ? a(i, j) : T{}; });
}
template <class T>
matrix<T> lower_part(const matrix<T>& a, index_t k = 0) {
  return filled<T>(*a.rows(), *a.columns(), [&](index_t i, index_t j) { return i - j >= k ? a(i, j) : T{}; });
}

// The largest sum of a column's absolute values; NaN if there is one.
template <class T>
double norm(const matrix<T>& a) {
  double largest = 0;
  for (index_t j = 0; j < *a.columns(); ++j) {
    double sum = 0;
    for (index_t i = 0; i < *a.rows(); ++i) sum += std::abs(a(i, j));
    if (sum > largest || std::isnan(sum)) largest = sum;
  }
  return largest;
}

// Errors in units of what rounding explains. A sound factorization stays below `sound`.
inline constexpr double sound = 30;

template <class T>
double error(const matrix<T>& result, const matrix<T>& expected) {
  const double size = static_cast<double>(std::max(*result.rows(), *result.columns()));
  return norm(result - expected) / (size * std::numeric_limits<real_of<T>>::epsilon() * norm(expected));
}
template <class T>
double orthogonality_error(const matrix<T>& q) {
  return error(adjoint(q) * q, identity<T>(*q.columns()));
}

}  // namespace nuq::test
