// The largest or smallest eigenvalues of one matrix.

#include "sparse_handle/eigen/settings.hpp"
#include "sparse_handle/eigen/subspace.hpp"

namespace nuq {
namespace {

template <class T, class I>
int find_eigenvalues(NUQ_SPARSE_ARGS_ev(T, I)) {
  using routines = eigen_routines<T, I>;
  if (*which != 'L' && *which != 'S') return NUQ_SPARSE_INVALID;
  if (const int status = routines::check_input_data(NUQ_SPARSE_PASS_given(a), NUQ_SPARSE_PASS_given(a), 0)) return status;
  const I n = a->rows * typed<T>(a)->storage->block_size;
  if (k < 1 || k > n) return NUQ_SPARSE_INVALID;
  if (!takes_krylov_schur(parameters, k, n)) {
    return find_by_subspace<T, I>({which, parameters, a, of_a, nullptr, {}, n, k, found, values, vectors, residuals});
  }
  if (parameters[NUQ_SPARSE_EIG_LIMIT] == 0) parameters[NUQ_SPARSE_EIG_LIMIT] = krylov_limit;
  if (const int status = routines::optimize_krylov(NUQ_SPARSE_PASS_given(a), 0)) return status;
  return routines::krylovshur(which, which, n, n, a, a, of_a, of_a, {}, k, found, values, vectors, residuals, parameters, 0, 0);
}

}  // namespace
}  // namespace nuq

NUQ_EIGEN_EXPORT(ev, find_eigenvalues)
