// The largest or smallest eigenvalues of one matrix.

#include "sparse_handle/eigen/definite.hpp"
#include "sparse_handle/eigen/moderate_multiple.hpp"
#include "sparse_handle/eigen/operator_symmetry.hpp"
#include "sparse_handle/eigen/settings.hpp"
#include "sparse_handle/eigen/subspace.hpp"
#include "sparse_handle/eigen/vectors.hpp"

namespace nuq {
namespace {

// Checks the arguments, has one of two methods solve for a moderate multiple of the matrix, and
// takes that multiple out of the answers at the end. Only the first letter of `which` is checked
// here.
template <class T, class I>
int find_eigenvalues(const char* which, I* parameters, sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, I k, I* found,
                     T* values, T* vectors, T* residuals) {
  using routines = eigen_routines<T, I>;
  if (!which || !parameters || !found) return NUQ_SPARSE_MISSING;
  if (*which != 'L' && *which != 'S') return NUQ_SPARSE_INVALID;
  if (const int status = routines::check_input_data(a, of_a, a, of_a, 0)) return status;
  // The order in single rows: 100 block rows with blocks of 3 give 300, and k may go up to that.
  const I n = a->rows * typed<T>(a)->storage->block_size;
  if (k < 1 || k > n) return NUQ_SPARSE_INVALID;
  // The caller may leave out values or residuals. The solvers and `restore` need both, so a
  // missing one gets k elements that live until the return.
  const given_array<T> all_values(values, k), all_residuals(residuals, k);
  if (!all_values.get() || !all_residuals.get()) return NUQ_SPARSE_NO_MEMORY;
  handles::own<I> own;
  if (const int status = handles::use_own<T>(a, own)) return status;
  moderate_multiple<T, I> multiple;
  if (const int status = multiple.use(a)) return status;
  if (const int status = check_symmetry<T>(a, of_a, n)) return status;

  const subspace_request<T, I> request{which,   parameters,         a, of_a, nullptr, {}, n, k, found, all_values.get(),
                                       vectors, all_residuals.get()};
  int status = NUQ_SPARSE_SUCCESS;
  if (!takes_krylov_schur(parameters, k, n)) {
    status = find_by_subspace<T, I>(request);
  } else {
    // The default goes into the caller's own array.
    if (parameters[NUQ_SPARSE_EIG_LIMIT] == 0) parameters[NUQ_SPARSE_EIG_LIMIT] = krylov_limit;
    // If the inverse has given the answer, status is still the success it began with and
    // krylovshur isn't run.
    if (!find_by_inverse(request) && (status = routines::optimize_krylov(a, of_a, 0)) == NUQ_SPARSE_SUCCESS) {
      status = routines::krylovshur(which, which, n, n, a, a, of_a, of_a, {}, k, found, all_values.get(), vectors,
                                    all_residuals.get(), parameters, 0, 0);
    }
  }
  if (status != NUQ_SPARSE_SUCCESS) return status;
  multiple.restore(*found, all_values.get());
  // A multiple has the same eigenvectors, so those stay as they are. Relative residuals don't
  // depend on the scale either.
  if (parameters[NUQ_SPARSE_EIG_ABSOLUTE] != 0) multiple.restore(*found, all_residuals.get());
  return status;
}

}  // namespace
}  // namespace nuq

NUQ_EIGEN_EXPORT(ev, find_eigenvalues)
