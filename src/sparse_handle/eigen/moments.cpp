// The moments of a spectrum: sums of Chebyshev polynomials over all eigenvalues, which are mapped to -1 to 1 for that. They are
// estimated with a block V of random vectors: the mean of v'T(X)v is the trace of T(X). Polynomials of even degree times V
// stand in one block and those of odd degree in the other, so that a later call can go on from the two newest.

#include "sparse_handle/eigen/operators.hpp"

namespace nuq {
namespace {

template <class T>
struct moment_request {
  index_t vectors, degree;
  T *moments, *even, *odd;
  T center, half_width;
};

template <class T>
int find_moments(linear_operator<T>& m, index_t& known, const moment_request<T>& r) {
  const index_t elements = m.size * r.vectors;
  const auto v = make_work<T>(elements), product = make_work<T>(elements);
  if (!v || !product || !m.make_room(r.vectors)) return -1;
  random_numbers{{0, 0, 0, 1}}.fill(3, elements, v.get());
  for (index_t k = known; k < r.degree; ++k) r.moments[k] = T{};

  const auto keep_moment = [&](index_t k, const T* polynomial) {
    r.moments[k] = static_cast<T>(static_cast<double>(dot(elements, v.get(), polynomial)) / static_cast<double>(r.vectors));
  };
  const T center = r.center, scale = 1 / r.half_width;
  if (known == 0) {
    std::copy_n(v.get(), elements, r.even);
    if (const int status = m.apply(r.vectors, v.get(), product.get())) return status;
    each_element<T>(elements, 3, [&, w = product.get(), x = v.get()](index_t i) { r.odd[i] = (w[i] - center * x[i]) * scale; });
    keep_moment(0, r.even);
    keep_moment(1, r.odd);
    known = 2;
  }
  for (index_t k = known; k < r.degree; ++k) {
    T *const older = k % 2 == 0 ? r.even : r.odd, *const newer = k % 2 == 0 ? r.odd : r.even;
    if (const int status = m.apply(r.vectors, newer, product.get())) return status;
    each_element<T>(elements, 4,
                    [=, w = product.get()](index_t i) { older[i] = (w[i] - center * newer[i]) * (2 * scale) - older[i]; });
    keep_moment(k, older);
    known = k + 1;
  }
  known = r.degree;
  return 0;
}

template <class T, class I>
I moments_of_matrix(I vectors, I n, I other_size, I degree, I* known, sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a,
                    T* moments, T* even, T* odd, I of_gram_matrix, T center, T half_width) {
  const typed_handle<T, I>* const matrix = typed<T>(a);
  if (!matrix || !matrix->storage) return a ? NUQ_SPARSE_INVALID : NUQ_SPARSE_MISSING;
  // The order says which Gram matrix is meant.
  const bool of_rows = matrix->rows * matrix->storage->block_size == n && n != other_size;
  const gram form = of_gram_matrix != 1 ? gram::none : of_rows ? gram::of_rows : gram::of_columns;
  matrix_operator<T, I> m(a, of_a, form, form == gram::of_columns ? other_size : n, form == gram::of_columns ? n : other_size);
  index_t count = *known;
  const int status = find_moments<T>(m, count, {vectors, degree, moments, even, odd, center, half_width});
  *known = static_cast<I>(count);
  return status;
}

template <class T, class I>
I moments_of_pencil(I vectors, I n, I degree, I* known, sparse_matrix_handle<I>* a, I* rows, sparse_matrix_descriptor of_a,
                    I* columns, T* values, void** solver, I* permutation, I* parameters, T* moments, T* even, T* odd, T center,
                    T half_width) {
  pencil_operator<T, I> m(a, of_a, {rows, columns, values, solver, permutation, parameters}, n);
  index_t count = *known;
  const int status = find_moments<T>(m, count, {vectors, degree, moments, even, odd, center, half_width});
  *known = static_cast<I>(count);
  return status;
}

}  // namespace
}  // namespace nuq

NUQ_EIGEN_EXPORT(cheb_pol_ev, moments_of_matrix)
NUQ_EIGEN_EXPORT(cheb_pol_gv, moments_of_pencil)
