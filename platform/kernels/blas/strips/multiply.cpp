// The tile of C in the registers, and the loops over the tiles of a block.

#include <algorithm>
#include <utility>

#include "platform/core/services.h"
#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/blas/strips/strips.hpp"
#include "threading/processor.hpp"

// Vectors are returned by inlined functions only, so that no calling convention is concerned.
#pragma GCC diagnostic ignored "-Wpsabi"

namespace nuq {
namespace {

template <class R, int bytes>
struct vector_of {
  typedef R type __attribute__((vector_size(bytes)));
  typedef R in_memory __attribute__((vector_size(bytes), aligned(sizeof(R)), may_alias));
};

// Pairs hold a real and an imaginary part. times_i((x, y)) = (-y, x)
template <class V, std::size_t... lane>
NUQ_INLINE_IN_CLONES V swapped(V v, std::index_sequence<lane...>) {
  return __builtin_shufflevector(v, v, (lane ^ 1)...);
}
template <class V, std::size_t... lane>
NUQ_INLINE_IN_CLONES V signs(std::index_sequence<lane...>) {
  return V{(lane % 2 ? 1.0f : -1.0f)...};
}

// A tile of `vectors` times `columns` sums. The columns of complex numbers are pairs: A by the real part and by the imaginary
// part of an element of B, which are put together at the end.
template <class T, int bytes, int vectors, int columns>
struct tile {
  using R = real_of<T>;
  using V = typename vector_of<R, bytes>::type;
  using stored = typename vector_of<R, bytes>::in_memory;
  static constexpr int width = bytes / sizeof(R), parts = is_complex<T> ? 2 : 1;
  using each_lane = std::make_index_sequence<width>;

  NUQ_INLINE_IN_CLONES static V times(V v, T factor) {
    if constexpr (is_complex<T>)
      return v * factor.real() + swapped(v, each_lane()) * signs<V>(each_lane()) * factor.imag();
    else
      return v * factor;
  }

  NUQ_INLINE_IN_CLONES static V added(const strip_product<T>& p, V sum, V old) {
    return sum + (p.beta == T{1} ? old : times(old, p.beta));
  }

  NUQ_INLINE_IN_CLONES static void store(const strip_product<T>& p, V sum, R* c, index_t length) {
    if (p.alpha != T{1}) sum = times(sum, p.alpha);
    if (length >= width) {
      stored* to = reinterpret_cast<stored*>(c);
      *to = p.beta == T{} ? sum : added(p, sum, *to);
      return;
    }
    V old{};
    if (p.beta != T{}) {
      for (index_t i = 0; i < length; ++i) old[i] = c[i];
      sum = added(p, sum, old);
    }
    for (index_t i = 0; i < length; ++i) c[i] = sum[i];
  }

