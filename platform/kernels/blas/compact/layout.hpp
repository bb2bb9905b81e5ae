#pragma once

#include <utility>

#include "blas/batch/compact_format.hpp"
#include "platform/kernels/blas/processor_clones.hpp"

// The compact layout: packs of as many matrices as a vector register holds real numbers, element by element side by side.
// Real element (i, j) of a pack's matrix l stands at (i + j * ld) * width + l; a complex element is `width` real parts followed
// by `width` imaginary parts. One vector operation thus works on the same element of all matrices of a pack.
namespace nuq::compact {

template <class T>
struct scalar {
  real_of<T> re;
  real_of<T> im;
  bool is_zero;

  explicit scalar(T value) : re(std::real(value)), im(std::imag(value)), is_zero(value == T{}) {}
};

// An operand as an algorithm walks it: transposition, row-major order and reversal are all matters of steps. Steps count
// elements, each as wide as a pack.
template <class T>
struct operand {
  real_of<T>* base;
  index_t first;
  index_t row_step;
  index_t column_step;
  index_t slab;         // a pack's length
  real_of<T> sign = 1;  // -1 conjugates: cheaper than a branch between vector operations

  // `rows` and `columns` are those of the stored matrix.
  operand(int layout, const real_of<T>* matrix, index_t ld, index_t rows, index_t columns)
      : base(const_cast<real_of<T>*>(matrix)),
        first(0),
        row_step(layout == column_major ? 1 : ld),
        column_step(layout == column_major ? ld : 1),
        slab(ld * (layout == column_major ? columns : rows)) {}

  void transpose() { std::swap(row_step, column_step); }
  void reverse_rows(index_t rows) {
    first += (rows - 1) * row_step;
    row_step = -row_step;
  }
  void reverse_columns(index_t columns) {
    first += (columns - 1) * column_step;
    column_step = -column_step;
  }
};

// Callers' arrays are aligned for numbers, not for vectors. These are wider than some processors' registers: functions that
// take them must be inlined.
template <class R, int width>
struct real_lanes {
  typedef R type __attribute__((vector_size(width * sizeof(R)), aligned(sizeof(R))));
};

// One element of all matrices of a pack.
template <class T, int width>
struct lanes {
  using vector = typename real_lanes<T, width>::type;
  vector re;

  NUQ_INLINE_IN_CLONES static lanes all(const scalar<T>& value) { return {value.re - vector{}}; }
  NUQ_INLINE_IN_CLONES lanes conjugated(T) const { return *this; }
  NUQ_INLINE_IN_CLONES void operator+=(const lanes& o) { re += o.re; }
  NUQ_INLINE_IN_CLONES friend lanes operator*(const lanes& a, const lanes& b) { return {a.re * b.re}; }
  NUQ_INLINE_IN_CLONES friend lanes operator/(const lanes& a, const lanes& b) { return {a.re / b.re}; }
  NUQ_INLINE_IN_CLONES void add_product(const lanes& a, const lanes& b) { re += a.re * b.re; }
  NUQ_INLINE_IN_CLONES void subtract_product(const lanes& a, const lanes& b) { re -= a.re * b.re; }
};
template <class R, int width>
struct lanes<std::complex<R>, width> {
  using vector = typename real_lanes<R, width>::type;
  vector re, im;

  NUQ_INLINE_IN_CLONES static lanes all(const scalar<std::complex<R>>& value) {
    return {value.re - vector{}, value.im - vector{}};
  }
  NUQ_INLINE_IN_CLONES lanes conjugated(R sign) const { return {re, im * sign}; }
  NUQ_INLINE_IN_CLONES void operator+=(const lanes& o) { re += o.re, im += o.im; }
  NUQ_INLINE_IN_CLONES friend lanes operator*(const lanes& a, const lanes& b) {
    return {a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re};
  }
  // The divisor's square could leave the range of numbers: it is brought to about one first.
  NUQ_INLINE_IN_CLONES friend lanes operator/(const lanes& a, const lanes& b) {
    const vector re_size = b.re < 0 ? -b.re : b.re, im_size = b.im < 0 ? -b.im : b.im;
    const vector size = re_size < im_size ? im_size : re_size, re = b.re / size, im = b.im / size;
    const vector norm = re * re + im * im;
    return {(a.re * re + a.im * im) / norm / size, (a.im * re - a.re * im) / norm / size};
  }
  NUQ_INLINE_IN_CLONES void add_product(const lanes& a, const lanes& b) {
    re += a.re * b.re;
    re -= a.im * b.im;
    im += a.re * b.im;
    im += a.im * b.re;
  }
  NUQ_INLINE_IN_CLONES void subtract_product(const lanes& a, const lanes& b) {
    re -= a.re * b.re;
    re += a.im * b.im;
    im -= a.re * b.im;
    im -= a.im * b.re;
  }
};

// The operand in one pack.
template <class Lanes>
struct view {
  Lanes* first;
  index_t row_step;
  index_t column_step;

  NUQ_INLINE_IN_CLONES Lanes& operator()(index_t i, index_t j) const { return first[i * row_step + j * column_step]; }
};
template <class Lanes, class T>
NUQ_INLINE_IN_CLONES view<Lanes> view_of(const operand<T>& o, index_t pack) {
  return {reinterpret_cast<Lanes*>(o.base) + o.first + pack * o.slab, o.row_step, o.column_step};
}

template <int width>
struct width_constant {
  static constexpr int value = width;
};

// Calls `body` with the number of matrices in a pack. Unknown formats keep every matrix for itself.
template <class T, class Body>
NUQ_INLINE_IN_CLONES void with_pack_width(int format, Body&& body) {
  constexpr int size = sizeof(real_of<T>);
  switch (format) {
    case vectors_of_16_bytes: return body(width_constant<16 / size>());
    case vectors_of_32_bytes: return body(width_constant<32 / size>());
    case vectors_of_64_bytes: return body(width_constant<64 / size>());
    default: return body(width_constant<1>());
  }
}

}  // namespace nuq::compact
