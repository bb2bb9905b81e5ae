// Norms of matrices in single precision. The archive adds up in single precision too, which long rows and columns don't bear;
// in double nothing is lost, and no square leaves the range.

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

NUQ_INLINE_IN_CLONES double square(const float* x, index_t i) { return double{x[i]} * x[i]; }
NUQ_INLINE_IN_CLONES double square(const cfloat* x, index_t i) {
  const float* const parts = reinterpret_cast<const float*>(x + i);
  return double{parts[0]} * parts[0] + double{parts[1]} * parts[1];
}
NUQ_INLINE_IN_CLONES double size(const float* x, index_t i) { return __builtin_fabs(double{x[i]}); }
NUQ_INLINE_IN_CLONES double size(const cfloat* x, index_t i) { return __builtin_elementwise_sqrt(square(x, i)); }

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

// Rows are added up in single precision, but only some columns at a time.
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
      float part[rows_together];
      for (index_t i = 0; i < rows; ++i) part[i] = 0;
      for (index_t j = first; j < end; ++j) {
        const T* const column = m.a + start + j * m.lda;
        for (index_t i = 0; i < rows; ++i) part[i] += static_cast<float>(size(column, i));
      }
      for (index_t i = 0; i < rows; ++i) sums[i] += part[i];
    }
    for (index_t i = 0; i < rows; ++i) largest = larger(sums[i], largest);
  }
  return largest;
}

template <class T>
NUQ_INLINE_IN_CLONES double all_squares(const elements<T>& m) {
  double sum = 0;
  for (index_t j = 0; j < m.columns; ++j)
    sum += sum_of_column(m.a + j * m.lda, m.rows, [](const T* x, index_t i) { return square(x, i); });
  return sum;
}

#define K(name, T, family)                                                                                 \
  NUQ_PROCESSOR_CLONES double name##_columns(const elements<T>& matrix) { return largest_column(matrix); } \
  NUQ_PROCESSOR_CLONES double name##_rows(const elements<T>& matrix) { return largest_row(matrix); }       \
  NUQ_PROCESSOR_CLONES double name##_squares(const elements<T>& matrix) { return all_squares(matrix); }
K(s, float, )
K(c, cfloat, )
#undef K

template <auto* columns, auto* rows, auto* squares, auto* archive, class T>
float lange(letter norm, ints m, ints n, const T* a, ints lda, float* work, int) {
  constexpr index_t few_columns = 16;  // which the archive adds up as well
  const elements<T> matrix{*m, *n, a, *lda};
  switch (upper(*norm)) {
    case 'O':
    case upper('1'): return static_cast<float>(columns(matrix));
    case 'I':
      if (*n <= few_columns) break;
      return static_cast<float>(rows(matrix));
    case 'F':
    case 'E': return static_cast<float>(std::sqrt(squares(matrix)));
  }
  return archive(norm, m, n, a, lda, work, 1);
}

const kernel_rows table = {
    NUQ_KERNEL(nuq_lapack_ps_xslange, (lange<s_columns, s_rows, s_squares, nuq_lapack_ref_slange, float>)),
    NUQ_KERNEL(nuq_lapack_ps_xclange, (lange<c_columns, c_rows, c_squares, nuq_lapack_ref_clange, cfloat>)),
};

}  // namespace
}  // namespace nuq
