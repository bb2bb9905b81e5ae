#pragma once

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

}  // namespace nuq
