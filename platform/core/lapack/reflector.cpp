// A reflector H = I - tau v v^H with H^H (alpha, x) = (beta, 0), from a squared norm of x that the caller has already, usually
// from the same product that gives it what the reflector does to other columns. v is (1, factor * x).

#include <cmath>
#include <limits>

#include "platform/core/lapack/routines.hpp"

namespace nuq {
namespace {

// Outside these bounds the root has to be found again, with scaling.
template <class R>
bool is_sound(R square) {
  return square >= core::smallest_square<R> && square <= std::numeric_limits<R>::max();
}

template <class T>
void larfgn(const index_t* n, T* alpha, T* x, const index_t* incx, T* norm2, T* tau, index_t* flag) {
  using R = real_of<T>;
  const R square = std::real(*norm2);
  if (*flag > 0 || !is_sound(square)) {
    core::larfg(n, alpha, x, incx, tau);
    *norm2 = T{1};
    *flag = 1;
    return;
  }
  const R length = std::hypot(std::abs(*alpha), std::sqrt(square));
  const R beta = -std::copysign(length, std::real(*alpha));
  *tau = (beta - *alpha) / beta;
  *norm2 = T{1} / (*alpha - beta);
  *alpha = beta;
}

}  // namespace
}  // namespace nuq

#define NUQ_LARFGN(letter, T)                                                                                                \
  extern "C" void nuq_lapack_##letter##larfgn(nuq::family::ints n, T* alpha, T* x, nuq::family::ints incx, T* norm2, T* tau, \
                                              nuq::index_t* flag) {                                                          \
    nuq::larfgn(n, alpha, x, incx, norm2, tau, flag);                                                                        \
  }
NUQ_LARFGN(s, float)
NUQ_LARFGN(d, double)
NUQ_LARFGN(c, nuq::cfloat)
NUQ_LARFGN(z, nuq::cdouble)
