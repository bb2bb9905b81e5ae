// The ends of a spectrum, roughly: the extreme eigenvalues of the operator projected on a Krylov space of at most 100 vectors.

#include "sparse_handle/eigen/expand.hpp"

namespace nuq {
namespace {

// Of a matrix of any scale: steps end only where nothing is left.
constexpr index_t any_scale = 300;

template <class T>
struct short_expansion {
  // No more steps than the matrix has rows: n = 40 gives 40 steps, n = 5000 gives 100. Failed
  // allocations leave the object false, which callers must test before use. The fixed seed makes
  // repeated calls start from the same vector.
  explicit short_expansion(index_t n)
      : steps(std::min<index_t>(n, 100)), next(make_work<T>(n)), basis(make_work<T>(n * steps)) {
    if (!next || !basis) return;
    random_numbers{{0, 0, 0, 1}}.fill(3, n, next.get());
    divide(n, next.get(), static_cast<T>(norm_of(n, next.get())), next.get());
  }
  explicit operator bool() const { return next && basis; }

  // Must stay declared before the arrays, because the size of the basis is computed from it during
  // construction.
  index_t steps;
  work_array<T> next, basis;
};

// The Lanczos steps leave a tridiagonal matrix, alpha on its diagonal and beta beside it. Its
// eigenvalues lie within the operator's spectrum, apart from rounding, so the interval may be
// somewhat too narrow but hardly too wide.
template <class T>
int bound_symmetric(linear_operator<T>& m, T* lower, T* upper) {
  short_expansion<T> space(m.size);
  const auto alpha = make_work<T>(space.steps), beta = make_work<T>(space.steps);
  if (!space || !alpha || !beta) return NUQ_SPARSE_NO_MEMORY;
  index_t reached = space.steps, info = 0;
  const int status = lanczos_steps<T>(m, false, 0, reached, space.basis.get(), space.next.get(), alpha.get(), beta.get(),
                                      any_scale, nullptr, reached);
  if (status != NUQ_SPARSE_SUCCESS) return status;
  // Overwrites alpha with the eigenvalues in ascending order, so the first and the last of those
  // reached are the ends.
  core::sterf(&reached, alpha.get(), beta.get(), &info);
  if (info != 0) return NUQ_SPARSE_INTERNAL;
  *lower = alpha[0];
  *upper = alpha[reached - 1];
  return NUQ_SPARSE_SUCCESS;
}

// The operator of a pencil needn't be symmetric, so the projection is a full Hessenberg matrix
// instead of two diagonals.
template <class T>
int bound_pencil(linear_operator<T>& m, T* lower, T* upper) {
  short_expansion<T> space(m.size);
  const index_t ld = space.steps, lwork = 4 * ld;
  const auto h = make_work<T>(ld * ld), real = make_work<T>(ld), imaginary = make_work<T>(ld), work = make_work<T>(lwork);
  if (!space || !h || !real || !imaginary || !work) return NUQ_SPARSE_NO_MEMORY;
  std::fill_n(h.get(), ld * ld, T{});
  index_t reached = ld, info = 0;
  T unused;
  const int status = arnoldi_steps<T>(m, 0, reached, space.basis.get(), space.next.get(), any_scale, h.get(), reached, unused);
  if (status != NUQ_SPARSE_SUCCESS) return status;
  // Only eigenvalues are wanted, no Schur vectors. The columns of h stay ld apart even if fewer
  // steps were reached.
  core::hseqr("E", "N", &reached, &unit, &reached, h.get(), &ld, real.get(), imaginary.get(), nullptr, &unit, work.get(),
              &lwork, &info);
  if (info != 0) return NUQ_SPARSE_INTERNAL;
  // These eigenvalues come in no useful order, hence the search. Imaginary parts are ignored.
  const auto [least, greatest] = std::minmax_element(real.get(), real.get() + reached);
  *lower = *least;
  *upper = *greatest;
  return NUQ_SPARSE_SUCCESS;
}

// For a Gram matrix the ends are those of squared singular values: a singular value of 3 counts as
// 9.
template <class T, class I>
int estimate_interval(sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, I rows, I columns, I of_gram_matrix, T* lower,
                      T* upper) {
  auto m = of_gram_matrix == 1 ? smaller_gram<T, I>(a, of_a, rows, columns)
                               : matrix_operator<T, I>(a, of_a, gram::none, rows, columns);
  return bound_symmetric<T>(m, lower, upper);
}

template <class T, class I>
int estimate_interval_of_pencil(sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, I n, T* lower, T* upper,
                                b_factor_record<T, I> b) {
  pencil_operator<T, I> m(a, of_a, b, n);
  const int status = bound_pencil<T>(m, lower, upper);
  // The operator's own mark for a failed solve is no public status, so it is translated here.
  return status == m.unsolved ? NUQ_SPARSE_INTERNAL : status;
}

}  // namespace
}  // namespace nuq

NUQ_EIGEN_EXPORT(estimate_eig_interval, estimate_interval)
NUQ_EIGEN_EXPORT(estimate_eig_interval_gv, estimate_interval_of_pencil)
