// The archive's LQ factorization asks for no work space where a matrix has no rows, and refuses that.

#include "platform/core/lapack/routines.hpp"

namespace nuq {
namespace {

template <class T>
void gelqf(NUQ_ARGS_gelqf(T, , index_t)) {
  core::ref_gelqf(m, n, a, lda, tau, work, lwork, info);
  if (*info == 0 && *m == 0) *work = T{1};
}

}  // namespace
}  // namespace nuq

#define NUQ_GELQF(letter, T)                                                       \
  extern "C" void nuq_lapack_x##letter##gelqf(NUQ_ARGS_gelqf(T, , nuq::index_t)) { \
    nuq::gelqf(m, n, a, lda, tau, work, lwork, info);                              \
  }
NUQ_GELQF(s, float)
NUQ_GELQF(d, double)
NUQ_GELQF(c, nuq::cfloat)
NUQ_GELQF(z, nuq::cdouble)
