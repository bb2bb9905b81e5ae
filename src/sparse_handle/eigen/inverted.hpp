#pragma once

#include "sparse_handle/eigen/subspace.hpp"

namespace nuq {

// The smallest eigenvalues as the inverses of the largest ones of the inverted problem, which a Krylov space finds in a few
// steps. `is_found` is false, and no result written, where this way isn't open to the request or wouldn't pay. The answer is a
// status, a failure only where B's factor is lost.
template <class T, class I>
int find_by_inverse(const subspace_request<T, I>& request, bool& is_found);

}  // namespace nuq
