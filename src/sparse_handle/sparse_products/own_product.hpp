#pragma once

#include "sparse_handle/sparse_products/dense_view.hpp"
#include "sparse_handle/storage/lines.hpp"

namespace nuq {

// The upper triangle of C = alpha A'A + beta C, for the rows of C that is_mine(row) names. A row of A gives C all products of
// its entries, so that everyone looks at all of A.
template <class T, class I, class IsMine>
void multiply_by_transpose(const line_view<T, I>& a, const dense_view<T>& c, T alpha, T beta, const IsMine& is_mine) {
  for (index_t row = 0; row < a.width; ++row)
    if (is_mine(row)) c.scale(row, {row, a.width - row}, beta);
  a.for_each_entry({0, a.lines}, [&](index_t line, index_t row, index_t p) {
    if (!is_mine(row)) return;
    const T value = alpha * conjugate(a.values[p]);
    a.for_each_entry({line, 1}, [&](index_t, index_t column, index_t q) {
      if (column >= row) c(row, column) += value * a.values[q];
    });
  });
}

}  // namespace nuq
