#pragma once

#include "sparse_handle/eigen/operators.hpp"

// Krylov spaces: a basis whose vectors are made one after the other, and the operator projected on it.
namespace nuq {

// From `next`, a vector of length 1, come the columns `first` to `reached` - 1 of the basis; `next` would be the one after
// them. The steps end early, and `reached` says where, when what is left of a product is shorter than 10 to the power -accuracy
// (the second kind: 1 - accuracy): the space contains all products then. `projected` has `ld` rows. The answer
// is a status.

// For symmetric operators. The projected matrix is tridiagonal, with `alpha` on the diagonal and `beta` beside it, counted from
// `first`. `against_all` keeps the basis orthogonal to rounding, and adds the projections on earlier columns to `projected`, on
// both sides of the diagonal.
template <class T>
int lanczos_steps(linear_operator<T>& m, bool against_all, index_t first, index_t& reached, T* basis, T* next, T* alpha,
                  T* beta, index_t accuracy, T* projected, index_t ld);

// For all others. The projected matrix has no entries below its second diagonal; `coupling` is the length of the last
// remainder.
template <class T>
int arnoldi_steps(linear_operator<T>& m, index_t first, index_t& reached, T* basis, T* next, index_t accuracy, T* projected,
                  index_t ld, T& coupling);

}  // namespace nuq
