#pragma once

#include "sparse_handle/eigen/vectors.hpp"

namespace nuq {

// Makes the symmetric projected matrix H of order m diagonal, all `ldh` rows and columns of it, with the wanted eigenvalues
// first: the largest for `which` L, the smallest for S. The upper triangle of H is read; in the first iteration H is
// tridiagonal, and Q must be zero. Q gets the orthogonal matrix that does it, without gaps between its columns. The answer is a
// status.
template <class T>
int reduce_to_diag_form(const char* which, index_t m, T* h, index_t ldh, T* q, index_t iteration);

}  // namespace nuq
