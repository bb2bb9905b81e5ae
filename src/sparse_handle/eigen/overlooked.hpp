#pragma once

#include "sparse_handle/eigen/operators.hpp"

// A space that grows from one vector has one vector for each eigenvalue, however often the operator has it. What such a search
// has found can only be trusted when another vector agrees.
namespace nuq {

template <class T>
struct found_space {
  index_t columns;
  const T* basis;  // orthonormal
  T* scratch;      // as large as the basis
};

// Whether there are eigenvalues above `bound`, or below it, whose vectors are orthogonal to the found ones. If so, `witness` is
// near these: a search that begins with it finds them soon. The answer is a status.
template <class T>
int look_for_overlooked(linear_operator<T>& m, const found_space<T>& found, double bound, bool above, index_t most_products,
                        random_numbers& random, T* witness, bool& is_there);

}  // namespace nuq
