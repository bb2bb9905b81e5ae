#pragma once

#include <algorithm>
#include <complex>

#include "blas/scalar.hpp"
#include "blas/split.hpp"

// Of the frequencies of a real plane, the first column and an even length's highest one are those of reals: their second half
// repeats the first. Only the first half counts, on any number of threads, so that callers need not fill in the other one; as
// in one dimension, elements that mirror themselves count without their imaginary parts.
namespace nuq::dft {

// Writes the second half.
template <class R>
void complete_edge(std::complex<R>* column, index_t step, index_t length) {
  for (index_t j = 0; 2 * j <= length; ++j) {
    std::complex<R>& element = column[j * step];
    if (j == 0 || 2 * j == length) element = element.real();
    column[(j == 0 ? 0 : length - j) * step] = std::conj(element);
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

// The first column plus i times the highest, if there is one: both lead to reals.
template <class R>
void join_edges(const std::complex<R>* first, index_t first_step, const std::complex<R>* highest, index_t step, index_t length,
                std::complex<R>* joined, index_t joined_step) {
  using T = std::complex<R>;
  const auto join = [=](index_t j, T a, T b) { joined[j * joined_step] = {a.real() - b.imag(), a.imag() + b.real()}; };
  const auto real_at = [=](index_t j) { join(j, first[j * first_step].real(), highest ? highest[j * step].real() : R(0)); };
  real_at(0);
  for (index_t j = 1; 2 * j < length; ++j) {
    const T a = first[j * first_step], b = highest ? highest[j * step] : T(0);
    join(j, a, b);
    join(length - j, std::conj(a), std::conj(b));
  }
  if (length % 2 == 0) real_at(length / 2);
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
  join_edges(columns, pitch, n % 2 == 0 ? from + n / 2 * step : nullptr, line, rows, columns, pitch);
}

}  // namespace nuq::dft
