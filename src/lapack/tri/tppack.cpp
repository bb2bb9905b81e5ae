#include <nuq/service.h>

#include <array>

#include "blas/round_up.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/solve/right_sides.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"

// Copies between a rectangle of a packed triangle and an ordinary matrix or its transpose. Only elements that the triangle
// stores are touched. Threads take blocks of columns, or tiles when they transpose.
namespace nuq {
namespace {

using ints = const index_t*;
constexpr index_t tile_order = 24;

// T is const where A is only read.
template <class T>
struct rectangle {
  const char* uplo;
  const char* trans;
  index_t n, i, j, rows, columns;
  T* a;
  index_t lda;

  bool is_transposed() const { return !same_letter(trans, 'N'); }

  // The argument that is wrong, negative. Nobody hears of it but the caller.
  index_t info() const {
    const bool is_upper = same_letter(uplo, 'U');
    if (!is_one_of(uplo, "UL")) return -1;
    if (!is_one_of(trans, "NTC")) return -2;
    if (n < 0) return -3;
    if (i < 1 || i > n) return -5;
    if (is_upper ? j < i || j > n : j > i || j < 1) return -6;
    if (rows < 0 || rows > n - (i - 1)) return -7;
    if (columns < 0 || columns > n - (j - 1)) return -8;
    return lda < std::max<index_t>(is_transposed() ? columns : rows, 1) ? -10 : 0;
  }

  // copy(element of the tile, element of A) for what the triangle stores of a tile that begins at so many rows and columns
  // from the rectangle's corner. The tile is not transposed.
  template <class Tile, class Copy>
  void each_of_tile(range down, range across, Tile* tile, const Copy& copy) const {
    const bool is_upper = same_letter(uplo, 'U');
    for (index_t c = 0; c < across.length; ++c) {
      // The tile's row that stands on the main diagonal.
      const index_t diagonal = (j + across.start + c) - (i + down.start);
      const index_t first = is_upper ? 0 : std::max<index_t>(diagonal, 0);
      const index_t end = is_upper ? std::min(diagonal + 1, down.length) : down.length;
      for (index_t r = first; r < end; ++r) {
        copy(tile[r + c * tile_order], a[across.start + c + (down.start + r) * lda]);
      }
    }
  }
};

// move(down, across, tile) for each part of the rectangle; `tile` is memory for one that is to be transposed, else null.
template <class T, class Move>
void each_part(const rectangle<T>& r, const Move& move) {
  using element = std::remove_const_t<T>;
  const double bytes = 2.0 * sizeof(T) * static_cast<double>(r.rows) * static_cast<double>(r.columns);
  const index_t height = r.is_transposed() ? tile_order : std::max<index_t>(r.rows, 1);
  const index_t down = quotient_up(r.rows, height), across = quotient_up(r.columns, tile_order);
  run_parts(paying_threads(nuq_serv_get_max_threads(), 0, bytes), down * across, [&](index_t part) {
    std::array<element, tile_order * tile_order> tile;
    move(clipped(part % down * height, height, r.rows), clipped(part / down * tile_order, tile_order, r.columns), tile.data());
  });
}

template <class T>
T conjugate_if(bool is_conjugated, T x) {
  return is_conjugated ? conjugate(x) : x;
}

template <class T>
void tppack(const char* uplo, const char* trans, ints n, T* ap, ints i, ints j, ints rows, ints columns, const T* a, ints lda,
            index_t* info) {
  const rectangle<const T> r{uplo, trans, *n, *i, *j, *rows, *columns, a, *lda};
  *info = r.info();
  if (*info != 0) return;
  const bool is_conjugated = same_letter(trans, 'C');
  each_part(r, [&](range down, range across, T* tile) {
    const index_t row = *i + down.start, column = *j + across.start;
    if (!r.is_transposed()) {
      return core::pppack(uplo, ap, n, &row, &column, &down.length, &across.length, a + across.start * *lda, lda);
    }
    r.each_of_tile(down, across, tile, [=](T& packed, const T& full) { packed = conjugate_if(is_conjugated, full); });
    core::pppack(uplo, ap, n, &row, &column, &down.length, &across.length, tile, &tile_order);
  });
}

template <class T>
void tpunpack(const char* uplo, const char* trans, ints n, const T* ap, ints i, ints j, ints rows, ints columns, T* a, ints lda,
              index_t* info) {
  const rectangle<T> r{uplo, trans, *n, *i, *j, *rows, *columns, a, *lda};
  *info = r.info();
  if (*info != 0) return;
  const bool is_conjugated = same_letter(trans, 'C');
  each_part(r, [&](range down, range across, T* tile) {
    const index_t row = *i + down.start, column = *j + across.start;
    if (!r.is_transposed()) {
      return core::ppunpack(uplo, ap, n, &row, &column, &down.length, &across.length, a + across.start * *lda, lda);
    }
    core::ppunpack(uplo, ap, n, &row, &column, &down.length, &across.length, tile, &tile_order);
    r.each_of_tile(down, across, tile, [=](const T& packed, T& full) { full = conjugate_if(is_conjugated, packed); });
  });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(tppack, tppack)
NUQ_LAPACK_EXPORT(tpunpack, tpunpack)
