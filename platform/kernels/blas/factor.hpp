#pragma once

#include "blas/scalar.hpp"

namespace nuq {

// A factor as it is stored, with the letter that makes op(X) of it.
template <class T>
struct factor {
  const T* base;
  index_t ld;
  char trans;

  const T* at_row(index_t row) const { return base + row * (upper(trans) == 'N' ? 1 : ld); }
  const T* at_column(index_t column) const { return base + column * (upper(trans) == 'N' ? ld : 1); }
  factor from(index_t row, index_t column) const { return {at_row(row) + (at_column(column) - base), ld, trans}; }
};

}  // namespace nuq
