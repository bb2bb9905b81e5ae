// Factorizations of one block, by a thread that is part of a larger one: they tell the user how far that has got.

#include "lapack/common/routine.hpp"
#include "platform/core/lapack/routines.hpp"
#include "platform/core/lapack/tall_lu.hpp"
#include "threading/exported_function.hpp"

namespace nuq {
namespace {

template <class T>
int getrf_local(const index_t* m, const index_t* n, T* a, const index_t* lda, index_t* ipiv, index_t* info, const int* thread,
                const index_t* offset) {
  if (*m > 3 * *n && *n > tall_lu<T>::narrow && *lda >= *m) {
    tall_lu<T> matrix{*m, a, *lda, ipiv};
    matrix.factor({0, *n});
    *info = matrix.info;
  } else {
    core::xgetrf(m, n, a, lda, ipiv, info);
  }
  return *info >= 0 && routine<T>("GETRF").is_stopped(*thread, *offset + *n);
}

template <class T>
int potrf_local(const char* uplo, const index_t* n, T* a, const index_t* lda, index_t* info, const int* thread,
                const index_t* offset, int) {
  core::xpotrf(uplo, n, a, lda, info);
  return *info >= 0 && routine<T>("POTRF").is_stopped(*thread, *offset + *n);
}

}  // namespace
}  // namespace nuq

#define NUQ_REPORTING(letter, T)                                         \
  NUQ_EXPORT_AS(nuq_lapack_##letter##getrf_local, ::nuq::getrf_local<T>) \
  NUQ_EXPORT_AS(nuq_lapack_##letter##potrf_local, ::nuq::potrf_local<T>)
NUQ_REPORTING(s, float)
NUQ_REPORTING(d, double)
NUQ_REPORTING(c, nuq::cfloat)
NUQ_REPORTING(z, nuq::cdouble)
