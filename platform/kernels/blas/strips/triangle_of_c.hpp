#pragma once

#include <utility>

#include "blas/round_up.hpp"
#include "blas/times.hpp"
#include "platform/kernels/blas/strips/product.hpp"

namespace nuq {

enum class triangle { lower, upper };

// C := sums + beta * C in some rows of a column. Of the element that a Hermitian matrix has on its diagonal, only the real part
// is read; the other becomes zero.
template <class T>
void add_to_column(const T* sums, index_t first, index_t end, T beta, T* column, T* real_element) {
  const auto make_real = [=] {
    if constexpr (is_complex<T>) {
      if (real_element) real_element->imag(0);
    }
  };
  make_real();
  // One isn't multiplied by: that would make NaN of the parts beside an infinite one.
  for (index_t i = first; i < end; ++i)
    column[i] = beta == T{} ? sums[i] : sums[i] + (beta == T{1} ? column[i] : times(beta, column[i]));
  make_real();
}

// What a product in strips does with a block of C of which only the elements in a triangle of the whole are wanted. The
// diagonal passes where column - row is the offset.
struct triangle_in_strips {
  triangle part;
  index_t offset;
  bool real_diagonal;

  // One strip of B after the other: tiles that the diagonal crosses are formed apart, all rows on the wanted side together.
  template <class T>
  void operator()(const strip_product<T>& block, index_t first_column) const {
    constexpr index_t high = strip_rows<T>, wide = strip_columns<T>;
    const index_t in_cache = std::max<index_t>(384 * 1024 / (high * sizeof(T) * block.depth), 1) * high;
    for (index_t start = 0; start < block.rows; start += in_cache) {
      const index_t end = std::min(start + in_cache, block.rows);
      for (index_t j = 0; j < block.columns; j += wide) {
        const index_t columns = std::min(wide, block.columns - j);
        const auto rows_above = [&](index_t column) { return std::clamp(first_column + column - offset, start, end); };
        const index_t above = rows_above(j), crossed = above == end ? end : above / high * high;
        const index_t below = std::min(round_up(rows_above(j + columns), high), end);
        const auto tiles = [&](index_t row, index_t row_end) {
          strip_product<T> piece = block;
          piece.rows = row_end - row;
          piece.columns = columns;
          piece.a.first += row / high * block.a.distance;
          piece.b.first += j / wide * block.b.distance;
          piece.c += row + j * block.ldc;
          return piece;
        };
        if (part == triangle::upper && start < crossed) multiply_strips(tiles(start, crossed));
        for (index_t i = crossed; i < below; i += high) {
          multiply_crossed(tiles(i, std::min(i + high, below)), first_column + j - offset - i);
        }
        if (part == triangle::lower && below < end) multiply_strips(tiles(below, end));
      }
    }
  }

 private:
  // The diagonal starts in the given row of the tile, which may lie outside.
  template <class T>
  void multiply_crossed(strip_product<T> tile, index_t diagonal) const {
    T sums[strip_rows<T> * strip_columns<T>];
    T* column = std::exchange(tile.c, sums);
    const T beta = std::exchange(tile.beta, T{});
    const index_t ldc = std::exchange(tile.ldc, strip_rows<T>);
    multiply_strips(tile);
    for (index_t j = 0; j < tile.columns; ++j, ++diagonal, column += ldc) {
      const index_t first = part == triangle::lower ? std::max<index_t>(diagonal, 0) : 0;
      const index_t end = part == triangle::lower ? tile.rows : std::min(diagonal + 1, tile.rows);
      const bool has_real_element = real_diagonal && diagonal >= 0 && diagonal < tile.rows;
      add_to_column(sums + j * tile.ldc, first, end, beta, column, has_real_element ? column + diagonal : nullptr);
    }
  }
};

}  // namespace nuq
