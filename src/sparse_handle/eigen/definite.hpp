#pragma once

#include "sparse_handle/eigen/subspace.hpp"

namespace nuq {

// The smallest eigenvalues, or the largest ones of a pencil, by way of the factor of a positive definite matrix. False, and no
// result is written, where this way isn't open to the request or wouldn't pay. Of B's factor it needs the matrix alone.
template <class T, class I>
bool find_by_definite_factor(const subspace_request<T, I>& request);

}  // namespace nuq
