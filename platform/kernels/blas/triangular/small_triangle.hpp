#pragma once

#include <cstring>
#include <utility>

#include "blas/level3/triangular/problem.hpp"
#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/blas/triangular/side_rows.hpp"

// Problems with a triangle that stays in the first cache, for as many lines of B at once as a vector register holds. Nothing
// beside the triangle takes part: an infinite number in B reaches those lines of the result that depend on it, and no others.
namespace nuq {

// All cases become one with a lower triangle from the left: an upper one is read backwards, and A on the right is the
// transposed A on the left of the transposed B.
template <class T>
struct small_triangle {
  static constexpr index_t largest = 64;

  index_t order;
  index_t columns;
  T* b;
  index_t row_step;
  index_t column_step;
  real_of<T> alpha[2];
  // Column by column, as pairs of real numbers in the complex types.
  real_of<T> elements[largest * largest * (is_complex<T> ? 2 : 1)];

  template <operation_code operation>
  explicit small_triangle(const triangular_problem<T, operation>& p)
      : order(p.order()), columns(p.others()), row_step(p.left() ? 1 : p.ldb), column_step(p.left() ? p.ldb : 1) {
    const bool conjugated = p.transa == 'C', as_stored = (p.transa == 'N') == p.left();
    index_t down = as_stored ? 1 : p.lda, right = as_stored ? p.lda : 1;  // steps in A
    const T* a = p.a;
    b = p.b;
    if (p.is_lower() != p.left()) {
      a += (order - 1) * (1 + p.lda);
      b += (order - 1) * row_step;
      down = -down, right = -right, row_step = -row_step;
    }
    alpha[0] = std::real(p.alpha);
    alpha[1] = std::imag(p.alpha);
    for (index_t j = 0; j < order; ++j)
      for (index_t i = j; i < order; ++i) {
        const T stored = a[i * down + j * right];
        at(i, j) = conjugated ? conjugate(stored) : stored;
      }
    if (p.diag == 'U')
      for (index_t i = 0; i < order; ++i) at(i, i) = 1;
  }

  T& at(index_t row, index_t column) { return reinterpret_cast<T*>(elements)[row + column * order]; }
};

namespace detail {

// Calls copy(number in B, number in the rows) for the columns from the j-th on.
template <class T, class Copy>
NUQ_INLINE_IN_CLONES void for_each_number(const small_triangle<T>& s, index_t j, index_t count, Copy&& copy) {
  constexpr index_t width = sides<real_of<T>>::count, parts = is_complex<T> ? 2 : 1;
  auto* b = reinterpret_cast<real_of<T>*>(s.b + j * s.column_step);
  for (index_t i = 0; i < s.order; ++i)
    for (index_t part = 0; part < parts; ++part)
      for (index_t l = 0; l < count; ++l)
        copy(b[(i * s.row_step + l * s.column_step) * parts + part], (i * parts + part) * width + l);
}

// Neighbouring elements as a row, and back: one by one they take as long as the work on them.
template <class R>
NUQ_INLINE_IN_CLONES void take(row<R>& x, const R* b) {
  std::memcpy(&x, b, sizeof x);
}
template <class R>
NUQ_INLINE_IN_CLONES void put(R* b, const row<R>& x) {
  std::memcpy(b, &x, sizeof x);
}
template <class R, int... i>
NUQ_INLINE_IN_CLONES void take(row<std::complex<R>>& x, const R* b, std::integer_sequence<int, i...>) {
  typename sides<R>::vector half[2];
  std::memcpy(half, b, sizeof half);
  x = {__builtin_shufflevector(half[0], half[1], (2 * i)...), __builtin_shufflevector(half[0], half[1], (2 * i + 1)...)};
}
template <class R, int... i>
NUQ_INLINE_IN_CLONES void put(R* b, const row<std::complex<R>>& x, std::integer_sequence<int, i...>) {
  constexpr int width = sizeof...(i);
  const typename sides<R>::vector half[] = {
      __builtin_shufflevector(x.re, x.im, (i / 2 + i % 2 * width)...),
      __builtin_shufflevector(x.re, x.im, ((i + width) / 2 + i % 2 * width)...),
  };
  std::memcpy(b, half, sizeof half);
}
template <class R>
NUQ_INLINE_IN_CLONES void take(row<std::complex<R>>& x, const std::complex<R>* b) {
  take(x, reinterpret_cast<const R*>(b), std::make_integer_sequence<int, sides<R>::count>());
}
template <class R>
NUQ_INLINE_IN_CLONES void put(std::complex<R>* b, const row<std::complex<R>>& x) {
  put(reinterpret_cast<R*>(b), x, std::make_integer_sequence<int, sides<R>::count>());
}

template <class T, class Run>
NUQ_INLINE_IN_CLONES void run_some(const small_triangle<T>& s, row<T>* x, index_t j, index_t count, const Run& run) {
  const bool are_neighbours = count == sides<real_of<T>>::count && s.column_step == 1;
  auto* numbers = reinterpret_cast<real_of<T>*>(x);
  if (are_neighbours)
    for (index_t i = 0; i < s.order; ++i) take(x[i], s.b + j + i * s.row_step);
  else
    for_each_number(s, j, count, [=](const auto& from, index_t to) { numbers[to] = from; });
  if (s.alpha[0] != 1 || s.alpha[1] != 0)
    for (index_t i = 0; i < s.order; ++i) multiply(x[i], s.alpha);
  run(x);
  if (are_neighbours)
    for (index_t i = 0; i < s.order; ++i) put(s.b + j + i * s.row_step, x[i]);
  else
    for_each_number(s, j, count, [=](auto& to, index_t from) { to = numbers[from]; });
}

}  // namespace detail

// Calls run(x) with the rows of B, some of its columns at a time.
template <class T, class Run>
NUQ_INLINE_IN_CLONES void for_each_side(const small_triangle<T>& s, const Run& run) {
  constexpr index_t width = sides<real_of<T>>::count;
  row<T> x[small_triangle<T>::largest];
  index_t j = 0;
  for (; j + width <= s.columns; j += width) detail::run_some(s, x, j, width, run);
  if (j == s.columns) return;
  // No chance contents in the places that stay empty.
  for (index_t i = 0; i < s.order; ++i) x[i] = row<T>{};
  detail::run_some(s, x, j, s.columns - j, run);
}

}  // namespace nuq
