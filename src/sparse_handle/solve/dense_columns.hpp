#pragma once

#include <algorithm>

#include "blas/scalar.hpp"

namespace nuq {

// Right-hand sides and solutions: vectors side by side, of either layout.
template <class T>
struct dense_columns {
  T* data;
  index_t row_step, column_step;

  T& operator()(index_t row, index_t column) const { return data[row * row_step + column * column_step]; }
  dense_columns from(index_t column) const { return {data + column * column_step, row_step, column_step}; }
};

template <class T, class I>
dense_columns<T> columns_by(bool by_rows, T* data, I ld) {
  return by_rows ? dense_columns<T>{data, ld, 1} : dense_columns<T>{data, 1, ld};
}

// y := alpha * x, through whichever index has neighbours in memory. Rows without gaps are one column. Inlined, because most
// callers have steps that the compiler knows then, and some copy a few numbers at a time.
template <class T>
[[gnu::always_inline]] inline void copy_scaled(index_t rows, index_t columns, T alpha, dense_columns<const T> x,
                                               dense_columns<T> y) {
  if (x.column_step == 1 && y.column_step == 1 && x.row_step == columns && y.row_step == columns)
    rows *= columns, columns = 1, x.row_step = y.row_step = 1;
  const auto copy = [&](index_t i, index_t j) { y(i, j) = alpha == T{1} ? x(i, j) : alpha * x(i, j); };
  if (y.row_step == 1)
    for (index_t j = 0; j < columns; ++j)
      for (index_t i = 0; i < rows; ++i) copy(i, j);
  else
    for (index_t i = 0; i < rows; ++i)
      for (index_t j = 0; j < columns; ++j) copy(i, j);
}

}  // namespace nuq
