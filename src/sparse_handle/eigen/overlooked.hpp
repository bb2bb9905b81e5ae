#pragma once

#include "sparse_handle/eigen/operators.hpp"

// A space that grows from one vector has one vector for each eigenvalue, however often the operator has it. What such a search
// has found can only be trusted when another vector agrees.
namespace nuq {

// Whether there are eigenvalues above `bound`, or below it, whose vectors are orthogonal to those found, of which `basis` is an
// orthonormal basis. If so, `witness` is near these: a search that begins with it finds them soon. The answer is a status.
template <class T>
int look_for_overlooked(linear_operator<T>& m, index_t columns, const T* basis, double bound, bool above, index_t most_products,
                        random_numbers& random, T* witness, bool& is_there);

}  // namespace nuq
