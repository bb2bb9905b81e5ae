#pragma once

#include <algorithm>

#include "blas/round_up.hpp"
#include "blas/slices.hpp"
#include "platform/kernels/blas/factor.hpp"
#include "platform/kernels/blas/strips/strips.hpp"
#include "threading/work_array.hpp"

// Products in blocks that stay in the caches while they are needed.
namespace nuq {

// Steps of the depth at a time: a strip of B stays in the first cache, and C is read and written less often than with fewer.
inline constexpr index_t strip_depth = 384;

constexpr index_t depth_of_block(index_t total) { return block_length(total, strip_depth, 8); }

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

struct all_elements {
  template <class T>
  void operator()(const strip_product<T>& block, index_t) const {
    multiply_strips(block);
  }
};

// C := alpha * A * op(B) + beta * C for an A that lies in strips. B's columns are put into strips on the way: many at a time
// or, without memory for them, one strip after the other. `multiply` gets blocks of columns, with the number of the first.
template <class T, class Multiply = all_elements>
void multiply_strips_of_a(index_t m, index_t n, index_t depth, T alpha, const strips<T>& a, const factor<T>& b, T beta, T* c,
                          index_t ldc, const Multiply& multiply = {}) {
  constexpr index_t wide = strip_columns<T>, most_at_once = 1024 * 1024 / (strip_depth * sizeof(T)) / wide * wide;
  const index_t whole = std::min(most_at_once, round_up(n, wide));
  const work_array<T> memory = depth > strip_depth || n > wide ? make_work<T>(whole * depth, 4096) : nullptr;
  T one_strip[wide * strip_depth];
  T* const packed = memory ? memory.get() : one_strip;
  const index_t at_once = memory ? whole : wide;
  const index_t steps = memory ? depth : strip_depth;
  for (index_t j = 0; j < n; j += at_once) {
    const index_t columns = std::min(at_once, n - j);
    for (index_t l = 0; l < depth; l += steps) {
      const index_t length = std::min(steps, depth - l);
      pack_strips(columns_of_b(b.from(l, j), columns, length), T{1}, wide, packed, wide * length);
      const strips<T> steps_of_a{a.first + l * a.depth_step, a.distance, a.depth_step};
      const strips<T> strips_of_b{packed, wide * length, wide};
      multiply(strip_product<T>{m, columns, length, alpha, steps_of_a, strips_of_b, l == 0 ? beta : T{1}, c + j * ldc, ldc}, j);
    }
  }
}

// C := alpha * op(A) * op(B) + beta * C. False, and nothing is done, when there is no memory for the blocks.
template <class T>
bool multiply_in_strips(index_t m, index_t n, index_t k, T alpha, const factor<T>& a, const factor<T>& b, T beta, T* c,
                        index_t ldc);

}  // namespace nuq
