// Factorizations of one block, by a thread that is part of a larger one: they tell the user how far that has got.

#include "lapack/common/routine.hpp"
#include "platform/core/lapack/routines.hpp"

namespace nuq {
namespace {

template <class T>
int getrf_local(const index_t* m, const index_t* n, T* a, const index_t* lda, index_t* ipiv, index_t* info, const int* thread,
                const index_t* offset) {
  core::xgetrf(m, n, a, lda, ipiv, info);
  return *info >= 0 && routine<T>("GETRF").is_stopped(*thread, *offset + *n);
}

template <class T>
int potrf_local(const char* uplo, const index_t* n, T* a, const index_t* lda, index_t* info, const int* thread,
                const index_t* offset) {
  core::xpotrf(uplo, n, a, lda, info);
  return *info >= 0 && routine<T>("POTRF").is_stopped(*thread, *offset + *n);
}

}  // namespace
}  // namespace nuq

#define NUQ_REPORTING(letter, T)                                                                        \
  extern "C" int nuq_lapack_##letter##getrf_local(NUQ_ARGS_getrf(T, , nuq::index_t), const int* thread, \
                                                  nuq::family::ints offset) {                           \
    return nuq::getrf_local(m, n, a, lda, ipiv, info, thread, offset);                                  \
  }                                                                                                     \
  extern "C" int nuq_lapack_##letter##potrf_local(NUQ_ARGS_potrf(T, , nuq::index_t), const int* thread, \
                                                  nuq::family::ints offset, int) {                      \
    return nuq::potrf_local(uplo, n, a, lda, info, thread, offset);                                     \
  }
NUQ_REPORTING(s, float)
NUQ_REPORTING(d, double)
NUQ_REPORTING(c, nuq::cfloat)
NUQ_REPORTING(z, nuq::cdouble)
