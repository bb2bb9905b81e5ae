#pragma once

#include "blas/split.hpp"

namespace nuq {

// A part of a matrix by its place in that. The upper triangle is factored from its last column on: with rows and columns
// counted from the end it is a lower one, and one algorithm does for both. BLAS routines get the lowest address of a block:
// all operands then run backwards together.
template <class T>
struct window {
  T* start;  // lowest address
  index_t ld;
  range rows, columns;
  bool is_reversed;

  T* block(range r, range c) const {
    const index_t down = is_reversed ? rows.end() - r.end() : r.start - rows.start;
    const index_t across = is_reversed ? columns.end() - c.end() : c.start - columns.start;
    return start + down + across * ld;
  }
  T& operator()(index_t i, index_t j) const { return *block({i, 1}, {j, 1}); }
};

}  // namespace nuq
