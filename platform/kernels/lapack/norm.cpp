// Norms of matrices, whose elements are added up in vectors. For those in single precision sums are double: long rows and
// columns need it, and no square leaves the range. Where that has happened in double precision, elements are scaled.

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

// What elements are multiplied by, a power of 2, or nothing.
struct unscaled {};
// Lets square and size write x * scale for both kinds of scale. With unscaled the product is x
// itself, so no multiplication is done.
NUQ_INLINE_IN_CLONES double operator*(double x, unscaled) { return x; }

template <class T, class Scale>
struct elements {
  index_t rows;
  index_t columns;
  const T* a;
  index_t lda;
  Scale scale;
};

// Each part is widened to double and scaled before it is squared. Scaling afterwards would be too
// late: 1e-200 squared is already 0.
template <class T, class Scale>
NUQ_INLINE_IN_CLONES double square(const T* x, index_t i, Scale scale) {
  const auto* const parts = reinterpret_cast<const real_of<T>*>(x + i);
  const double re = double{parts[0]} * scale;
  if constexpr (is_complex<T>) {
    const double im = double{parts[1]} * scale;
    return re * re + im * im;
  }
  return re * re;
}
// For complex elements the squares can leave the range though the size itself is within it; lange
// looks for that in its result.
template <class T, class Scale>
NUQ_INLINE_IN_CLONES double size(const T* x, index_t i, Scale scale) {
  if constexpr (is_complex<T>) return __builtin_elementwise_sqrt(square(x, i, scale));
  return __builtin_fabs(double{*reinterpret_cast<const real_of<T>*>(x + i)} * scale);
}

// A NaN is larger than all numbers.
NUQ_INLINE_IN_CLONES double larger(double a, double b) { return a > b || a != a ? a : b; }

// Sixteen independent sums can share vectors, where one running sum would make each addition wait
// for the last. With 35 rows, two rounds take rows 0 to 31, and rows 32 to 34 go to sums[0].
template <class T, class Term>
NUQ_INLINE_IN_CLONES double sum_of_column(const T* column, index_t rows, const Term& term) {
  constexpr index_t together = 16;
  double sums[together] = {};
  index_t i = 0;
  for (; i + together <= rows; i += together)
    for (index_t l = 0; l < together; ++l) sums[l] += term(column, i + l);
  for (; i < rows; ++i) sums[0] += term(column, i);
  // The upper half is added to the lower one, with 8, 4, 2 and then 1 additions, until sums[0] has
  // everything.
  for (index_t half = together / 2; half > 0; half /= 2)
    for (index_t l = 0; l < half; ++l) sums[l] += sums[l + half];
  return sums[0];
}

// An empty matrix gives 0. Once largest is a NaN it stays one, since no later sum compares as
// larger.
template <class T, class Scale>
NUQ_INLINE_IN_CLONES double largest_column(const elements<T, Scale>& m) {
  double largest = 0;
  for (index_t j = 0; j < m.columns; ++j)
    largest =
        larger(sum_of_column(m.a + j * m.lda, m.rows, [&](const T* x, index_t i) { return size(x, i, m.scale); }), largest);
  return largest;
}

// Rows are added up in the matrix's own precision, but only some columns at a time.
template <class T, class Scale>
NUQ_INLINE_IN_CLONES double largest_row(const elements<T, Scale>& m) {
  constexpr index_t rows_together = 1024, columns_together = 1024;
  double largest = 0;
  for (index_t start = 0; start < m.rows; start += rows_together) {
    // Strips keep the two arrays at a fixed size on the stack: 2500 rows make strips of 1024, 1024
    // and 452.
    const index_t rows = std::min(rows_together, m.rows - start);
    double sums[rows_together];
    for (index_t i = 0; i < rows; ++i) sums[i] = 0;
    for (index_t first = 0; first < m.columns; first += columns_together) {
      const index_t end = std::min(first + columns_together, m.columns);
      real_of<T> part[rows_together];
      for (index_t i = 0; i < rows; ++i) part[i] = 0;
      for (index_t j = first; j < end; ++j) {
        const T* const column = m.a + start + j * m.lda;
        for (index_t i = 0; i < rows; ++i) part[i] += static_cast<real_of<T>>(size(column, i, m.scale));
      }
      // At most 1024 elements of a row are added in single precision before they reach the double
      // sums, which limits the rounding errors that pile up.
      for (index_t i = 0; i < rows; ++i) sums[i] += part[i];
    }
    for (index_t i = 0; i < rows; ++i) largest = larger(sums[i], largest);
  }
  return largest;
}

template <class T, class Scale>
NUQ_INLINE_IN_CLONES double all_squares(const elements<T, Scale>& m) {
  constexpr index_t parts = is_complex<T> ? 2 : 1;
  double sum = 0;
  for (index_t j = 0; j < m.columns; ++j) {
    // The square of a complex size is the sum of the squares of its parts, so a column of n
    // complex elements is read as 2n reals.
    const auto* const column = reinterpret_cast<const real_of<T>*>(m.a + j * m.lda);
    sum += sum_of_column(column, parts * m.rows, [&](const real_of<T>* x, index_t i) { return square(x, i, m.scale); });
  }
  return sum;
}

