// Row interchanges on the calling thread. The archive's routine trusts the pivots; here one outside the matrix is reported,
// and only the exchanges before it are made.

#include <nuq/service.h>

#include <algorithm>
#include <cstdlib>

#include "platform/core/lapack/routines.hpp"

extern "C" {
nuq::family::laswp_f<float> slaswp_;
nuq::family::laswp_f<double> dlaswp_;
nuq::family::laswp_f<nuq::cfloat> claswp_;
nuq::family::laswp_f<nuq::cdouble> zlaswp_;
}

namespace nuq {
namespace {

constexpr detail::kernel_family<slaswp_, dlaswp_, claswp_, zlaswp_> exchange_rows;

template <class T>
void laswp(const index_t* n, T* a, const index_t* lda, const index_t* k1, const index_t* k2, const index_t* ipiv,
           const index_t* incx) {
  if (*incx == 0 || *k1 > *k2) return;
  const index_t stride = std::abs(*incx), rows = *k2 - *k1 + 1;
  const index_t* pivots = ipiv + *k1 - 1;  // of row k1; each further row's stands `stride` behind
  const auto outside = [&](index_t row) { return pivots[row * stride] < 1 || pivots[row * stride] > *lda; };

  index_t first = 0, last = rows;  // the rows whose exchanges come before the first wrong pivot
  if (*incx > 0) {
    last = 0;
    while (last < rows && !outside(last)) ++last;
  } else {
    first = rows;
    while (first > 0 && !outside(first - 1)) --first;
  }
  if (first < last) {
    const index_t from = *k1 + first, to = *k1 + last - 1;
    exchange_rows(n, a, lda, &from, &to, pivots + first * stride - (from - 1), incx);
  }
  if (last - first == rows) return;
  const char name[] = {static_cast<char>(type_letter<T> & ~0x20), 'L', 'A', 'S', 'W', 'P', '\0'};
  const index_t wrong_pivots = 6;
  nuq_serv_xerbla(name, &wrong_pivots, 6);
}

}  // namespace
}  // namespace nuq

#define NUQ_LASWP(letter, T)                                                                                          \
  extern "C" void nuq_lapack_x##letter##laswp(nuq::family::ints n, T* a, nuq::family::ints lda, nuq::family::ints k1, \
                                              nuq::family::ints k2, nuq::family::ints ipiv, nuq::family::ints incx) { \
    nuq::laswp(n, a, lda, k1, k2, ipiv, incx);                                                                        \
  }
NUQ_LASWP(s, float)
NUQ_LASWP(d, double)
NUQ_LASWP(c, nuq::cfloat)
NUQ_LASWP(z, nuq::cdouble)
