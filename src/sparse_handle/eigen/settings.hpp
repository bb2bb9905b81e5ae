#pragma once

#include <nuq/sparse.h>

#include "blas/scalar.hpp"

// The caller's parameters, where 0 stands for the default.
namespace nuq {

template <class T, class I>
index_t accuracy_of(const I* parameters) {
  const index_t digits = parameters[NUQ_SPARSE_EIG_ACCURACY];
  return digits != 0 ? digits : sizeof(T) == 8 ? 12 : 5;
}

inline constexpr int krylov_limit = 10000, subspace_limit = 60;  // iterations
template <class I>
index_t or_default(I value, index_t otherwise) {
  return value != 0 ? static_cast<index_t>(value) : otherwise;
}

// A few eigenvalues are cheaper one by one.
template <class I>
bool takes_krylov_schur(const I* parameters, I k, index_t n) {
  const I method = parameters[NUQ_SPARSE_EIG_METHOD];
  if (method != 0) return method == 1;
  return k < 1000 || static_cast<double>(k) / static_cast<double>(n) < 0.005;
}

}  // namespace nuq
