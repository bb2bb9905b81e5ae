#pragma once

#include "lapack/check.hpp"

namespace nuq::test {

// q * (I - tau v v^H), element by element.
template <class T, class Vector>
matrix<T> times_reflector(matrix<T> q, T tau, const Vector& v) {
  for (index_t row = 0; row < *q.rows(); ++row) {
    T product{};
    for (index_t k = 0; k < *q.columns(); ++k) product += q(row, k) * v(k);
    for (index_t k = 0; k < *q.columns(); ++k) q(row, k) -= product * tau * conjugate(v(k));
  }
  return q;
}

}  // namespace nuq::test
