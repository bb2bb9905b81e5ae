#pragma once

#include "sparse_handle/eigen/operators.hpp"
#include "sparse_handle/eigen/settings.hpp"

namespace nuq {

struct krylov_settings {
  const char* which;
  index_t k, space, limit, accuracy, vectors, absolute, check;
  bool applies_operator = false;  // to the vectors, in place of finding their residuals: estimates decide
  bool ends_if_close = false;     // early, where a shift towards the wanted values would repay a new start

  // Eigenvalues that are tiny beside others, and near each other, don't stand out in a small space, however often it starts
  // anew. For matrices of moderate order all of them take less time then.
  static constexpr index_t patience = 100;

  template <class T, class I>
  static krylov_settings of(const char* which, index_t k, const I* parameters, T) {
    const index_t space = k < 200 ? std::max<index_t>(2 * k + 10, 28) : k + k / 2 + k / 10;
    return {which,
            k,
            or_default(parameters[NUQ_SPARSE_EIG_SPACE], space),
            or_default(parameters[NUQ_SPARSE_EIG_LIMIT], krylov_limit),
            accuracy_of<T>(parameters),
            parameters[NUQ_SPARSE_EIG_VECTORS],
            parameters[NUQ_SPARSE_EIG_ABSOLUTE],
            parameters[NUQ_SPARSE_EIG_CHECK]};
  }
};

// Eigenvalues at one end of a symmetric operator's spectrum, in increasing order. Running out of iterations is no failure, but
// shows in `has_converged`. The answer is a status.
template <class T>
int find_by_krylov_schur(linear_operator<T>& m, const krylov_settings& set, T* values, T* vectors, T* residuals,
                         bool& has_converged);

}  // namespace nuq
