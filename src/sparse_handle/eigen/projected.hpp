#pragma once

#include "sparse_handle/eigen/vectors.hpp"

// The projected matrix H of order m, brought to a form from which its eigenvalues can be read, the wanted ones first. Q gets
// the orthogonal matrix that does it, without gaps between its columns. `which` is L for the largest or S for the smallest
// eigenvalues. The answer is a status.
namespace nuq {

// For a symmetric H, of which the upper triangle is read. It becomes diagonal, all `ldh` rows and columns of it. In the first
// iteration H is tridiagonal, and Q must be zero.
template <class T>
int reduce_to_diag_form(const char* which, index_t m, T* h, index_t ldh, T* q, index_t iteration);

// For any other H. It becomes upper triangular but for the blocks of two that stand for pairs of complex eigenvalues. The k
// wanted ones by their real parts come first, in any order.
template <class T>
int reduce_to_shur_form(const char* which, index_t k, index_t m, T* h, index_t ldh, T* q);

}  // namespace nuq
