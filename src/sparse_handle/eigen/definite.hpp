#pragma once

#include "sparse_handle/eigen/subspace.hpp"

namespace nuq {

// The smallest eigenvalues, or the largest ones of a pencil, by way of the factor of a positive definite matrix. `is_found` is
// false, and no result written, where this way isn't open to the request or wouldn't pay. The answer is a status, a failure
// only where B's factor is lost.
template <class T, class I>
int find_by_definite_factor(const subspace_request<T, I>& request, bool& is_found);

}  // namespace nuq
