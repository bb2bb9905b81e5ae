#include "platform/kernels/blas/tiny_product.hpp"

#include <immintrin.h>

#include <algorithm>

#define NUQ_WIDE [[gnu::target("arch=x86-64-v4"), clang::min_vector_width(512)]]
#define NUQ_INLINE_WIDE [[gnu::target("arch=x86-64-v4"), gnu::always_inline]] inline

namespace nuq {
namespace {

// A column of 16 floats or of 8 doubles, of which `rows` stand in memory.
struct floats {
  using number = float;
  using vector = __m512;
  static constexpr index_t width = 16;
  __mmask16 rows;
  explicit floats(index_t count) : rows(static_cast<__mmask16>((1u << count) - 1)) {}
  NUQ_INLINE_WIDE vector load(const float* from) const { return _mm512_maskz_loadu_ps(rows, from); }
  NUQ_INLINE_WIDE void store(float* to, vector v) const { _mm512_mask_storeu_ps(to, rows, v); }
  NUQ_INLINE_WIDE static vector same(float x) { return _mm512_set1_ps(x); }
};
struct doubles {
  using number = double;
  using vector = __m512d;
  static constexpr index_t width = 8;
  __mmask8 rows;
  explicit doubles(index_t count) : rows(static_cast<__mmask8>((1u << count) - 1)) {}
  NUQ_INLINE_WIDE vector load(const double* from) const { return _mm512_maskz_loadu_pd(rows, from); }
  NUQ_INLINE_WIDE void store(double* to, vector v) const { _mm512_mask_storeu_pd(to, rows, v); }
  NUQ_INLINE_WIDE static vector same(double x) { return _mm512_set1_pd(x); }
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
template <class Lanes, int columns, int vectors>
NUQ_INLINE_WIDE void multiply_columns(const factors<typename Lanes::number>& p, const Lanes (&lanes)[2]) {
  using vector = typename Lanes::vector;
  vector sums[columns][vectors];
  for (auto& column : sums)
    for (vector& sum : column) sum = Lanes::same(0);
  for (index_t l = 0; l < p.depth; ++l) {
    for (int v = 0; v < vectors; ++v) {
      const vector a = lanes[v].load(p.a + l * p.lda + v * Lanes::width);
      for (int j = 0; j < columns; ++j) sums[j][v] += a * Lanes::same(p.b[l + j * p.ldb]);
    }
  }
  const vector alpha = Lanes::same(p.alpha), beta = Lanes::same(p.beta);
  for (int j = 0; j < columns; ++j) {
    for (int v = 0; v < vectors; ++v) {
      auto* const c = p.c + j * p.ldc + v * Lanes::width;
      vector result = alpha * sums[j][v];
      if (p.beta != 0) result += beta * lanes[v].load(c);
      lanes[v].store(c, result);
    }
  }
}

// Goes on to the columns behind those that it has done.
template <class Lanes, int columns, int vectors>
NUQ_INLINE_WIDE void multiply_next(factors<typename Lanes::number>& p, const Lanes (&lanes)[2], index_t& left) {
  multiply_columns<Lanes, columns, vectors>(p, lanes);
  p.b += columns * p.ldb;
  p.c += columns * p.ldc;
  left -= columns;
}

template <class Lanes, int vectors>
NUQ_INLINE_WIDE void multiply_all(index_t n, factors<typename Lanes::number> p, const Lanes (&lanes)[2]) {
  constexpr int most = 8 / vectors;
  while (n >= most) multiply_next<Lanes, most, vectors>(p, lanes, n);
  if (most > 4 && n >= 4) multiply_next<Lanes, 4, vectors>(p, lanes, n);
  if (n >= 2) multiply_next<Lanes, 2, vectors>(p, lanes, n);
  if (n >= 1) multiply_next<Lanes, 1, vectors>(p, lanes, n);
}

template <class Lanes>
NUQ_INLINE_WIDE void multiply(index_t m, index_t n, const factors<typename Lanes::number>& p) {
  const Lanes lanes[2] = {Lanes(std::min(m, Lanes::width)), Lanes(std::max<index_t>(m - Lanes::width, 0))};
  if (m > Lanes::width)
    multiply_all<Lanes, 2>(n, p, lanes);
  else
    multiply_all<Lanes, 1>(n, p, lanes);
}

}  // namespace

NUQ_WIDE void multiply_tiny(index_t m, index_t n, index_t k, float alpha, const float* a, index_t lda, const float* b,
                            index_t ldb, float beta, float* c, index_t ldc) {
  multiply<floats>(m, n, {k, alpha, a, lda, b, ldb, beta, c, ldc});
}
NUQ_WIDE void multiply_tiny(index_t m, index_t n, index_t k, double alpha, const double* a, index_t lda, const double* b,
                            index_t ldb, double beta, double* c, index_t ldc) {
  multiply<doubles>(m, n, {k, alpha, a, lda, b, ldb, beta, c, ldc});
}

}  // namespace nuq
