#pragma once

#include "sparse_handle/eigen/subspace.hpp"

namespace nuq {

// Eigenvalues at one end of a pencil, whose second matrix needn't be factored before. The answer is a status.
template <class T, class I>
int find_by_definite_factor(const subspace_request<T, I>& request);

// The smallest eigenvalues of one matrix. False, and no result is written, where the matrix itself has them sooner.
template <class T, class I>
bool find_by_inverse(const subspace_request<T, I>& request);

}  // namespace nuq
