// Triangular and diagonal solves with sorted rows, a row a call. Repeated entries on the diagonal count together.

#include "platform/kernels/registry.hpp"
#include "platform/kernels/sparse/solves.hpp"
#include "sparse_blas/slices.hpp"
#include "sparse_handle/kernels/stubs.hpp"

namespace nuq {
namespace {

// The position is the first one that isn't left of the diagonal for a unit diagonal, otherwise the diagonal's last one.
template <class T, class I>
int lower_row(I unit, I at, const T* values, const I* columns, const I* starts, const I* order, const I* positions, const T* x,
              T* y, I base, T alpha) {
  const index_t row = order ? order[at] : at, first = index_t{starts[row]} - base;
  index_t end = positions[row];
  T diagonal{}, rest = times(alpha, x[row]);
  if (!unit) {
    diagonal = values[end];
    while (end > first && columns[end - 1] - base == row) diagonal += values[--end];
  }
  add_terms(first, end, rest, [&](T& sum, index_t p) { sum -= times(values[p], y[columns[p] - base]); });
  y[row] = unit ? rest : sparse::divisor<T>(diagonal)(rest);
  return 0;
}

// The position is the first one that isn't left of the diagonal.
template <class T, class I>
int upper_row(I unit, I at, const T* values, const I* columns, const I* ends, const I* order, const I* positions, const T* x,
              T* y, I base, T alpha) {
  const index_t row = order ? order[at] : at, end = index_t{ends[row]} - base;
  index_t first = positions[row];
  T diagonal{}, rest = times(alpha, x[row]);
  while (first < end && columns[first] - base == row) diagonal += values[first++];
  add_terms(0, end - first, rest, [&](T& sum, index_t i) {
    const index_t p = end - 1 - i;
    sum -= times(values[p], y[columns[p] - base]);
  });
  y[row] = unit ? rest : sparse::divisor<T>(diagonal)(rest);
  return 0;
}

template <bool conjugated, class T, class I>
int diagonal_element(I unit, I row, const T* values, const I* columns, const I* starts, const I* positions, const T* x, T* y,
                     I base, T alpha) {
  const T rest = times(alpha, x[row]);
  if (unit) {
    y[row] = rest;
    return 0;
  }
  index_t at = positions[row];
  T diagonal = values[at];
  for (const index_t first = index_t{starts[row]} - base; at > first && columns[at - 1] - base == row;)
    diagonal += values[--at];
  y[row] = sparse::divisor<T>(conjugated ? conjugate(diagonal) : diagonal)(rest);
  return 0;
}

#define NUQ_ROW_SOLVES(p, T, w, I)                                                    \
  NUQ_KERNEL(nuq_sparse_##p##_csr_ntl_sv_ker_##w, lower_row<T, I>),                   \
      NUQ_KERNEL(nuq_sparse_##p##_csr_ntu_sv_ker_##w, upper_row<T, I>),               \
      NUQ_KERNEL(nuq_sparse_##p##_csr_ntd_sv_ker_##w, diagonal_element<false, T, I>), \
      NUQ_KERNEL(nuq_sparse_##p##_csr_ctd_sv_ker_##w, diagonal_element<true, T, I>),
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_ROW_SOLVES)};

}  // namespace
}  // namespace nuq
