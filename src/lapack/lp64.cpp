#include <algorithm>
#include <cstdlib>

#include "blas/widened.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/drivers.hpp"
#include "lapack/lu/pivots.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/work_array.hpp"

// Twins of the drivers for callers with 32-bit integers. Pivots change their width too.
namespace nuq {
namespace {

using narrow_t = std::int32_t;

template <class T>
void getrf_lp64(const narrow_t* m, const narrow_t* n, T* a, const narrow_t* lda, narrow_t* ipiv, narrow_t* info) {
  constexpr narrow_t out_of_memory = -100;
  const index_t wide_m = *m, wide_n = *n, wide_lda = *lda, count = std::max<index_t>(std::min(wide_m, wide_n), 0);
  const work_array<index_t> pivots = make_work<index_t>(count);
  if (!pivots) {
    *info = out_of_memory;
    return;
  }
  std::copy_n(ipiv, count, pivots.get());  // what a refused or stopped factorization leaves unset
  index_t wide_info;
  driver::getrf(&wide_m, &wide_n, a, &wide_lda, pivots.get(), &wide_info);
  std::copy_n(pivots.get(), count, ipiv);
  *info = static_cast<narrow_t>(wide_info);
}

// The pivots are widened piece by piece on the stack: there is no info in which a caller could learn that memory was missing
// and no row has moved.
template <class T>
void laswp_lp64(const narrow_t* n, T* a, const narrow_t* lda, const narrow_t* k1, const narrow_t* k2, const narrow_t* ipiv,
                const narrow_t* incx) {
  constexpr index_t longest_piece = 1024;
  const index_t wide_n = *n, wide_lda = *lda, stride = std::abs(index_t{*incx}), direction = *incx < 0 ? -1 : 1;
  const index_t rows = index_t{*k2} - *k1 + 1;
  if (stride == 0) return;
  index_t pivots[longest_piece];
  for (index_t done = 0; done < rows; done += longest_piece) {
    const index_t count = std::min(longest_piece, rows - done);
    const index_t first = *k1 + (direction > 0 ? done : rows - done - count), last = first + count - 1;
    for (index_t i = 0; i < count; ++i) pivots[i] = ipiv[*k1 - 1 + (first + i - *k1) * stride];
    // The pivot of row 1, from which the routine counts, doesn't exist: its address is no place in our array.
    const auto of_row_1 = reinterpret_cast<std::uintptr_t>(pivots) - (first - 1) * sizeof(index_t);
    driver::laswp(&wide_n, a, &wide_lda, &first, &last, reinterpret_cast<const index_t*>(of_row_1), &direction);
    if (!are_rows(pivots, count, 1, wide_lda)) return;
  }
}

}  // namespace
}  // namespace nuq

#define NUQ_EXPORT_LP64(name) NUQ_EXPORT_AS(nuq_lapack_lp64_##name, ::nuq::call_widened<nuq_lapack_##name>)
NUQ_EXPORT_LP64(spotrf)
NUQ_EXPORT_LP64(dpotrf)
NUQ_EXPORT_LP64(xspotrf)
NUQ_EXPORT_LP64(xdpotrf)
NUQ_EXPORT_LP64(cpotf2)
NUQ_EXPORT_LP64(zpotf2)
NUQ_EXPORT_LP64(clacgv)
NUQ_EXPORT_LP64(zlacgv)
NUQ_EXPORT_LP64(claev2)
NUQ_EXPORT_LP64(zlaev2)
NUQ_EXPORT_LP64(csyr)
NUQ_EXPORT_LP64(zsyr)

#define NUQ_EXPORT_LP64_PIVOTS(letter, T)                              \
  NUQ_EXPORT_AS(nuq_lapack_lp64_##letter##getrf, ::nuq::getrf_lp64<T>) \
  NUQ_EXPORT_AS(nuq_lapack_lp64_##letter##laswp, ::nuq::laswp_lp64<T>)
NUQ_EXPORT_LP64_PIVOTS(s, float)
NUQ_EXPORT_LP64_PIVOTS(d, double)
NUQ_EXPORT_LP64_PIVOTS(c, ::nuq::cfloat)
NUQ_EXPORT_LP64_PIVOTS(z, ::nuq::cdouble)
