/*
 * Brings the small projected matrix to tridiagonal form if it isn't yet, diagonalises that, and
 * writes the eigenvalues back in the wanted order, with the columns of Q to match.
 */
#include "sparse_handle/eigen/projected.hpp"

#include "sparse_handle/eigen/symmetric.hpp"

namespace nuq {

template <class T>
int reduce_to_diag_form(const char* which, index_t m, T* h, index_t ldh, T* q, index_t iteration) {
  const auto d = make_work<T>(m), e = make_work<T>(m);
  if (!d || !e) return NUQ_SPARSE_NO_MEMORY;
  if (iteration <= 1) {
    for (index_t i = 0; i < m; ++i) {
      d[i] = h[i + i * ldh];
      if (i + 1 < m) e[i] = h[i + (i + 1) * ldh];
      q[i + i * m] = T{1};
    }
  } else if (const int status = make_tridiagonal(m, h, ldh, q, d.get(), e.get())) {
    return status;
  }
  if (const int status = diagonalise(m, d.get(), e.get(), q)) return status;

  std::fill_n(h, ldh * ldh, T{});
  const bool descending = *which == 'L';
  // The eigenvalues come in ascending order, so L reads them backwards.
  for (index_t i = 0; i < m; ++i) h[i + i * ldh] = d[descending ? m - 1 - i : i];
  if (!descending) return NUQ_SPARSE_SUCCESS;
  // Columns follow their eigenvalues: for m = 5, 0 swaps with 4 and 1 with 3, while 2 stays.
  for (index_t j = 0; j < m / 2; ++j) std::swap_ranges(q + j * m, q + (j + 1) * m, q + (m - 1 - j) * m);
  return NUQ_SPARSE_SUCCESS;
}

#define NUQ_INSTANTIATE(T) template int reduce_to_diag_form(const char*, index_t, T*, index_t, T*, index_t);
NUQ_INSTANTIATE(float)
NUQ_INSTANTIATE(double)
#undef NUQ_INSTANTIATE

}  // namespace nuq
