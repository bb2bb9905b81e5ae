#pragma once

#include <algorithm>

#include "blas/scalar.hpp"
#include "blas/split.hpp"

namespace nuq {

// A dense matrix by rows or by columns. Only what is written to is ever touched.
template <class T>
struct dense_view {
  T* data;
  index_t row_step, column_step;

  dense_view(T* data, bool by_rows, index_t ld) : data(data), row_step(by_rows ? ld : 1), column_step(by_rows ? 1 : ld) {}
  T& operator()(index_t row, index_t column) const { return data[row * row_step + column * column_step]; }

  // Elements of a row, times beta; with beta 0 they aren't read.
  void scale(index_t row, range columns, T beta) const {
    if (beta == T{1}) return;
    for (index_t column = columns.start; column < columns.end(); ++column) {
      T& element = (*this)(row, column);
      element = beta == T{} ? T{} : beta * element;
    }
  }
};

}  // namespace nuq
