/*
 * Grows an orthonormal Krylov basis column by column and fills in the operator's projection on it,
 * by Lanczos for symmetric operators and by Arnoldi for others. Each step copies `next` into the
 * basis, applies the operator and takes parts along earlier columns out of the product; the
 * remainder, divided by its length, is the following `next`. Basis, `next` and projected matrix
 * belong to the caller, so a later call with a larger `first` can go on from them.
 */
#include "sparse_handle/eigen/expand.hpp"

namespace nuq {
namespace {

// The logarithm of 0 is minus infinity, so a vanished remainder is shorter than every power of 10.
bool is_shorter(double length, index_t exponent) { return std::log10(length) < static_cast<double>(exponent); }

}  // namespace

template <class T>
int lanczos_steps(linear_operator<T>& m, bool against_all, index_t first, index_t& reached, T* basis, T* next, T* alpha,
                  T* beta, index_t accuracy, T* projected, index_t ld) {
  const index_t n = m.size;
  const auto w = make_work<T>(n), projections = make_work<T>(ld + 1);
  if (!w || !projections || !m.make_room(1) || !alpha || !beta) return NUQ_SPARSE_NO_MEMORY;
  reached = std::min(reached, n);

  const auto orthogonalise = [&](index_t j) {
    T* const h = projections.get();
    project(n, j, basis, w.get(), h);
    // These are sums, so `projected` must hold meaningful values on entry. After the first step w
    // has already lost its beta part, and for i = j - 1 just a correction lands here.
    for (index_t i = 0; i < j; ++i) {
      projected[j + i * ld] += h[i];
      projected[i + j * ld] += h[i];
    }
    return norm_of(j, h);
  };

  index_t j = first;
  for (;; ++j) {
    const index_t k = j - first;
    T* const column = basis + j * n;
    // A tiny beta[k - 1] can't get here, as it would have ended the loop. The first step has no
    // previous beta; there orthogonalise alone finds the ties to older columns.
    if (k > 0) divide(n, w.get(), beta[k - 1], next);
    std::copy_n(next, n, column);
    if (const int status = m.apply(1, next, w.get())) return status;
    if (k > 0) add(n, -beta[k - 1], column - n, w.get());
    alpha[k] = dot(n, next, w.get());
    add(n, -alpha[k], next, w.get());
    double removed = std::abs(static_cast<double>(alpha[k])) + (k > 0 ? static_cast<double>(beta[k - 1]) : 0);
    if (against_all && j > 0) removed += orthogonalise(j);
    double left = norm_of(n, w.get());
    // What remains of a product that nearly vanished is mostly rounding, which is orthogonal to nothing.
    if (against_all && left < 0.001 * removed) {
      // With 5 removed and 0.004 left, the limit is 0.005 and w is projected again. The
      // corrections also go into alpha[k] and `projected`, which would otherwise not match the
      // basis.
      const T correction = dot(n, next, w.get());
      alpha[k] += correction;
      add(n, -correction, next, w.get());
      if (j > 0) orthogonalise(j);
      left = norm_of(n, w.get());
    }
    beta[k] = static_cast<T>(left);
    if (is_shorter(left, -accuracy)) {
      reached = j + 1;
      break;
    }
    if (j + 1 >= reached) break;
  }
  // Past the first step, a last beta close to 0 is not used as the divisor; the one before it is,
  // which passed the length test.
  const bool ended_early = j > first && is_shorter(static_cast<double>(beta[j - first]), -accuracy);
  divide(n, w.get(), beta[j - first - (ended_early ? 1 : 0)], next);
  return NUQ_SPARSE_SUCCESS;
}

template <class T>
int arnoldi_steps(linear_operator<T>& m, index_t first, index_t& reached, T* basis, T* next, index_t accuracy, T* projected,
                  index_t ld, T& coupling) {
  const index_t n = m.size;
  const auto w = make_work<T>(n), projections = make_work<T>(std::max(ld, first + 1));
  if (!w || !projections || !m.make_room(1)) return NUQ_SPARSE_NO_MEMORY;

  for (index_t j = first;; ++j) {
    std::copy_n(next, n, basis + j * n);
    if (const int status = m.apply(1, next, w.get())) return status;
    // The second pass removes what rounding left along the columns, and its coefficients add to
    // those of the first.
    for (int pass = 0; pass < 2; ++pass) {
      project(n, j + 1, basis, w.get(), projections.get());
      for (index_t i = 0; i <= j; ++i) projected[i + j * ld] += projections[i];
    }
    coupling = static_cast<T>(norm_of(n, w.get()));
    const bool is_last = j + 1 >= reached;
    // In the last step there is no row for this entry: with 5 rows and j = 4 it would be row 5.
    // `coupling` alone carries the length out.
    if (!is_last) projected[j + 1 + j * ld] = coupling;
    if (is_last || is_shorter(static_cast<double>(coupling), 1 - accuracy)) {
      reached = j + 1;
      if (is_last) divide(n, w.get(), coupling, next);
      return NUQ_SPARSE_SUCCESS;
    }
    divide(n, w.get(), coupling, next);
  }
}

#define NUQ_INSTANTIATE(T)                                                                                        \
  template int lanczos_steps(linear_operator<T>&, bool, index_t, index_t&, T*, T*, T*, T*, index_t, T*, index_t); \
  template int arnoldi_steps(linear_operator<T>&, index_t, index_t&, T*, T*, index_t, T*, index_t, T&);
NUQ_INSTANTIATE(float)
NUQ_INSTANTIATE(double)
#undef NUQ_INSTANTIATE

namespace {

template <class T, class I>
int m_step_lanczos(char against, const char* side, I first, I rows, I columns, I of_gram_matrix, sparse_matrix_handle<I>* a,
                   sparse_matrix_descriptor of_a, I* reached, T* basis, T* next, T* alpha, T* beta, I accuracy, T* projected) {
  gram form = gram::none;
  if (of_gram_matrix == 1) {
    if (*side != 'L' && *side != 'R') return NUQ_SPARSE_NOT_SUPPORTED;
    form = *side == 'L' ? gram::of_rows : gram::of_columns;
  } else if (of_gram_matrix != 0 && *side != 'R') {
    return NUQ_SPARSE_NOT_SUPPORTED;
  }
  matrix_operator<T, I> m(a, of_a, form, form == gram::none ? columns : rows, columns);
  index_t last = *reached;
  // `last` may come back smaller, while `projected` keeps the number of rows that the caller gave
  // in `reached`.
  const int status = lanczos_steps<T>(m, against == 'F', first, last, basis, next, alpha, beta, accuracy, projected, *reached);
  *reached = static_cast<I>(last);
  return status;
}

template <class T, class I>
int m_step_arnoldi(I first, I n, sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, I* reached, b_factor_record<T, I> b,
                   T* basis, T* next, I accuracy, T* projected, T* coupling) {
  pencil_operator<T, I> m(a, of_a, b, n);
  index_t last = *reached;
  const int status = arnoldi_steps<T>(m, first, last, basis, next, accuracy, projected, *reached, *coupling);
  if (status == m.unsolved) return NUQ_SPARSE_INTERNAL;
  *reached = static_cast<I>(last);
  return status;
}

}  // namespace
}  // namespace nuq

NUQ_EIGEN_EXPORT(m_step_lanczos, m_step_lanczos)
NUQ_EIGEN_EXPORT(m_step_arnoldi, m_step_arnoldi)
