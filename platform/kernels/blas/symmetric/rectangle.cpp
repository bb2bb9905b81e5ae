/*
 * Adds two products to two vectors while reading a rectangle of a matrix once: the rectangle times
 * x_columns goes to y_rows, its transpose times x_rows to y_columns. Columns are taken four at a
 * time and then singly, so that one load and store of y_rows serves four columns. Within
 * add_columns, y_rows is updated on the way, while the sums for y_columns are gathered in vectors
 * and added after the last row. For complex elements the transpose is conjugated.
 */
#include "platform/kernels/blas/symmetric/rectangle.hpp"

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
    a[c] = r.column(first + c);
    // Alpha is multiplied in once per column here. The sums for y_columns don't contain it and get
    // it at the end.
    factors[c] = r.alpha * r.x_columns[first + c];
  }
  index_t i = 0;
  for (; i + width <= r.rows; i += width) {
    const vector x = *reinterpret_cast<const vector*>(r.x_rows + i);
    vector& y = *reinterpret_cast<vector*>(r.y_rows + i);
    // Kept in a local variable across the columns and stored once after them.
    vector sum = y;
    for (index_t c = 0; c < count; ++c) {
      const vector element = *reinterpret_cast<const vector*>(a[c] + i);
      sum += element * factors[c];
      wide_sums[c] += element * x;
    }
    y = sum;
  }
  // The rows that fill no vector: of 19 floats, the last 3. Their products go to `sums`, to which
  // the lanes of the vectors are added below.
  for (; i < r.rows; ++i) {
    for (index_t c = 0; c < count; ++c) {
      r.y_rows[i] += a[c][i] * factors[c];
      sums[c] += a[c][i] * r.x_rows[i];
    }
  }
  for (index_t c = 0; c < count; ++c) {
    for (index_t l = 0; l < width; ++l) sums[c] += wide_sums[c][l];
    r.y_columns[first + c] += r.alpha * sums[c];
  }
}

// By reference, since vectors that are passed by value depend on the processor.
template <class R>
NUQ_INLINE_IN_CLONES void exchange_parts(const typename lanes<R>::type& from, typename lanes<R>::type& to) {
  if constexpr (sizeof(R) == 4) {
    // Swaps the neighbours, so that each real part changes places with its imaginary part.
    to = __builtin_shufflevector(from, from, 1, 0, 3, 2, 5, 4, 7, 6);
  } else {
    to = __builtin_shufflevector(from, from, 1, 0, 3, 2);
  }
}

// The same on real and imaginary parts in turn. Sums of a conj(a) * x take two vectors: what belongs to the real part, and what
// the imaginary part adds and subtracts.
template <index_t count, class R>
NUQ_INLINE_IN_CLONES void add_columns(const symmetric_rectangle<std::complex<R>>& r, index_t first) {
  using vector = typename lanes<R>::type;
  constexpr index_t width = lane_bytes / sizeof(R);
  const R *alpha = reinterpret_cast<const R*>(&r.alpha), *x_rows = reinterpret_cast<const R*>(r.x_rows);
  R* const y_rows = reinterpret_cast<R*>(r.y_rows);
  const R* a[count];
  R re[count], im[count], re_sums[count] = {}, im_sums[count] = {};
  vector signed_im[count], wide_re_sums[count] = {}, wide_im_sums[count] = {};
  for (index_t c = 0; c < count; ++c) {
    a[c] = reinterpret_cast<const R*>(r.column(first + c));
    const R* const x = reinterpret_cast<const R*>(r.x_columns + first + c);
    // The factor of a column is alpha * x, written out in parts.
    re[c] = alpha[0] * x[0] - alpha[1] * x[1];
    im[c] = alpha[0] * x[1] + alpha[1] * x[0];
    // The signs alternate as -im, im. For an element 4+5i and a factor 2+3i, the real lane gets 4
    // * 2 - 5 * 3 = -7 and the imaginary lane 5 * 2 + 4 * 3 = 22.
    for (index_t l = 0; l < width; ++l) signed_im[c][l] = l % 2 ? im[c] : -im[c];
  }
  // Counts real numbers, two for each row. A vector holds an even number of them, so `i` stays on
  // a real part and the loop for the rest can go in steps of 2.
  const index_t parts = 2 * r.rows;
  index_t i = 0;
  for (; i + width <= parts; i += width) {
    const vector x = *reinterpret_cast<const vector*>(x_rows + i);
    vector exchanged_x, exchanged;
    exchange_parts<R>(x, exchanged_x);
    vector& y = *reinterpret_cast<vector*>(y_rows + i);
    vector sum = y;
    for (index_t c = 0; c < count; ++c) {
      const vector element = *reinterpret_cast<const vector*>(a[c] + i);
      exchange_parts<R>(element, exchanged);
      sum += element * re[c] + exchanged * signed_im[c];
      // The real part of conj(a) * x is the sum over both kinds of lanes: for a = 4+5i and x =
      // 2+3i, 4 * 2 + 5 * 3 = 23.
      wide_re_sums[c] += element * x;
      // Here the even lanes hold a's real part times x's imaginary part, and the odd lanes the
      // opposite. Their difference, 4 * 3 - 5 * 2 = 2, is formed only after the loop.
      wide_im_sums[c] += element * exchanged_x;
    }
    y = sum;
  }
  for (; i < parts; i += 2) {
    for (index_t c = 0; c < count; ++c) {
      const R* const element = a[c] + i;
      y_rows[i] += element[0] * re[c] - element[1] * im[c];
      y_rows[i + 1] += element[1] * re[c] + element[0] * im[c];
      re_sums[c] += element[0] * x_rows[i] + element[1] * x_rows[i + 1];
      im_sums[c] += element[0] * x_rows[i + 1] - element[1] * x_rows[i];
    }
  }
  for (index_t c = 0; c < count; ++c) {
    for (index_t l = 0; l < width; ++l) re_sums[c] += wide_re_sums[c][l];
    // Even lanes count positive and odd ones negative, as in the loop for single rows.
    for (index_t l = 0; l < width; l += 2) im_sums[c] += wide_im_sums[c][l] - wide_im_sums[c][l + 1];
    R* const y = reinterpret_cast<R*>(r.y_columns + first + c);
    y[0] += alpha[0] * re_sums[c] - alpha[1] * im_sums[c];
    y[1] += alpha[0] * im_sums[c] + alpha[1] * re_sums[c];
  }
}

template <class T>
NUQ_INLINE_IN_CLONES void add(const symmetric_rectangle<T>& r) {
  constexpr index_t together = 4;
  index_t column = 0;
  // For complex elements overload resolution picks the more specialized add_columns. Ten columns
  // make two calls with four and two calls with one.
  for (; column + together <= r.columns; column += together) add_columns<together>(r, column);
  for (; column < r.columns; ++column) add_columns<1>(r, column);
}

}  // namespace

NUQ_PROCESSOR_CLONES void add_both_products(const symmetric_rectangle<float>& rectangle) { add(rectangle); }
NUQ_PROCESSOR_CLONES void add_both_products(const symmetric_rectangle<double>& rectangle) { add(rectangle); }
NUQ_PROCESSOR_CLONES void add_both_products(const symmetric_rectangle<cfloat>& rectangle) { add(rectangle); }
NUQ_PROCESSOR_CLONES void add_both_products(const symmetric_rectangle<cdouble>& rectangle) { add(rectangle); }

}  // namespace nuq
