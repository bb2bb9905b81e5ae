#pragma once

#include <algorithm>
#include <complex>

#include "blas/scalar.hpp"

// Of the frequencies of a real plane, the first column and an even length's highest one belong to reals only if each mirrors
// itself. Callers who changed frequencies may have spoilt that: then the part that mirrors itself counts, on any number of
// threads, as in one dimension the real parts of these two frequencies do.
namespace nuq::dft {

template <class R>
std::complex<R> mirrored_part(const std::complex<R>* column, index_t step, index_t length, index_t j) {
  const index_t mirror = j == 0 ? 0 : length - j;
  return (column[j * step] + std::conj(column[mirror * step])) / R(2);
}

// The first column plus i times the highest, both of which lead to reals.
template <class R>
void join_edges(std::complex<R>* first, index_t first_step, const std::complex<R>* highest, index_t step, index_t length) {
  using T = std::complex<R>;
  const auto joined = [](T a, T b) { return T(a.real() - b.imag(), a.imag() + b.real()); };
  for (index_t j = 0; 2 * j <= length; ++j) {
    const T a = mirrored_part(first, first_step, length, j), b = mirrored_part(highest, step, length, j);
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

// The first `count` columns of a plane's frequencies, row after row. Of an even length n the first is joined by the highest.
template <class T>
void take_first_columns(const T* from, index_t step, index_t line, index_t n, index_t rows, index_t count, T* columns) {
  for (index_t j = 0; j < rows; ++j) copy_run(from + j * line, step, columns + j * count, 1, count);
  if (n % 2 == 0) join_edges(columns, count, from + n / 2 * step, line, rows);
}

}  // namespace nuq::dft
