#pragma once

#include <algorithm>

#include "sparse_handle/eigen/routines.hpp"
#include "threading/work_array.hpp"

namespace nuq {

// All eigenvalues of an interval, in increasing order.
template <class T>
struct eigenpair_arrays {
  work_array<T> values, vectors, residuals;

  bool make_room(index_t count, index_t n) {
    *this = {};
    values = make_work<T>(count);
    residuals = make_work<T>(count);
    vectors = make_work<T>(count * n);
    return values && vectors && residuals;
  }
  // Hands the k of them at the wanted end to the caller, who may want no vectors. The answer is how many there are.
  index_t take_end(const char* which, index_t count, index_t k, index_t n, T* to_values, T* to_vectors, T* to_residuals) const {
    const index_t taken = std::min(count, k), first = *which == 'L' ? count - taken : 0;
    std::copy_n(values.get() + first, taken, to_values);
    std::copy_n(residuals.get() + first, taken, to_residuals);
    if (to_vectors) std::copy_n(vectors.get() + first * n, taken * n, to_vectors);
    return taken;
  }
};

// Many eigenvalues at one end of the spectrum: an interval that holds them, then all that are in it. Without a second matrix b,
// `factor` isn't used.
template <class T, class I>
struct subspace_request {
  const char* which;
  I* parameters;
  sparse_matrix_handle<I>* a;
  sparse_matrix_descriptor of_a;
  sparse_matrix_handle<I>* b;
  b_factor_record<T, I> factor;
  I n, k;
  I* found;
  T *values, *vectors, *residuals;
};
template <class T, class I>
int find_by_subspace(subspace_request<T, I> request);

}  // namespace nuq
