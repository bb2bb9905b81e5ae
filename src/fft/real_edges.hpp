#pragma once

#include <algorithm>
#include <complex>

#include "blas/scalar.hpp"
#include "blas/split.hpp"

// Of the frequencies of a real plane, the first column and an even length's highest one are those of reals: their second half
// repeats the first. Only the first half counts, on any number of threads, so that callers need not fill in the other one; as
// in one dimension, elements that mirror themselves count without their imaginary parts.
namespace nuq::dft {

template <class R>
std::complex<R> edge_element(const std::complex<R>* column, index_t step, index_t length, index_t j) {
  const std::complex<R> element = column[j * step];
  return j == 0 || 2 * j == length ? element.real() : element;
}

// Writes the second half.
template <class R>
void complete_edge(std::complex<R>* column, index_t step, index_t length) {
  for (index_t j = 0; 2 * j <= length; ++j) {
    const std::complex<R> element = column[j * step] = edge_element(column, step, length, j);
    if (j > 0) column[(length - j) * step] = std::conj(element);
  }
}

// Both edges of a plane, where they stand among these columns.
template <class T>
void complete_edges(T* plane, index_t step, index_t line, index_t n, index_t rows, range columns) {
  const auto complete = [&](index_t edge) {
    if (columns.start <= edge && edge < columns.end()) complete_edge(plane + edge * step, line, rows);
  };
  complete(0);
  if (n % 2 == 0) complete(n / 2);
}

// The first column plus i times the highest, both of which lead to reals.
template <class R>
void join_edges(std::complex<R>* first, index_t first_step, const std::complex<R>* highest, index_t step, index_t length) {
  using T = std::complex<R>;
  const auto joined = [](T a, T b) { return T(a.real() - b.imag(), a.imag() + b.real()); };
  for (index_t j = 0; 2 * j <= length; ++j) {
    const T a = edge_element(first, first_step, length, j), b = edge_element(highest, step, length, j);
    first[j * first_step] = joined(a, b);
    if (j > 0) first[(length - j) * first_step] = joined(std::conj(a), std::conj(b));
  }
}

// Short runs from many rows: for those of a fixed size the compiler has a few instructions.
constexpr index_t run_bytes = 128;
template <class E>
void copy_run(const E* from, index_t from_step, E* to, index_t to_step, index_t count) {
  constexpr index_t whole = run_bytes / sizeof(E);
  if (from_step == 1 && to_step == 1 && count == whole) {
    std::copy_n(from, whole, to);
    return;
  }
  for (index_t i = 0; i < count; ++i) to[i * to_step] = from[i * from_step];
}

// The first `count` columns of a plane's frequencies, in rows `pitch` elements apart. Of an even length n the first is joined
// by the highest.
template <class T>
void take_first_columns(const T* from, index_t step, index_t line, index_t n, index_t rows, index_t count, T* columns,
                        index_t pitch) {
  for (index_t j = 0; j < rows; ++j) copy_run(from + j * line, step, columns + j * pitch, 1, count);
  n % 2 == 0 ? join_edges(columns, pitch, from + n / 2 * step, line, rows) : complete_edge(columns, pitch, rows);
}

}  // namespace nuq::dft
