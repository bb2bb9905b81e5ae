// The largest or smallest eigenvalues of a pencil, whose second matrix is factored once for all that follows.

#include "sparse_handle/eigen/settings.hpp"
#include "sparse_handle/eigen/solver.hpp"
#include "sparse_handle/eigen/subspace.hpp"

namespace nuq {
namespace {

template <class T, class I>
class factored_matrix {
 public:
  ~factored_matrix() {
    if (record_.solver) call_solver(record_, I{NUQ_PDS_RELEASE}, n_);
    nuq_serv_free(record_.solver);
    nuq_serv_free(record_.permutation);
    nuq_serv_free(record_.parameters);
  }

  int factor(I n, sparse_matrix_handle<I>* b, sparse_matrix_descriptor of_b) {
    n_ = n;
    if (const int status = triangle_.take(b, of_b)) return status;
    record_.rows = triangle_.rows.get();
    record_.columns = triangle_.columns.get();
    record_.values = triangle_.values.get();
    return eigen_routines<T, I>::factorize_matrix(n, &record_);
  }
  const b_factor_record<T, I>& record() const { return record_; }

 private:
  I n_ = 0;
  triangle_rows<T, I> triangle_;
  b_factor_record<T, I> record_ = {};
};

template <class T, class I>
int find_eigenvalues_of_pencil(const char* which, I* parameters, sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a,
                               sparse_matrix_handle<I>* b, sparse_matrix_descriptor of_b, I k, I* found, T* values, T* vectors,
                               T* residuals) {
  using routines = eigen_routines<T, I>;
  if (*which != 'L' && *which != 'S') return NUQ_SPARSE_INVALID;
  if (const int status = routines::check_input_data(a, of_a, b, of_b, 0)) return status;
  const I n = a->rows * typed<T>(a)->storage->block_size;
  if (k < 1 || k > n) return NUQ_SPARSE_INVALID;
  factored_matrix<T, I> factor;
  if (const int status = factor.factor(n, b, of_b)) return status;
  if (!takes_krylov_schur(parameters, k, n)) {
    return find_by_subspace<T, I>({which, parameters, a, of_a, b, factor.record(), n, k, found, values, vectors, residuals});
  }
  if (parameters[NUQ_SPARSE_EIG_LIMIT] == 0) parameters[NUQ_SPARSE_EIG_LIMIT] = krylov_limit;
  if (const int status = routines::optimize_krylov(a, of_a, 0)) return status;
  return routines::krylovshur(which, which, n, n, a, b, of_a, of_b, factor.record(), k, found, values, vectors, residuals,
                              parameters, 1, 0);
}

}  // namespace
}  // namespace nuq

NUQ_EIGEN_EXPORT(gv, find_eigenvalues_of_pencil)
