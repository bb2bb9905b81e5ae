#pragma once

#include "blas/common_range.hpp"
#include "blas/kernels.hpp"
#include "blas/level1/frame.hpp"
#include "blas/split.hpp"
#include "threading/team.hpp"

namespace nuq {

// Adds up the partial results that an earlier region has left, piece by piece: add(positions). A barrier within the first
// region would save a microsecond on idle cores and cost hundreds where another program holds one.
template <class T, class Add>
void add_partial_sums(index_t threads, index_t parts, index_t positions, const Add& add) {
  // All threads or one: a team of another size would have to be formed anew.
  const index_t bytes = parts * positions * index_t{sizeof(T)}, pieces = bytes >= vector_bytes ? threads : 1;
  for_each_piece(pieces, pieces, bytes,
                 [&](index_t piece) { add(split::rounded_up(positions, pieces, piece, 64 / sizeof(T))); });
}

// Positions of the vector that columns of a triangle reach.
constexpr range reached_by(range columns, index_t n, bool upper) {
  return upper ? range{0, columns.end()} : range{columns.start, n - columns.start};
}

// The same for pieces that had columns of a triangle each, where the sums of each fill a row of `work` as far as its columns
// reach: finish(positions, their sums).
template <class T, class Columns, class Finish>
void add_sums_of_columns(index_t pieces, index_t n, bool upper, T* work, index_t row, const Columns& columns_of,
                         const Finish& finish) {
  const T unit = 1;
  const index_t one = 1, full = upper ? pieces - 1 : 0;  // the piece with the longest columns reaches every position
  T* const total = work + full * row;
  add_partial_sums<T>(pieces, pieces, n, [&](range share) {
    for (index_t piece = 0; piece < pieces; ++piece) {
      const range columns = columns_of(piece);
      if (piece == full || columns.length == 0) continue;
      const range both = common(reached_by(columns, n, upper), share);
      xaxpy(&both.length, &unit, work + piece * row + both.start, &one, total + both.start, &one);
    }
    finish(share, total + share.start);
  });
}

}  // namespace nuq
