// The triangular factor T that joins k reflectors to a block, I - V T V^H. LAPACK's own version multiplies each vector by all
// before it, on the calling thread; here the threaded product of V with itself has what all of them need.
//
// V stands as it does for larfb, with foreign data in V1's diagonal and other half. T's other half is overwritten.

#include "blas/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "platform/core/reference/blas.hpp"
#include "threading/exported_function.hpp"

namespace nuq {
namespace {

constexpr detail::kernel_family<nuq_ref_strmm, nuq_ref_dtrmm, nuq_ref_ctrmm, nuq_ref_ztrmm> trmm;
constexpr detail::kernel_family<nuq_ref_strmv, nuq_ref_dtrmv, nuq_ref_ctrmv, nuq_ref_ztrmv> trmv;

template <class T>
void larft(const char* direct, const char* storev, const index_t* n, const index_t* k, const T* v, const index_t* ldv,
           const T* tau, T* t, const index_t* ldt, int, int) {
  const bool forward = same_letter(direct, 'F'), by_columns = same_letter(storev, 'C');
  const index_t order = *k, rest = *n - order, step = by_columns ? 1 : *ldv;
  const T *const v1 = v + (forward ? 0 : rest * step), *const v2 = v + (forward ? order * step : 0);
  const char* const half = forward ? "U" : "L";
  const T one = 1;
  // V1^H, which V1 and V2 then turn into V^H V.
  for (index_t j = 0; j < order; ++j) {
    for (index_t i = 0; i < order; ++i) {
      const bool is_stored = forward ? i < j : i > j;
      t[i + j * *ldt] = is_stored ? (by_columns ? conjugate(v1[j + i * *ldv]) : v1[i + j * *ldv]) : T(i == j);
    }
  }
  trmm("R", by_columns == forward ? "L" : "U", by_columns ? "N" : "C", "U", k, k, &one, v1, ldv, t, ldt);
  const char *const adjoint = by_columns ? "C" : "N", *const itself = by_columns ? "N" : "C";
  constexpr index_t few = 16;  // whose triangle threads would share by columns instead of sharing the long sums
  if (rest > 0 && order < few) {
    driver::gemm(adjoint, itself, k, k, &rest, &one, v2, ldv, v2, ldv, &one, t, ldt);
  } else if (rest > 0) {
    driver::gemmt(half, adjoint, itself, k, &rest, &one, v2, ldv, v2, ldv, &one, t, ldt);
  }

  for (index_t joined = 0; joined < order; ++joined) {
    const index_t i = forward ? joined : order - 1 - joined, first = forward ? 0 : i + 1, unit = 1;
    T* const column = t + first + i * *ldt;
    for (index_t l = 0; l < joined; ++l) column[l] *= -tau[i];
    if (joined > 0) trmv(half, "N", "N", &joined, t + first * (*ldt + 1), ldt, column, &unit);
    t[i * (*ldt + 1)] = tau[i];
  }
}

}  // namespace
}  // namespace nuq

#define NUQ_LARFT(letter, T) NUQ_EXPORT_AS(nuq_lapack_##letter##larft, ::nuq::larft<T>)
NUQ_LARFT(s, float)
NUQ_LARFT(d, double)
NUQ_LARFT(c, nuq::cfloat)
NUQ_LARFT(z, nuq::cdouble)
