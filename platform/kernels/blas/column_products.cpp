#include "platform/kernels/blas/column_products.hpp"

#include <algorithm>
#include <utility>

#include "blas/slices.hpp"
#include "blas/times.hpp"
#include "platform/kernels/blas/short_vectors.hpp"

namespace nuq {
namespace {

template <class R, int count>
using vector = typename group<R, count>::type;

// Some columns of A with some of B: enough sums to hide the time that an addition takes, and few enough to stay in registers.
template <class T, int bytes, int from_a, int from_b>
struct tile {
  using R = real_of<T>;
  static constexpr int width = bytes / sizeof(R), parts = parts_of<T>;
  using V = vector<R, width>;
  using lanes = std::make_index_sequence<width>;

  // Of complex numbers, which are pairs, `crossed` has the products of real parts with imaginary ones.
  V straight[from_a][from_b] = {}, crossed[from_a][from_b] = {};

  template <class Load>
  NUQ_INLINE_IN_CLONES void add(const R* const (&a)[from_a], const R* const (&b)[from_b], const Load& load) {
    V x[from_a];
    for (int r = 0; r < from_a; ++r) x[r] = load(a[r]);
    for (int s = 0; s < from_b; ++s) {
      const V y = load(b[s]);
      for (int r = 0; r < from_a; ++r) straight[r][s] += x[r] * y;
      if constexpr (is_complex<T>) {
        const V turned = exchanged<width>(y);
        for (int r = 0; r < from_a; ++r) crossed[r][s] += x[r] * turned;
      }
    }
  }

  NUQ_INLINE_IN_CLONES T sum(int r, int s, bool conjugated) const {
    const two<R> same = add_up<R, width>(straight[r][s]);
    if constexpr (is_complex<T>) {
      const two<R> sum = complex_sum(same, add_up<R, width>(crossed[r][s]), conjugated);
      return T(sum.real, sum.imaginary);
    } else {
      return same.real + same.imaginary;
    }
  }
};

// Missing columns are replaced by the last, whose results aren't stored twice.
template <class T, int count>
NUQ_INLINE_IN_CLONES void find(const T* first, index_t ld, index_t start, index_t end, const real_of<T>* (&columns)[count]) {
  for (index_t i = 0; i < count; ++i) {
    columns[i] = reinterpret_cast<const real_of<T>*>(first + std::min(start + i, end - 1) * ld);
  }
}

// All bits of the last `count` lanes.
template <class R, int width, std::size_t... lane>
NUQ_INLINE_IN_CLONES auto last_lanes(index_t count, std::index_sequence<lane...>) {
  using whole = std::conditional_t<sizeof(R) == 4, std::int32_t, std::int64_t>;
  return vector<whole, width>{lane...} >= static_cast<whole>(width - count);
}

template <class T, int bytes, int from_a, int from_b>
NUQ_INLINE_IN_CLONES void multiply_tile(const column_products<T>& p, index_t i, index_t j) {
  using sums = tile<T, bytes, from_a, from_b>;
  using V = typename sums::V;
  using R = real_of<T>;
  constexpr index_t width = sums::width;
  const R *a[from_a], *b[from_b];
  find(p.a, p.lda, i, p.columns_a, a);
  find(p.b, p.ldb, j, p.columns_b, b);
  sums all;
  const index_t length = p.depth * sums::parts;
  index_t l = 0;
  for (; l + width <= length; l += width) {
    all.add(a, b, [&](const R* x) __attribute__((always_inline)) { return place<width>{l}.load(x); });
  }
  if (l < length) {
    // The last numbers fill a register together with some that have been added, and that are replaced by zeros.
    const auto counts = last_lanes<R, width>(length - l, typename sums::lanes());
    all.add(a, b, [&](const R* x) __attribute__((always_inline)) {
      return (V)((decltype(counts))place<width>{length - width}.load(x) & counts);
    });
  }
  // The sums stay in registers only while every index into them is a constant.
  T results[from_b][from_a];
  for (int s = 0; s < from_b; ++s)
    for (int r = 0; r < from_a; ++r) results[s][r] = all.sum(r, s, p.conjugated);
  for (index_t s = 0; s < std::min<index_t>(from_b, p.columns_b - j); ++s)
    for (index_t r = 0; r < std::min<index_t>(from_a, p.columns_a - i); ++r) {
      T& c = p.c[i + r + (j + s) * p.ldc];
      // One isn't multiplied by: that would make NaN of the parts beside an infinite one.
      const T sum = p.alpha == T{1} ? results[s][r] : times(p.alpha, results[s][r]);
      c = p.beta == T{} ? sum : p.beta == T{1} ? sum + c : sum + times(p.beta, c);
    }
}

// Each slice of the columns passes while all of it stays in the second cache. The first keeps those of the factor that has
// fewer.
template <class T, int bytes, int from_a, int from_b>
NUQ_INLINE_IN_CLONES void multiply_all(column_products<T> p) {
  const index_t depth = p.depth, slice = block_length(depth, 16 * 1024 / sizeof(T), 64);
  for (index_t l = 0; l < depth; l += slice, p.a += slice, p.b += slice, p.beta = 1) {
    p.depth = std::min(slice, depth - l);
    const auto multiply = [&](index_t i, index_t j) __attribute__((always_inline)) {
      const bool counts = !p.only || (*p.only == triangle::lower ? i + from_a > j : i < j + from_b);
      if (counts) multiply_tile<T, bytes, from_a, from_b>(p, i, j);
    };
    if (p.columns_a > p.columns_b) {
      for (index_t i = 0; i < p.columns_a; i += from_a)
        for (index_t j = 0; j < p.columns_b; j += from_b) multiply(i, j);
    } else {
      for (index_t j = 0; j < p.columns_b; j += from_b)
        for (index_t i = 0; i < p.columns_a; i += from_a) multiply(i, j);
    }
  }
}

// The tile's shape follows the number and width of the processor's registers, so that each kind has a function of its own.
template <class T>
[[gnu::target("arch=x86-64-v4"), clang::min_vector_width(512)]] void multiply_512(const column_products<T>& p) {
  multiply_all<T, 64, 4, is_complex<T> ? 2 : 4>(p);
}
template <class T>
[[gnu::target("arch=x86-64-v3")]] void multiply_256(const column_products<T>& p) {
  multiply_all<T, 32, is_complex<T> ? 2 : 3, is_complex<T> ? 2 : 4>(p);
}

template <class T>
void multiply_here(const column_products<T>& p) {
  (has_wide_strips() ? multiply_512<T> : multiply_256<T>)(p);
}

}  // namespace

void multiply_columns(const column_products<float>& products) { multiply_here(products); }
void multiply_columns(const column_products<double>& products) { multiply_here(products); }
void multiply_columns(const column_products<cfloat>& products) { multiply_here(products); }
void multiply_columns(const column_products<cdouble>& products) { multiply_here(products); }

}  // namespace nuq
