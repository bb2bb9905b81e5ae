// A panel of an LU factorization, by a thread that is part of a larger one.

#include "lapack/common/routine.hpp"
#include "platform/core/lapack/routines.hpp"

namespace nuq {
namespace {

template <class T>
int getrf_local(const index_t* m, const index_t* n, T* a, const index_t* lda, index_t* ipiv, index_t* info, const int* thread,
                const index_t* offset) {
  // A negative info from here means a refused argument, a positive one a zero pivot.
  core::xgetrf(m, n, a, lda, ipiv, info);
  // The return value is separate from info. After a refused argument the && ends at once and gives
  // 0, while a zero pivot still lets is_stopped be asked. The column it gets is counted in the
  // larger matrix: a panel of 32 columns at offset 64 passes 96.
  return *info >= 0 && routine<T>("GETRF").is_stopped(*thread, *offset + *n);
}

}  // namespace
}  // namespace nuq

#define NUQ_GETRF_LOCAL(letter, T)                                                                      \
  extern "C" int nuq_lapack_##letter##getrf_local(NUQ_ARGS_getrf(T, , nuq::index_t), const int* thread, \
                                                  nuq::family::ints offset) {                           \
    return nuq::getrf_local(m, n, a, lda, ipiv, info, thread, offset);                                  \
  }
NUQ_GETRF_LOCAL(s, float)
NUQ_GETRF_LOCAL(d, double)
NUQ_GETRF_LOCAL(c, nuq::cfloat)
NUQ_GETRF_LOCAL(z, nuq::cdouble)
