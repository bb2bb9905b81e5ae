/*
 * Adds to two vectors at once: a rectangle of A times x_columns goes to y_rows, its transpose
 * times x_rows to y_columns, both scaled by alpha. One pass over the elements serves both. Columns
 * are taken four at a time, then singly.
 */
#include "platform/kernels/blas/symmetric_rectangle.hpp"

#include "platform/kernels/blas/lanes.hpp"
#include "platform/kernels/blas/processor_clones.hpp"

namespace nuq {
namespace {

template <index_t count, class T>
NUQ_INLINE_IN_CLONES void add_columns(const symmetric_rectangle<T>& r, index_t first) {
  using vector = typename lanes<T>::type;
  constexpr index_t width = lane_bytes / sizeof(T);
  const T* a[count];
  T factors[count], sums[count] = {};
  vector wide_sums[count] = {};
  for (index_t c = 0; c < count; ++c) {
    a[c] = r.a + (first + c) * r.lda;
    factors[c] = r.alpha * r.x_columns[first + c];
  }
  index_t i = 0;
  for (; i + width <= r.rows; i += width) {
    const vector x = *reinterpret_cast<const vector*>(r.x_rows + i);
    vector& y = *reinterpret_cast<vector*>(r.y_rows + i);
    // Held in a local across the columns, so that this part of y_rows is loaded and stored once
    // for all of them.
    vector sum = y;
    for (index_t c = 0; c < count; ++c) {
      const vector element = *reinterpret_cast<const vector*>(a[c] + i);
      sum += element * factors[c];
      wide_sums[c] += element * x;
    }
    y = sum;
  }
  // With 19 rows and a width of 8, rows 16 to 18 are left for this loop.
  for (; i < r.rows; ++i) {
    for (index_t c = 0; c < count; ++c) {
      r.y_rows[i] += a[c][i] * factors[c];
      sums[c] += a[c][i] * r.x_rows[i];
    }
  }
  // The sums were formed without alpha, which is applied here once per column; for y_rows it is
  // already in the factors.
  for (index_t c = 0; c < count; ++c) {
    for (index_t l = 0; l < width; ++l) sums[c] += wide_sums[c][l];
    r.y_columns[first + c] += r.alpha * sums[c];
  }
}

template <class T>
NUQ_INLINE_IN_CLONES void add(const symmetric_rectangle<T>& r) {
  constexpr index_t together = 4;
  index_t column = 0;
  for (; column + together <= r.columns; column += together) add_columns<together>(r, column);
  for (; column < r.columns; ++column) add_columns<1>(r, column);
}

}  // namespace

NUQ_PROCESSOR_CLONES void add_both_products(const symmetric_rectangle<float>& rectangle) { add(rectangle); }
NUQ_PROCESSOR_CLONES void add_both_products(const symmetric_rectangle<double>& rectangle) { add(rectangle); }

}  // namespace nuq
