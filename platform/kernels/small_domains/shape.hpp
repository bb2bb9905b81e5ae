#pragma once

#include <utility>

#include "blas/scalar.hpp"

namespace nuq {

// `rows` and `columns` are the source's. The letters: N, T, C (transposed and conjugated), R (conjugated).
struct shape {
  char trans;
  index_t rows, columns;  // of the source, column by column

  shape(int order, int trans, index_t rows, index_t columns)
      : trans(upper(static_cast<char>(trans))), rows(rows), columns(columns) {
    if (upper(static_cast<char>(order)) == 'R') std::swap(this->rows, this->columns);
  }
  bool is_transposed() const { return trans == 'T' || trans == 'C'; }
  bool is_conjugated() const { return trans == 'C' || trans == 'R'; }
  index_t target_rows() const { return is_transposed() ? columns : rows; }
  index_t target_columns() const { return is_transposed() ? rows : columns; }
};

}  // namespace nuq
