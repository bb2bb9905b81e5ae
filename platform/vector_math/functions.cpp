
#include <cmath>
#include <complex>
#include <cstddef>

#include "platform/kernels/blas/processor_clones.hpp"

// Functions of vectors, one for each form of arguments; those with an I take an increment with every vector. Increments of 1
// have loops of their own, which the compiler makes vectors of.
namespace {

using cfloat = std::complex<float>;
using cdouble = std::complex<double>;

template <class T>
NUQ_INLINE_IN_CLONES std::complex<T> cis(T x) {
  return {std::cos(x), std::sin(x)};
}

}  // namespace

#define NUQ_LIST(...) __VA_ARGS__
#define NUQ_EACH(name, list, ...)                                           \
  extern "C" NUQ_PROCESSOR_CLONES void nuq_vml_kernel_##name(int n, list) { \
    for (std::ptrdiff_t i = 0; i < n; ++i) __VA_ARGS__;                     \
  }

#define NUQ_ONE_TO_ONE(name, A, R, function)                                              \
  NUQ_EACH(name, NUQ_LIST(const A* __restrict a, R* __restrict r), r[i] = function(a[i])) \
  NUQ_EACH(name##I, NUQ_LIST(const A* a, int inca, R* r, int incr), r[i * incr] = function(a[i * inca]))

#define NUQ_FUNCTIONS(t, T)                                                                                     \
  NUQ_ONE_TO_ONE(t##exp, T, T, std::exp)                                                                        \
  NUQ_EACH(t##sincos, NUQ_LIST(const T* __restrict a, T* __restrict r1, T* __restrict r2), {                    \
    r1[i] = std::sin(a[i]);                                                                                     \
    r2[i] = std::cos(a[i]);                                                                                     \
  })                                                                                                            \
  NUQ_EACH(t##sincosI, NUQ_LIST(const T* a, int inca, T* r1, int incr1, T* r2, int incr2), {                    \
    r1[i * incr1] = std::sin(a[i * inca]);                                                                      \
    r2[i * incr2] = std::cos(a[i * inca]);                                                                      \
  })                                                                                                            \
  NUQ_EACH(t##mul, NUQ_LIST(const T* __restrict a, const T* __restrict b, T* __restrict r), r[i] = a[i] * b[i]) \
  NUQ_EACH(t##mulI, NUQ_LIST(const T* a, int inca, const T* b, int incb, T* r, int incr),                       \
           r[i * incr] = a[i * inca] * b[i * incb])                                                             \
  NUQ_EACH(t##shift, NUQ_LIST(const T* __restrict a, T b, T* __restrict r), r[i] = a[i] + b)                    \
  NUQ_EACH(t##shiftI, NUQ_LIST(const T* a, int inca, T b, T* r, int incr), r[i * incr] = a[i * inca] + b)
NUQ_FUNCTIONS(s, float)
NUQ_FUNCTIONS(d, double)
NUQ_FUNCTIONS(c, cfloat)
NUQ_FUNCTIONS(z, cdouble)

#define NUQ_REAL_FUNCTIONS(t, T, c, C)                                                                                   \
  NUQ_ONE_TO_ONE(c##abs, C, T, std::abs)                                                                                 \
  NUQ_ONE_TO_ONE(t##cis, T, C, cis)                                                                                      \
  NUQ_EACH(t##fraction, NUQ_LIST(const T* __restrict a, const T* __restrict b, T s1, T s2, T s3, T s4, T* __restrict r), \
           r[i] = (s1 * a[i] + s2) / (s3 * b[i] + s4))                                                                   \
  NUQ_EACH(t##fractionI, NUQ_LIST(const T* a, int inca, const T* b, int incb, T s1, T s2, T s3, T s4, T* r, int incr),   \
           r[i * incr] = (s1 * a[i * inca] + s2) / (s3 * b[i * incb] + s4))
NUQ_REAL_FUNCTIONS(s, float, c, cfloat)
NUQ_REAL_FUNCTIONS(d, double, z, cdouble)
