// LU factorization without row interchanges, by halves of the columns: products do nearly all of the work.

#include "blas/shared_kernels.hpp"
#include "lapack/common/routine.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/exported_function.hpp"

namespace nuq {
namespace {

constexpr index_t widest_leaf = 8;

template <class T>
struct factorization {
  const index_t lda;
  // Stays 0 while no pivot is zero. Later zero pivots do not replace the first one found.
  index_t info = 0;

  // A column with a zero pivot is left as it is.
  void leaf(index_t m, index_t n, T* a, index_t first) {
    for (index_t j = 0; j < n; ++j) {
      T* const column = a + j * lda;
      const T pivot = column[j];
      // Counted from 1 in the whole matrix, not in the leaf: with first = 8 and j = 2, info
      // becomes 11.
      if (pivot == T{} && info == 0) info = first + j + 1;
      if (pivot != T{}) {
        for (index_t i = j + 1; i < m; ++i) column[i] /= pivot;
      }
      for (index_t k = j + 1; k < n; ++k) {
        T* const target = a + k * lda;
        for (index_t i = j + 1; i < m; ++i) target[i] -= column[i] * target[j];
      }
    }
  }

  // The `right` columns behind the n factored ones.
  void apply(index_t m, index_t n, const T* a, index_t right) {
    const index_t below = m - n;
    T* const b = const_cast<T*>(a) + n * lda;
    const T one = 1, minus_one = -1;
    // The solve must come first: it turns the top n rows of b into rows of U, and the product
    // below reads them from there.
    xtrsm("L", "L", "N", "U", &n, &right, &one, a, &lda, b, &lda);
    if (below > 0) xgemm("N", "N", &below, &right, &n, &minus_one, a + n, &lda, b, &lda, &one, b + n, &lda);
  }

  void factor(index_t m, index_t n, T* a, index_t first) {
    if (n <= widest_leaf) return leaf(m, n, a, first);
    // Nine columns split into 4 and 5. The right part can only be factored after apply has brought
    // it up to date, and it starts at the diagonal element (half, half), hence the step of lda +
    // 1.
    const index_t half = n / 2;
    factor(m, half, a, first);
    apply(m, half, a, n - half);
    factor(m - half, n - half, a + half * (lda + 1), first + half);
  }
};

template <class T>
void getrfnpi(const index_t* m, const index_t* n, const index_t* nelim, T* a, const index_t* lda, index_t* info) {
  // The bound on nelim also keeps the leaves inside the matrix, as each column needs a row for its
  // pivot.
  if (routine<T>("GETRFNPI")
          .refuses(
              info,
              {{1, *m < 0}, {2, *n < 0}, {3, *nelim < 0 || *nelim > std::min(*m, *n)}, {5, *lda < std::max<index_t>(*m, 1)}})) {
    return;
  }
  factorization<T> whole{*lda};
  whole.factor(*m, *nelim, a, 0);
  // Columns behind nelim are updated but not factored. With m = n = 10 and nelim = 4, rows 1 to 4
  // of the last six columns become part of U, and the 6 by 6 block below them holds the Schur
  // complement.
  if (*nelim > 0 && *n > *nelim) whole.apply(*m, *nelim, a, *n - *nelim);
  *info = whole.info;
}

}  // namespace
}  // namespace nuq

#define NUQ_GETRFNPI(letter, T) NUQ_EXPORT_AS(nuq_lapack_x##letter##getrfnpi, ::nuq::getrfnpi<T>)
NUQ_GETRFNPI(s, float)
NUQ_GETRFNPI(d, double)
NUQ_GETRFNPI(c, nuq::cfloat)
NUQ_GETRFNPI(z, nuq::cdouble)