  // `a` and `b` are the first elements of the strips, `rows` and `used_columns` what C has of the tile.
  NUQ_INLINE_IN_CLONES static void multiply(const strip_product<T>& p, const T* a, const T* b, T* c, index_t rows,
                                            index_t used_columns) {
    const R *from_a = reinterpret_cast<const R*>(a), *from_b = reinterpret_cast<const R*>(b);
    const index_t step_a = p.a.depth_step * parts, step_b = p.b.depth_step * parts;
    for (int j = 0; j < columns / parts; ++j)
      for (int v = 0; v < vectors; ++v)
        __builtin_prefetch(c + std::min<index_t>(j, used_columns - 1) * p.ldc + v * width / parts);
    const bool in_place = p.a.depth_step != strip_rows<T>;
    const index_t next_strip = p.a.distance * parts;
    V sums[vectors][columns] = {};
    for (index_t l = 0; l < p.depth; ++l) {
      V column[vectors];
      for (int v = 0; v < vectors; ++v) column[v] = reinterpret_cast<const stored*>(from_a)[v];
      // A strip that lies in a matrix is a few numbers from each of many pages, which no processor foresees.
      for (int line = 0; in_place && line < vectors * bytes; line += 64)
        __builtin_prefetch(from_a + next_strip + line / sizeof(R), 0, 2);
      for (int j = 0; j < columns; ++j)
        for (int v = 0; v < vectors; ++v) sums[v][j] += column[v] * from_b[j];
      from_a += step_a;
      from_b += step_b;
    }
    // The sums stay in registers only while every index into them is a constant.
    V results[columns / parts][vectors];
    for (int j = 0; j < columns / parts; ++j)
      for (int v = 0; v < vectors; ++v) {
        results[j][v] = sums[v][parts * j];
        if constexpr (is_complex<T>) results[j][v] += swapped(sums[v][2 * j + 1], each_lane()) * signs<V>(each_lane());
      }
    for (index_t j = 0; j < used_columns; ++j)
      for (int v = 0; v < vectors; ++v)
        store(p, results[j][v], reinterpret_cast<R*>(c + j * p.ldc) + v * width, rows * parts - v * width);
  }
};

template <class T, int bytes, int columns>
NUQ_INLINE_IN_CLONES void multiply_rows(const strip_product<T>& p, const T* a, const T* b, T* c, index_t rows, index_t used) {
  constexpr index_t width = bytes / sizeof(T);
  for (; rows > 2 * width; rows -= 3 * width, a += 3 * width, c += 3 * width) {
    tile<T, bytes, 3, columns>::multiply(p, a, b, c, std::min(rows, 3 * width), used);
  }
  if (rows > width)
    tile<T, bytes, 2, columns>::multiply(p, a, b, c, rows, used);
  else if (rows > width / 2)
    tile<T, bytes, 1, columns>::multiply(p, a, b, c, rows, used);
  else if (rows > 0)
    tile<T, bytes / 2, 1, columns>::multiply(p, a, b, c, rows, used);
}

// One strip of B stays in the first cache while the strips of A pass, and these in the second while all of B does.
template <class T, int bytes, int most_columns>
NUQ_INLINE_IN_CLONES void multiply_all(const strip_product<T>& p) {
  constexpr index_t parts = is_complex<T> ? 2 : 1, at_once = most_columns / parts;
  const index_t strips_at_once = 384 * 1024 / (strip_rows<T> * sizeof(T) * std::clamp<index_t>(p.depth, 1, 2 * 1024));
  for (index_t start = 0; start < p.rows; start += strips_at_once * strip_rows<T>) {
    const index_t end = std::min(start + strips_at_once * strip_rows<T>, p.rows);
    for (index_t j = 0; j < p.columns; j += at_once) {
      const index_t columns = std::min(at_once, p.columns - j);
      const T* b = p.b.first + j / strip_columns<T> * p.b.distance + j % strip_columns<T>;
      const T* a = p.a.first + start / strip_rows<T> * p.a.distance;
      for (index_t i = start; i < end; i += strip_rows<T>, a += p.a.distance) {
        const index_t rows = std::min(strip_rows<T>, end - i);
        T* c = p.c + i + j * p.ldc;
        if (columns * parts > most_columns / 2)
          multiply_rows<T, bytes, most_columns>(p, a, b, c, rows, columns);
        else
          multiply_rows<T, bytes, most_columns / 2>(p, a, b, c, rows, columns);
      }
    }
  }
}

// The tile's shape follows the number and width of the processor's registers, so that each kind has a function of its own.
template <class T>
[[gnu::target("arch=x86-64-v4"), clang::min_vector_width(512)]] void multiply_512(const strip_product<T>& p) {
  multiply_all<T, 64, 8>(p);
}
template <class T>
[[gnu::target("arch=x86-64-v3")]] void multiply_256(const strip_product<T>& p) {
  multiply_all<T, 32, 4>(p);
}

template <class T>
void multiply_here(const strip_product<T>& p) {
  (has_wide_strips() ? multiply_512<T> : multiply_256<T>)(p);
}

}  // namespace

void multiply_strips(const strip_product<float>& product) { multiply_here(product); }
void multiply_strips(const strip_product<double>& product) { multiply_here(product); }
void multiply_strips(const strip_product<cfloat>& product) { multiply_here(product); }
void multiply_strips(const strip_product<cdouble>& product) { multiply_here(product); }

}  // namespace nuq
