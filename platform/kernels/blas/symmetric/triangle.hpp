#pragma once

#include <algorithm>

#include "blas/split.hpp"
#include "blas/times.hpp"
#include "platform/kernels/blas/symmetric/rectangle.hpp"

namespace nuq {

// Some columns of a symmetric or Hermitian triangle of order n, full or packed. T is const where they are only read.
template <class T>
struct symmetric_columns {
  bool is_upper;
  index_t n;
  range columns;
  T* a;
  index_t lda;
  index_t growth = 0;

  T* at(index_t i, index_t j) const { return a + i + j * lda + j * (j - 1) / 2 * growth; }
  range reached_rows() const { return is_upper ? range{0, columns.end()} : range{columns.start, n - columns.start}; }
};
template <class T>
symmetric_columns<T> packed_triangle(bool is_upper, index_t n, T* a) {
  return {is_upper, n, {0, n}, a, is_upper ? 1 : n - 1, is_upper ? 1 : -1};
}

// y += alpha * A * x. Narrow strips have a small triangle on the diagonal and a rectangle, in which nearly all elements lie.
template <class T>
void add_product(const symmetric_columns<const T>& m, T alpha, const T* x, T* y) {
  constexpr index_t strip_width = 4;
  for_each_block(m.columns, strip_width, false, [&](range strip) {
    for (index_t j = strip.start; j < strip.end(); ++j) {
      const T* const column = m.at(0, j);
      const T factor = times(alpha, x[j]);
      T sum = std::real(column[j]) * x[j];
      for (index_t i = m.is_upper ? strip.start : j + 1; i < (m.is_upper ? j : strip.end()); ++i) {
        y[i] += times(column[i], factor);
        sum += times(conjugate(column[i]), x[i]);
      }
      y[j] += times(alpha, sum);
    }
    const range rows = m.is_upper ? range{0, strip.start} : range{strip.end(), m.n - strip.end()};
    if (rows.length == 0) return;
    add_both_products(symmetric_rectangle<T>{rows.length, strip.length, alpha, m.at(rows.start, strip.start),
                                             m.lda + strip.start * m.growth, x + rows.start, x + strip.start, y + rows.start,
                                             y + strip.start, m.growth});
  });
}

}  // namespace nuq
