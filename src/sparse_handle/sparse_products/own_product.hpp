#pragma once

#include "sparse_blas/frequent_places.hpp"
#include "sparse_handle/sparse_products/dense_view.hpp"
#include "sparse_handle/storage/lines.hpp"

namespace nuq {

template <class T, class I, class IsMine>
[[gnu::noinline]] void add_lines_by_transpose(const line_view<T, I>& a, range lines, const dense_view<T>& c, T alpha,
                                              const IsMine& is_mine) {
  a.for_each_entry(lines, [&](index_t line, index_t row, index_t p) {
    if (!is_mine(row)) return;
    const T value = alpha * conjugate(a.values[p]);
    a.for_each_entry({line, 1}, [&](index_t, index_t column, index_t q) {
      if (column >= row) c(row, column) += value * a.values[q];
    });
  });
}

// The upper triangle of C = alpha A'A + beta C, for the rows of C that is_mine(row) names. A row of A gives C all products of
// its entries, so that everyone looks at all of A.
template <class T, class I, class IsMine>
void multiply_by_transpose(const line_view<T, I>& a, const dense_view<T>& c, T alpha, T beta, const IsMine& is_mine) {
  for (index_t row = 0; row < a.width; ++row)
    if (is_mine(row)) c.scale(row, {row, a.width - row}, beta);
  // Where two columns often meet in a line, their product gets a long sum.
  const frequent_places often({0, a.lines}, [&](index_t line, const auto& note) {
    if (a.last(line) - a.first(line) > long_line) return;
    a.for_each_entry({line, 1}, [&](index_t, index_t column, index_t) { note(column); });
  });
  add_in_slices<T>(
      {0, a.lines}, often, often.count(), [&](range lines) { add_lines_by_transpose(a, lines, c, alpha, is_mine); },
      [&](index_t row, index_t i) { return is_mine(row) && often[i] >= row ? &c(row, often[i]) : nullptr; });
}

}  // namespace nuq
