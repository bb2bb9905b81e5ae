// Copies and fills of a matrix, or of one of its triangles, on the calling thread. The archive's visit every column, however
// few rows there are, and fill element by element.

#include "lapack/copy/columns.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/exported_function.hpp"

namespace nuq {
namespace {

template <class T>
void lacpy(const char* uplo, const index_t* m, const index_t* n, const T* a, const index_t* lda, T* b, const index_t* ldb,
           int) {
  copy_columns(uplo, *m, {0, columns_of_part(uplo, *m, *n)}, a, *lda, b, *ldb);
}

template <class T>
void laset(const char* uplo, const index_t* m, const index_t* n, const T* alpha, const T* beta, T* a, const index_t* lda, int) {
  const T value = *alpha, diagonal = *beta;
  fill_columns(uplo, *m, {0, columns_of_part(uplo, *m, *n)}, value, a, *lda);
  fill_diagonal(*m, *n, diagonal, a, *lda);
}

}  // namespace
}  // namespace nuq

#define NUQ_COPIES(letter, T)                                 \
  NUQ_EXPORT_AS(nuq_lapack_x##letter##lacpy, ::nuq::lacpy<T>) \
  NUQ_EXPORT_AS(nuq_lapack_x##letter##laset, ::nuq::laset<T>)
NUQ_COPIES(s, float)
NUQ_COPIES(d, double)
NUQ_COPIES(c, nuq::cfloat)
NUQ_COPIES(z, nuq::cdouble)
