/*
 * Multiplies small real matrices in 512-bit registers, reading A and B where they stand. The rows
 * of C are split over one or two masked vectors and its columns into groups of at most 8. For each
 * group the sums run over the whole depth in registers before C is touched, and alpha and beta
 * come in only then.
 */
#include "platform/kernels/blas/tiny_product.hpp"

#include <immintrin.h>

#include <algorithm>

// A function marked always_inline can only be inlined where the caller's target has its features,
// so the entry points carry the same target as the helpers.
#define NUQ_WIDE [[gnu::target("arch=x86-64-v4"), clang::min_vector_width(512)]]
#define NUQ_INLINE_WIDE [[gnu::target("arch=x86-64-v4"), gnu::always_inline]] inline

namespace nuq {
namespace {

// A column that fills one vector, of which `rows` stand in memory.
template <class T>
struct column {
  typedef T vector __attribute__((vector_size(64)));
  static constexpr index_t width = 64 / sizeof(T);
  unsigned rows;
  // One bit per row: 5 rows give 0b11111, and 0 rows give an empty mask, with which nothing is
  // read or written. The count must not exceed width.
  explicit column(index_t count) : rows((1u << count) - 1) {}
  NUQ_INLINE_WIDE vector load(const T* from) const {
    if constexpr (sizeof(T) == 4)
      return _mm512_maskz_loadu_ps(rows, from);
    else
      return _mm512_maskz_loadu_pd(rows, from);
  }
  NUQ_INLINE_WIDE void store(T* to, vector v) const {
    if constexpr (sizeof(T) == 4)
      _mm512_mask_storeu_ps(to, rows, v);
    else
      _mm512_mask_storeu_pd(to, rows, v);
  }
};

template <class T>
struct factors {
  index_t depth;
  T alpha;
  const T* a;
  index_t lda;
  const T* b;
  index_t ldb;
  T beta;
  T* c;
  index_t ldc;
};

// `columns` columns of C, whose sums stay in registers. The rows fill one vector, or two.
template <int columns, int vectors, class T>
NUQ_INLINE_WIDE void multiply_columns(const factors<T>& p, const column<T> (&parts)[2]) {
  using vector = typename column<T>::vector;
  vector sums[columns][vectors] = {};
  for (index_t l = 0; l < p.depth; ++l) {
    for (int v = 0; v < vectors; ++v) {
      const vector a = parts[v].load(p.a + l * p.lda + v * column<T>::width);
      for (int j = 0; j < columns; ++j) sums[j][v] += a * p.b[l + j * p.ldb];
    }
  }
  for (int j = 0; j < columns; ++j) {
    for (int v = 0; v < vectors; ++v) {
      T* const c = p.c + j * p.ldc + v * column<T>::width;
      vector result = p.alpha * sums[j][v];
      // With beta zero C isn't read, so a NaN or infinity left in it can't reach the result.
      if (p.beta != 0) result += p.beta * parts[v].load(c);
      parts[v].store(c, result);
    }
  }
}

// Goes on to the columns behind those that it has done.
template <int columns, int vectors, class T>
NUQ_INLINE_WIDE void multiply_next(factors<T>& p, const column<T> (&parts)[2], index_t& left) {
  multiply_columns<columns, vectors>(p, parts);
  p.b += columns * p.ldb;
  p.c += columns * p.ldc;
  left -= columns;
}

template <int vectors, class T>
NUQ_INLINE_WIDE void multiply_all(index_t n, factors<T> p, const column<T> (&parts)[2]) {
  // Either way at most 8 vectors of sums are live: 8 columns of one vector or 4 of two. With one
  // vector, 15 columns go as 8, 4, 2 and 1.
  constexpr int most = 8 / vectors;
  while (n >= most) multiply_next<most, vectors>(p, parts, n);
  if (most > 4 && n >= 4) multiply_next<4, vectors>(p, parts, n);
  if (n >= 2) multiply_next<2, vectors>(p, parts, n);
  if (n >= 1) multiply_next<1, vectors>(p, parts, n);
}

template <class T>
NUQ_INLINE_WIDE void multiply(index_t m, index_t n, const factors<T>& p) {
  constexpr index_t width = column<T>::width;
  // 11 rows of doubles become parts of 8 and 3. Rows beyond two vectors, 16 for doubles, have no
  // place in the masks.
  const column<T> parts[2] = {column<T>(std::min(m, width)), column<T>(std::max<index_t>(m - width, 0))};
  m > width ? multiply_all<2>(n, p, parts) : multiply_all<1>(n, p, parts);
}

}  // namespace

NUQ_WIDE void multiply_tiny(index_t m, index_t n, index_t k, float alpha, const float* a, index_t lda, const float* b,
                            index_t ldb, float beta, float* c, index_t ldc) {
  multiply<float>(m, n, {k, alpha, a, lda, b, ldb, beta, c, ldc});
}
NUQ_WIDE void multiply_tiny(index_t m, index_t n, index_t k, double alpha, const double* a, index_t lda, const double* b,
                            index_t ldb, double beta, double* c, index_t ldc) {
  multiply<double>(m, n, {k, alpha, a, lda, b, ldb, beta, c, ldc});
}

}  // namespace nuq
