// Norms of matrices, whose elements are added up in vectors. For those in single precision sums are double: long rows and
// columns need it, and no square leaves the range. Where that may happen in double precision the archive has the last word.

#include <algorithm>
#include <cmath>

#include "blas/split.hpp"
#include "lapack/kernels/stubs.hpp"
#include "platform/core/lapack/kernel_library.hpp"
#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

using family::ints;
using family::letter;

template <class T>
struct elements {
  index_t rows;
  index_t columns;
  const T* a;
  index_t lda;
};

template <class T>
NUQ_INLINE_IN_CLONES double square(const T* x, index_t i) {
  const auto* const parts = reinterpret_cast<const real_of<T>*>(x + i);
  if constexpr (is_complex<T>) return double{parts[0]} * parts[0] + double{parts[1]} * parts[1];
  return double{parts[0]} * parts[0];
}
template <class T>
NUQ_INLINE_IN_CLONES double size(const T* x, index_t i) {
  if constexpr (is_complex<T>) return __builtin_elementwise_sqrt(square(x, i));
  return __builtin_fabs(double{*reinterpret_cast<const real_of<T>*>(x + i)});
}

// A NaN is larger than all numbers.
NUQ_INLINE_IN_CLONES double larger(double a, double b) { return a > b || a != a ? a : b; }

template <class T, class Term>
NUQ_INLINE_IN_CLONES double sum_of_column(const T* column, index_t rows, const Term& term) {
  constexpr index_t together = 16;
  double sums[together] = {};
  index_t i = 0;
  for (; i + together <= rows; i += together)
    for (index_t l = 0; l < together; ++l) sums[l] += term(column, i + l);
  for (; i < rows; ++i) sums[0] += term(column, i);
  for (index_t half = together / 2; half > 0; half /= 2)
    for (index_t l = 0; l < half; ++l) sums[l] += sums[l + half];
  return sums[0];
}

template <class T>
NUQ_INLINE_IN_CLONES double largest_column(const elements<T>& m) {
  double largest = 0;
  for (index_t j = 0; j < m.columns; ++j)
    largest = larger(sum_of_column(m.a + j * m.lda, m.rows, [](const T* x, index_t i) { return size(x, i); }), largest);
  return largest;
}

// Rows are added up in the matrix's own precision, but only some columns at a time.
template <class T>
NUQ_INLINE_IN_CLONES double largest_row(const elements<T>& m) {
  constexpr index_t rows_together = 1024, columns_together = 1024;
  double largest = 0;
  for (index_t start = 0; start < m.rows; start += rows_together) {
    const index_t rows = std::min(rows_together, m.rows - start);
    double sums[rows_together];
    for (index_t i = 0; i < rows; ++i) sums[i] = 0;
    for (index_t first = 0; first < m.columns; first += columns_together) {
      const index_t end = std::min(first + columns_together, m.columns);
      real_of<T> part[rows_together];
      for (index_t i = 0; i < rows; ++i) part[i] = 0;
      for (index_t j = first; j < end; ++j) {
        const T* const column = m.a + start + j * m.lda;
        for (index_t i = 0; i < rows; ++i) part[i] += static_cast<real_of<T>>(size(column, i));
      }
      for (index_t i = 0; i < rows; ++i) sums[i] += part[i];
    }
    for (index_t i = 0; i < rows; ++i) largest = larger(sums[i], largest);
  }
  return largest;
}

template <class T>
NUQ_INLINE_IN_CLONES double all_squares(const elements<T>& m) {
  constexpr index_t parts = is_complex<T> ? 2 : 1;
  double sum = 0;
  for (index_t j = 0; j < m.columns; ++j) {
    const auto* const column = reinterpret_cast<const real_of<T>*>(m.a + j * m.lda);
    sum += sum_of_column(column, parts * m.rows, [](const real_of<T>* x, index_t i) { return square(x, i); });
  }
  return sum;
}

template <class T>
NUQ_INLINE_IN_CLONES double largest_element(const elements<T>& m) {
  constexpr index_t together = 16;
  double largest[together] = {};
  for (index_t j = 0; j < m.columns; ++j) {
    const T* const column = m.a + j * m.lda;
    const auto value = [=](index_t i) { return is_complex<T> ? square(column, i) : size(column, i); };
    index_t i = 0;
    for (; i + together <= m.rows; i += together)
      for (index_t l = 0; l < together; ++l) largest[l] = larger(value(i + l), largest[l]);
    for (; i < m.rows; ++i) largest[0] = larger(value(i), largest[0]);
  }
  for (index_t l = 1; l < together; ++l) largest[0] = larger(largest[l], largest[0]);
  return is_complex<T> ? __builtin_elementwise_sqrt(largest[0]) : largest[0];
}

#define K(name, T, family)                                                                                  \
  NUQ_PROCESSOR_CLONES double name##_columns(const elements<T>& matrix) { return largest_column(matrix); }  \
  NUQ_PROCESSOR_CLONES double name##_rows(const elements<T>& matrix) { return largest_row(matrix); }        \
  NUQ_PROCESSOR_CLONES double name##_largest(const elements<T>& matrix) { return largest_element(matrix); } \
  NUQ_PROCESSOR_CLONES double name##_squares(const elements<T>& matrix) { return all_squares(matrix); }
K(s, float, )
K(d, double, )
K(c, cfloat, )
K(z, cdouble, )
#undef K

template <auto* largest, auto* columns, auto* rows, auto* squares, auto* archive, class T>
real_of<T> lange(letter norm, ints m, ints n, const T* a, ints lda, real_of<T>* work, int) {
  constexpr double unknown = -1;
  constexpr index_t small = 8;  // the archive has the sums of such rows sooner
  const elements<T> matrix{*m, *n, a, *lda};
  const auto find = [&] {
    switch (upper(*norm)) {
      case 'M': return largest(matrix);
      case 'O':
      case upper('1'): return columns(matrix);
      case 'I': return std::max(*m, *n) > small || is_complex<T> ? rows(matrix) : unknown;
      case 'F':
      case 'E': return std::sqrt(squares(matrix));
    }
    return unknown;
  };
  const double found = find();
  // In double precision squares may have left the range.
  const bool has_squares = is_complex<T> || upper(*norm) == 'F' || upper(*norm) == 'E';
  const bool is_sound = sizeof(real_of<T>) == sizeof(float) || !has_squares ? !(found < 0) : found > 1e-140 && found < 1e150;
  return is_sound ? static_cast<real_of<T>>(found) : archive(norm, m, n, a, lda, work, 1);
}

const kernel_rows table = {
    NUQ_KERNEL(nuq_lapack_ps_xslange, (lange<s_largest, s_columns, s_rows, s_squares, nuq_lapack_ref_slange, float>)),
    NUQ_KERNEL(nuq_lapack_ps_xdlange, (lange<d_largest, d_columns, d_rows, d_squares, nuq_lapack_ref_dlange, double>)),
    NUQ_KERNEL(nuq_lapack_ps_xclange, (lange<c_largest, c_columns, c_rows, c_squares, nuq_lapack_ref_clange, cfloat>)),
    NUQ_KERNEL(nuq_lapack_ps_xzlange, (lange<z_largest, z_columns, z_rows, z_squares, nuq_lapack_ref_zlange, cdouble>)),
};

}  // namespace
}  // namespace nuq
