#include "lapack/common/exports.hpp"
#include "lapack/indef/pivot_panel.hpp"
#include "platform/core/lapack/routines.hpp"

// Panels of factorizations with diagonal pivots, in packed storage. The columns of W are the panel's own, then its factored
// columns in full storage, then a block for each thread, where it unpacks the columns that it updates.
namespace nuq {
namespace {

template <class T>
struct packed_storage {
  const char* uplo;
  index_t n;
  T* ap;
  T* blocks;
  index_t ld, width;

  bool is_upper() const { return same_letter(uplo, 'U'); }
  T& operator()(index_t i, index_t j) const {
    if (!is_upper()) return ap[i + j * (2 * n - j - 1) / 2];
    const index_t row = n - 1 - i, column = n - 1 - j;
    return ap[row + column * (column + 1) / 2];
  }

  template <class Change>
  void with_block(range columns, int rank, const Change& change) const {
    const window<T> own{blocks + rank * width * ld, ld, {columns.start, n - columns.start}, columns, is_upper()};
    move(own, core::ppunpack);
    change(own);
    move(own, core::pppack);
  }

  // Between the triangle and a window of it.
  template <class Move>
  void move(const window<T>& w, const Move& routine) const {
    const index_t row = is_upper() ? 1 : w.rows.start + 1, column = (is_upper() ? n - w.columns.end() : w.columns.start) + 1;
    routine(uplo, ap, &n, &row, &column, &w.rows.length, &w.columns.length, w.start, &w.ld);
  }
};

template <class T, bool is_hermitian>
void factor_panel(const char* uplo, const index_t* n, const index_t* nb, index_t* kb, T* ap, index_t* ipiv, T* w,
                  const index_t* ldw, index_t* info) {
  *info = 0;
  if (same_letter(uplo, 'T')) {
    *info = std::max(1, nuq_serv_get_max_threads());
    return;
  }
  const bool is_reversed = same_letter(uplo, 'U');
  const index_t zone = *nb * *ldw;
  const packed_storage<T> a{is_reversed ? "U" : "L", *n, ap, w + 2 * zone, *ldw, *nb};
  const window<T> work{w, *ldw, {0, *n}, {0, *nb}, is_reversed}, factored{w + zone, *ldw, {0, *n}, {0, *nb}, is_reversed};
  pivot_panel<T, is_hermitian, packed_storage<T>> panel(a.uplo, *n, *nb, a, factored, work, ipiv);
  *kb = panel.factor(info);
  panel.update_rest(*kb);
  panel.restore_rows(*kb);
  if (*kb == 0) return;
  const range rows{0, *n}, columns{0, *kb};
  a.move({factored.block(rows, columns), *ldw, rows, columns, is_reversed}, core::pppack);
}

template <class T>
void laspf(auto... arguments) {
  factor_panel<T, false>(arguments...);
}
template <class T>
void lahpf(auto... arguments) {
  factor_panel<T, true>(arguments...);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(laspf, laspf)
NUQ_LAPACK_EXPORT_COMPLEX(lahpf)
