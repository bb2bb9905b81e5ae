#pragma once

#include "blas/scalar.hpp"

namespace nuq {

// Where the element (row, column) of op(X) is stored.
template <class T>
constexpr T* element_of(const char* trans, T* x, index_t ld, index_t row, index_t column) {
  return x + (same_letter(trans, 'N') ? row + column * ld : column + row * ld);
}

}  // namespace nuq
