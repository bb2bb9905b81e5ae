/*
 * Multiplies and transposes dense matrices by plain loops, which gives the factors and results to
 * hold sparse products against.
 */
#pragma once

#include "sparse_handle/support/matrix_under_test.hpp"

// Factors of sparse products as dense matrices.
namespace nuq::test {

inline constexpr nuq_sparse_descriptor as_stored{NUQ_SPARSE_GENERAL, NUQ_SPARSE_FULL, NUQ_SPARSE_NON_UNIT};

template <class T>
matrix<T> product(const matrix<T>& a, const matrix<T>& b) {
  matrix<T> c(*a.rows(), *b.columns());
  // `a` must have as many columns as `b` has rows; the sums start from the new matrix's zeros.
  for (index_t i = 0; i < *a.rows(); ++i)
    for (index_t j = 0; j < *b.columns(); ++j)
      for (index_t k = 0; k < *a.columns(); ++k) c(i, j) += a(i, k) * b(k, j);
  return c;
}

template <class T>
matrix<T> apply(int operation, const matrix<T>& a) {
  return operation == NUQ_SPARSE_AS_IS ? a : transposed(a, operation == NUQ_SPARSE_CONJUGATED);
}

}  // namespace nuq::test
