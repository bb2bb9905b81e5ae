#pragma once

#include <algorithm>

#include "blas/split.hpp"
#include "blas/times.hpp"
#include "platform/kernels/blas/symmetric/rectangle.hpp"

namespace nuq {

// Some columns of a symmetric or Hermitian triangle of order n, full or packed.
template <class T>
struct symmetric_columns {
  bool is_upper;
  index_t n;
  range columns;
  const T* a;
  index_t lda;
  index_t growth = 0;

  const T* at(index_t i, index_t j) const { return a + i + j * lda + j * (j - 1) / 2 * growth; }
};

// y += alpha * A * x. Narrow strips have a small triangle on the diagonal and a rectangle, in which nearly all elements lie.
template <class T>
void add_product(const symmetric_columns<T>& m, T alpha, const T* x, T* y) {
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
