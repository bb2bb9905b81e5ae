#pragma once

#include <algorithm>

#include "platform/kernels/blas/products.hpp"
#include "platform/kernels/blas/strips/strips.hpp"
#include "threading/work_array.hpp"

// Products in blocks that stay in the caches while they are needed.
namespace nuq {

// Half of the first cache holds a strip of B as deep as this.
template <class T>
inline constexpr index_t strip_depth = 16384 / (strip_columns<T> * sizeof(T));

// The first `count` rows of op(A), or columns of op(B), and their first `depth` elements.
template <class T>
lanes<T> rows_of_a(const factor<T>& a, index_t count, index_t depth) {
  if (a.trans == 'N') return {a.base, 1, a.ld, count, depth, false};
  return {a.base, a.ld, 1, count, depth, a.trans == 'C'};
}
template <class T>
lanes<T> columns_of_b(const factor<T>& b, index_t count, index_t depth) {
  if (b.trans == 'N') return {b.base, b.ld, 1, count, depth, false};
  return {b.base, 1, b.ld, count, depth, b.trans == 'C'};
}

// C := alpha * A * op(B) + beta * C for an A that lies in strips. B's columns are put into strips on the way: many at a time
// or, without memory for them, one strip after the other.
template <class T>
void multiply_strips_of_a(index_t m, index_t n, index_t depth, T alpha, const strips<T>& a, const factor<T>& b, T beta, T* c,
                          index_t ldc) {
  constexpr index_t wide = strip_columns<T>, most_at_once = 1024 * 1024 / (strip_depth<T> * sizeof(T));
  const index_t whole = std::min(most_at_once, (n + wide - 1) / wide * wide);
  const work_array<T> memory = depth > strip_depth<T> || n > wide ? make_work<T>(whole * depth, 4096) : nullptr;
  T one_strip[wide * strip_depth<T>];
  T* const packed = memory ? memory.get() : one_strip;
  const index_t at_once = memory ? whole : wide;
  const index_t steps = memory ? depth : strip_depth<T>;
  for (index_t j = 0; j < n; j += at_once) {
    const index_t columns = std::min(at_once, n - j);
    for (index_t l = 0; l < depth; l += steps) {
      const index_t length = std::min(steps, depth - l);
      const factor<T> from{b.at_column(j) + l * (b.trans == 'N' ? 1 : b.ld), b.ld, b.trans};
      pack_strips(columns_of_b(from, columns, length), T{1}, wide, packed, wide * length);
      multiply_strips(strip_product<T>{m,
                                       columns,
                                       length,
                                       alpha,
                                       {a.first + l * a.depth_step, a.distance, a.depth_step},
                                       {packed, wide * length, wide},
                                       l == 0 ? beta : T{1},
                                       c + j * ldc,
                                       ldc});
    }
  }
}

}  // namespace nuq
