// Reflectors I - tau v v^H, applied from the right to rows that are very long. The archive adds up their products with v in one
// sum each, which single precision doesn't bear. The linker gives the archive's names to these functions, so that its
// factorizations call them, and names the archive's own __real_...

#include "blas/shared_kernels.hpp"

namespace nuq {
namespace {

using family::ints;
template <class T>
using larf_f = void(const char* side, ints m, ints n, const T* v, ints incv, const T* tau, T* c, ints ldc, T* work, int);

template <class T>
void larf(larf_f<T>* archive, const char* side, ints m, ints n, const T* v, ints incv, const T* tau, T* c, ints ldc, T* work,
          int length) {
  constexpr index_t long_row = 32 * 1024, unit = 1;
  if (*n <= long_row || !same_letter(side, 'R') || *tau == T{}) {
    return archive(side, m, n, v, incv, tau, c, ldc, work, length);
  }
  const T one = 1, zero = 0, factor = -*tau;
  xgemv("N", m, n, &one, c, ldc, v, incv, &zero, work, &unit);
  xgerc(m, n, &factor, work, &unit, v, incv, c, ldc);
}

}  // namespace
}  // namespace nuq

#define NUQ_LARF(letter, T)                                                                                                    \
  extern "C" nuq::larf_f<T> __real_##letter##larf_;                                                                            \
  extern "C" void __wrap_##letter##larf_(const char* side, nuq::ints m, nuq::ints n, const T* v, nuq::ints incv, const T* tau, \
                                         T* c, nuq::ints ldc, T* work, int length) {                                           \
    nuq::larf(__real_##letter##larf_, side, m, n, v, incv, tau, c, ldc, work, length);                                         \
  }
NUQ_LARF(s, float)
NUQ_LARF(c, nuq::cfloat)
