// Row interchanges on the calling thread. Unlike the archive's routine, this one reports a pivot outside the matrix and makes
// the interchanges before it alone.

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "lapack/common/routine.hpp"
#include "platform/core/lapack/routines.hpp"

namespace nuq {
namespace {

// Whole elements: the parts of complex ones would be moved apart.
template <class T>
void exchange(T& a, T& b) {
  typedef std::uint8_t whole __attribute__((vector_size(sizeof(T))));
  whole x, y;
  std::memcpy(&x, &a, sizeof x);
  std::memcpy(&y, &b, sizeof y);
  std::memcpy(&a, &y, sizeof y);
  std::memcpy(&b, &x, sizeof x);
}

// The interchanges in neighbouring columns. The next ones are on their way meanwhile, if their rows lie too far apart for the
// processor to foresee them.
template <int columns, bool fetches_next, class T, class Pairs>
void exchange_in_columns(T* a, index_t lda, const Pairs& pairs) {
  pairs([=](index_t row, index_t pivot) {
    for (int c = 0; c < columns; ++c) {
      if (fetches_next) __builtin_prefetch(a + (c + columns) * lda + pivot, 1);
      exchange(a[row + c * lda], a[pivot + c * lda]);
    }
  });
}

template <class T>
void laswp(const index_t* n, T* a, const index_t* lda, const index_t* k1, const index_t* k2, const index_t* ipiv,
           const index_t* incx) {
  if (*incx == 0) return;
  // The rows in their order, counted from 0, each with its pivot.
  const index_t rows = *k2 - *k1 + 1, step = *incx > 0 ? 1 : -1, first = (step > 0 ? *k1 : *k2) - 1;
  const index_t* const pivots = ipiv + *k1 - 1 + (first + 1 - *k1) * std::abs(*incx);
  const auto pivot_of = [=, stride = *incx](index_t i) { return pivots[i * stride] - 1; };
  index_t sound = 0;
  while (sound < rows && pivot_of(sound) >= 0 && pivot_of(sound) < *lda) ++sound;

  const auto pairs = [=](const auto& visit) {
    for (index_t i = 0; i < sound; ++i) visit(first + i * step, pivot_of(i));
  };
  constexpr index_t together = 2, tall = 8;
  const index_t ld = *lda, followed = ld > tall * sound ? *n - 2 * together : -1;
  index_t j = 0;
  for (; j <= followed; j += together) exchange_in_columns<together, true>(a + j * ld, ld, pairs);
  for (; j + together <= *n; j += together) exchange_in_columns<together, false>(a + j * ld, ld, pairs);
  if (j < *n) exchange_in_columns<1, false>(a + j * ld, ld, pairs);
  constexpr index_t wrong_pivots = 6;
  if (sound < rows) routine<T>("LASWP").report(wrong_pivots);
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
