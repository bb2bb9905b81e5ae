#include <array>
#include <cmath>

#include "blas/times.hpp"
#include "lapack/kernels/stubs.hpp"
#include "platform/core/lapack/kernel_library.hpp"
#include "platform/kernels/registry.hpp"

// Tridiagonal matrices whose LU factorization needs no row interchanges. The factors take the matrix's place: dl holds the
// multipliers, d the reciprocals of the pivots, du stays.
namespace nuq {
namespace {

using family::ints;
using family::letter;

template <class T>
void factor(ints n, T* dl, T* d, T* du, index_t* info) {
  *info = *n < 0 ? -1 : 0;
  for (index_t i = 0; i < *n; ++i) {
    if (i > 0) {
      dl[i - 1] *= d[i - 1];
      d[i] -= dl[i - 1] * du[i - 1];
    }
    const T reciprocal = T(1) / d[i];
    if (std::isinf(std::abs(reciprocal))) {  // also for the smallest pivots that aren't 0
      *info = i + 1;
      return;
    }
    d[i] = reciprocal;
  }
}

// Each element of a column waits for the one before it, so several columns go side by side.
template <index_t columns, class T, class Step>
void sweep(index_t first, index_t end, index_t step, T* b, index_t ldb, const Step& next) {
  std::array<T, columns> before{};
  for (index_t i = first; i != end; i += step) {
    for (index_t j = 0; j < columns; ++j) before[j] = b[i + j * ldb] = next(i, b[i + j * ldb], before[j]);
  }
}

// lower(i), upper(i): what row i has below and above the diagonal in the first and in the second sweep.
template <index_t columns, class T, class Lower, class Upper>
void solve_some(index_t n, bool transposed, const T* d, const Lower& lower, const Upper& upper, T* b, index_t ldb) {
  if (transposed) {  // the pivots belong to the first factor
    sweep<columns>(0, n, 1, b, ldb,
                   [&](index_t i, T x, T before) { return times(i > 0 ? x - times(lower(i), before) : x, d[i]); });
    sweep<columns>(n - 1, -1, -1, b, ldb,
                   [&](index_t i, T x, T before) { return i + 1 < n ? x - times(upper(i), before) : x; });
  } else {
    sweep<columns>(0, n, 1, b, ldb, [&](index_t i, T x, T before) { return i > 0 ? x - times(lower(i), before) : x; });
    sweep<columns>(n - 1, -1, -1, b, ldb,
                   [&](index_t i, T x, T before) { return times(i + 1 < n ? x - times(upper(i), before) : x, d[i]); });
  }
}

template <class T>
void solve(letter trans, ints n, ints nrhs, const T* dl, const T* d, const T* du, T* b, ints ldb, index_t* info, int) {
  *info = 0;
  const bool transposed = !same_letter(trans, 'N');
  if constexpr (is_complex<T>) {
    if (same_letter(trans, 'C')) {  // the conjugate of a transposed solve with the conjugate of B
      const auto conjugate_all = [&] {
        for (index_t j = 0; j < *nrhs; ++j) {
          for (index_t i = 0; i < *n; ++i) b[i + j * *ldb] = std::conj(b[i + j * *ldb]);
        }
      };
      conjugate_all();
      solve("T", n, nrhs, dl, d, du, b, ldb, info, 1);
      return conjugate_all();
    }
  }
  const T *const below = transposed ? du : dl, *const above = transposed ? dl : du;
  const auto lower = [=](index_t i) { return below[i - 1]; };
  const auto upper = [=](index_t i) { return above[i]; };
  constexpr index_t together = 8;
  index_t j = 0;
  for (; j + together <= *nrhs; j += together) solve_some<together>(*n, transposed, d, lower, upper, b + j * *ldb, *ldb);
  for (; j < *nrhs; ++j) solve_some<1>(*n, transposed, d, lower, upper, b + j * *ldb, *ldb);
}

template <class T>
void factor_and_solve(ints n, ints nrhs, T* dl, T* d, T* du, T* b, ints ldb, index_t* info) {
  factor(n, dl, d, du, info);
  if (*info == 0) solve("N", n, nrhs, dl, d, du, b, ldb, info, 1);
}

#define NUQ_TRIDIAGONAL(letter, T)                                                                              \
  NUQ_KERNEL(nuq_lapack_ps_##letter##dttrfb, factor<T>), NUQ_KERNEL(nuq_lapack_ps_x##letter##dttrsb, solve<T>), \
      NUQ_KERNEL(nuq_lapack_ps_##letter##dtsvb, factor_and_solve<T>),                                           \
      NUQ_KERNEL(nuq_lapack_ps_##letter##gtts2, nuq_lapack_ref_##letter##gtts2),                                \
      NUQ_KERNEL(nuq_lapack_ps_##letter##ptts2, nuq_lapack_ref_##letter##ptts2)

const kernel_rows rows = {
    NUQ_TRIDIAGONAL(s, float),
    NUQ_TRIDIAGONAL(d, double),
    NUQ_TRIDIAGONAL(c, cfloat),
    NUQ_TRIDIAGONAL(z, cdouble),
    NUQ_KERNEL(nuq_lapack_ps_sgtsv_small, nuq_lapack_ref_sgtsv),
    NUQ_KERNEL(nuq_lapack_ps_dgtsv_small, nuq_lapack_ref_dgtsv),
};

}  // namespace
}  // namespace nuq
