// The archive's Cholesky factorizations let a pivot that isn't a number pass: every later one is none either, and the result
// looks like a success.

#include "platform/core/lapack/routines.hpp"
#include "threading/exported_function.hpp"

namespace nuq {
namespace {

template <class T>
index_t first_without_number(const T* a, index_t lda, index_t columns) {
  for (index_t j = 0; j < columns; ++j) {
    const real_of<T> pivot = std::real(a[j * (lda + 1)]);
    if (pivot != pivot) return j + 1;
  }
  return 0;
}

template <class Factorize, class T>
void factorize(const Factorize& archive, const char* uplo, const index_t* n, T* a, const index_t* lda, index_t* info) {
  archive(uplo, n, a, lda, info);
  if (*info < 0) return;
  const index_t found = first_without_number(a, *lda, *info > 0 ? *info - 1 : *n);
  if (found > 0) *info = found;
}

template <class T>
void xpotrf(const char* uplo, const index_t* n, T* a, const index_t* lda, index_t* info, int) {
  factorize(core::ref_potrf, uplo, n, a, lda, info);
}
template <class T>
void potf2(const char* uplo, const index_t* n, T* a, const index_t* lda, index_t* info, int) {
  factorize(core::ref_potf2, uplo, n, a, lda, info);
}

}  // namespace
}  // namespace nuq

#define NUQ_CHOLESKY(letter, T)                                \
  NUQ_EXPORT_AS(nuq_lapack_x##letter##potrf, ::nuq::xpotrf<T>) \
  NUQ_EXPORT_AS(nuq_lapack_##letter##potf2, ::nuq::potf2<T>)
NUQ_CHOLESKY(s, float)
NUQ_CHOLESKY(d, double)
NUQ_CHOLESKY(c, nuq::cfloat)
NUQ_CHOLESKY(z, nuq::cdouble)
