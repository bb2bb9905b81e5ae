/*
 * Factors the first columns of a symmetric or Hermitian matrix, or the last ones for the upper
 * triangle, and updates the rest in place.
 */
#include "lapack/common/exports.hpp"
#include "lapack/indef/pivot_panel.hpp"

// Panels of factorizations with diagonal pivots, in full storage.
namespace nuq {
namespace {

template <class T>
struct full_storage : window<T> {
  // The matrix is its own window, so threads change it directly and need no block by rank.
  template <class Change>
  void with_block(range, int, const Change& change) const {
    change(*this);
  }
};

template <class T, bool is_hermitian>
void factor_panel(const char* uplo, const index_t* n, const index_t* nb, index_t* kb, T* a, const index_t* lda, index_t* ipiv,
                  T* w, const index_t* ldw, index_t* info) {
  *info = 0;
  if (*n < 1 || *nb < 2) return;
  const bool is_reversed = same_letter(uplo, 'U');
  const char* const triangle = is_reversed ? "U" : "L";
  const window<T> whole{a, *lda, {0, *n}, {0, *n}, is_reversed}, work{w, *ldw, {0, *n}, {0, *nb}, is_reversed};
  // L shares the matrix's window, so it overwrites the factored columns.
  pivot_panel<T, is_hermitian, full_storage<T>> panel(triangle, *n, *nb, {whole}, whole, work, ipiv);
  *kb = panel.factor(info);
  // Comes before restore_rows: the products need the rows of L and W in the same interchanged
  // order.
  panel.update_rest(*kb);
  panel.restore_rows(*kb);
}

template <class T>
void lasyf(auto... arguments) {
  factor_panel<T, false>(arguments...);
}
template <class T>
void lahef(auto... arguments) {
  factor_panel<T, true>(arguments...);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(lasyf, lasyf)
NUQ_LAPACK_EXPORT_COMPLEX(lahef)
