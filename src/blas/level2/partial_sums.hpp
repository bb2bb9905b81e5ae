#pragma once

#include "blas/level1/frame.hpp"
#include "blas/split.hpp"
#include "threading/team.hpp"

namespace nuq {

// Lets a team add up the partial results that an earlier one has left, each thread for its own positions: add(positions). A
// barrier within the first region would save a microsecond on idle cores and cost hundreds where another program holds one.
template <class T, class Add>
void add_partial_sums(index_t threads, index_t parts, index_t positions, const Add& add) {
  // All threads or one: a team of another size would have to be formed anew.
  const bool worth_a_team = parts * positions * index_t{sizeof(T)} >= vector_bytes;
  run_team(worth_a_team ? static_cast<int>(threads) : 1,
           [&](int rank, int size) { add(split::rounded_up(positions, size, rank, 64 / sizeof(T))); });
}

}  // namespace nuq
