// Triangular multiply for callers with 32-bit sizes: the one pair of kernel stubs that converts arguments.

#include <nuq/export.h>

#include "blas/kernels/stubs.hpp"

extern "C" {
nuq::family::trmm_f<float> nuq_blas_xstrmm_for_4vml;
nuq::family::trmm_f<double> nuq_blas_xdtrmm_for_4vml;
}

namespace nuq {
namespace {

template <class T>
void widened(family::trmm_f<T>* trmm, const char* side, const char* uplo, const char* transa, const char* diag, const int* m,
             const int* n, const T* alpha, const T* a, const int* lda, T* b, const int* ldb, int l1, int l2, int l3, int l4) {
  const index_t m64 = *m, n64 = *n, lda64 = *lda, ldb64 = *ldb;
  trmm(side, uplo, transa, diag, &m64, &n64, alpha, a, &lda64, b, &ldb64, l1, l2, l3, l4);
}

}  // namespace
}  // namespace nuq

#define NUQ_TRMM_4VML(letter, T)                                                                                             \
  extern "C" NUQ_VISIBLE void nuq_blas_x##letter##trmm_4vml(                                                                 \
      const char* side, const char* uplo, const char* transa, const char* diag, const int* m, const int* n, const T* alpha, \
      const T* a, const int* lda, T* b, const int* ldb, int l1, int l2, int l3, int l4) {                                    \
    nuq::widened(nuq_blas_x##letter##trmm_for_4vml, side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb, l1, l2, l3, l4);  \
  }
NUQ_TRMM_4VML(s, float)
NUQ_TRMM_4VML(d, double)