template <class T, class Scale>
NUQ_INLINE_IN_CLONES double largest_element(const elements<T, Scale>& m) {
  constexpr index_t together = 16;
  double largest[together] = {};
  for (index_t j = 0; j < m.columns; ++j) {
    const T* const column = m.a + j * m.lda;
    // Complex elements are compared by their squares, which saves a root for each: 3 + 4i counts
    // as 25, and the one root at the end gives 5.
    const auto value = [=, scale = m.scale](index_t i) {
      return is_complex<T> ? square(column, i, scale) : size(column, i, scale);
    };
    index_t i = 0;
    for (; i + together <= m.rows; i += together)
      for (index_t l = 0; l < together; ++l) largest[l] = larger(value(i + l), largest[l]);
    for (; i < m.rows; ++i) largest[0] = larger(value(i), largest[0]);
  }
  for (index_t l = 1; l < together; ++l) largest[0] = larger(largest[l], largest[0]);
  return is_complex<T> ? __builtin_elementwise_sqrt(largest[0]) : largest[0];
}

#define NUQ_NORMS(T, Scale)                                                                                   \
  NUQ_PROCESSOR_CLONES double by_columns(const elements<T, Scale>& matrix) { return largest_column(matrix); } \
  NUQ_PROCESSOR_CLONES double by_rows(const elements<T, Scale>& matrix) { return largest_row(matrix); }       \
  NUQ_PROCESSOR_CLONES double largest(const elements<T, Scale>& matrix) { return largest_element(matrix); }   \
  NUQ_PROCESSOR_CLONES double squares(const elements<T, Scale>& matrix) { return all_squares(matrix); }
// Single precision has no scaled variants because lange rescales only where the reals are double.
NUQ_NORMS(float, unscaled)
NUQ_NORMS(double, unscaled)
NUQ_NORMS(cfloat, unscaled)
NUQ_NORMS(cdouble, unscaled)
NUQ_NORMS(double, double)
NUQ_NORMS(cdouble, double)

constexpr double unknown = -1;

// Expects the letter as upper leaves it. A norm is never negative, so unknown can't be mistaken
// for one.
template <class T, class Scale>
double norm_of(char norm, const elements<T, Scale>& matrix) {
  constexpr index_t small = 8;  // the archive has the sums of such rows sooner
  switch (norm) {
    case 'M': return largest(matrix);
    case 'O':
    // The letter has been through upper, so the digit in this label has to go through it as well.
    case upper('1'): return by_columns(matrix);
    // Real matrices of at most 8 by 8 are left to the archive; 9 by 1 is already done here.
    case 'I': return std::max(matrix.rows, matrix.columns) > small || is_complex<T> ? by_rows(matrix) : unknown;
    case 'F':
    case 'E': return std::sqrt(squares(matrix));
  }
  return unknown;
}

template <auto* archive, class T>
real_of<T> lange(letter letter_of_norm, ints m, ints n, const T* a, ints lda, real_of<T>* work, int) {
  const char norm = upper(*letter_of_norm);
  const double found = norm_of(norm, elements<T, unscaled>{*m, *n, a, *lda, {}});
  // A NaN isn't less than 0, so it doesn't go to the archive but is returned as the norm.
  if (found < 0) return archive(letter_of_norm, m, n, a, lda, work, 1);
  if constexpr (std::is_same_v<real_of<T>, double>) {
    const bool has_squares = is_complex<T> || norm == 'F' || norm == 'E';
    // At these limits the squares are near 1e-280 and 1e300, close to the ends of double's range.
    // A result of 0 or infinity is caught too, as it may come from squares that left the range; a
    // NaN fails both comparisons and is kept.
    if (has_squares && (found < 1e-140 || found > 1e150)) {
      // An element of 1e-200 first gives 0; times 2^600 it is about 4e-20, whose square is in
      // range, and the division brings the root back to 1e-200. This second call can't return
      // unknown, since real row sums never get here.
      const double scale = found < 1 ? 0x1p600 : 0x1p-600;
      return norm_of(norm, elements<T, double>{*m, *n, a, *lda, scale}) / scale;
    }
  }
  return static_cast<real_of<T>>(found);
}

const kernel_rows table = {
    NUQ_KERNEL(nuq_lapack_ps_xslange, (lange<nuq_lapack_ref_slange, float>)),
    NUQ_KERNEL(nuq_lapack_ps_xdlange, (lange<nuq_lapack_ref_dlange, double>)),
    NUQ_KERNEL(nuq_lapack_ps_xclange, (lange<nuq_lapack_ref_clange, cfloat>)),
    NUQ_KERNEL(nuq_lapack_ps_xzlange, (lange<nuq_lapack_ref_zlange, cdouble>)),
};

}  // namespace
}  // namespace nuq
