// Copies and fills of a matrix, or of one of its triangles, on the calling thread. The archive's visit every column, however
// few rows there are, and fill element by element.

#include "lapack/copy/columns.hpp"
#include "platform/core/lapack/routines.hpp"

namespace nuq {
namespace {

template <class T>
void lacpy(const char* uplo, const index_t* m, const index_t* n, const T* a, const index_t* lda, T* b, const index_t* ldb) {
  copy_columns(uplo, *m, {0, columns_of_part(uplo, *m, *n)}, a, *lda, b, *ldb);
}

template <class T>
void laset(const char* uplo, const index_t* m, const index_t* n, const T* alpha, const T* beta, T* a, const index_t* lda) {
  const T value = *alpha, diagonal = *beta;
  fill_columns(uplo, *m, {0, columns_of_part(uplo, *m, *n)}, value, a, *lda);
  fill_diagonal(*m, *n, diagonal, a, *lda);
}

}  // namespace
}  // namespace nuq

#define NUQ_COPIES(letter, T)                                                                                             \
  extern "C" void nuq_lapack_x##letter##lacpy(const char* uplo, nuq::family::ints m, nuq::family::ints n, const T* a,     \
                                              nuq::family::ints lda, T* b, nuq::family::ints ldb, int) {                  \
    nuq::lacpy(uplo, m, n, a, lda, b, ldb);                                                                               \
  }                                                                                                                       \
  extern "C" void nuq_lapack_x##letter##laset(const char* uplo, nuq::family::ints m, nuq::family::ints n, const T* alpha, \
                                              const T* beta, T* a, nuq::family::ints lda, int) {                          \
    nuq::laset(uplo, m, n, alpha, beta, a, lda);                                                                          \
  }
NUQ_COPIES(s, float)
NUQ_COPIES(d, double)
NUQ_COPIES(c, nuq::cfloat)
NUQ_COPIES(z, nuq::cdouble)
