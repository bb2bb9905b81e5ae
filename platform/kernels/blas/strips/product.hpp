#pragma once

#include <algorithm>
#include <cstddef>

#include "platform/kernels/blas/products.hpp"
#include "platform/kernels/blas/strips/strips.hpp"
#include "threading/work_array.hpp"

// Products in blocks that stay in the caches while they are needed.
namespace nuq {

// Steps of the depth at a time: a strip of B stays in the first cache, and C is read and written less often than with fewer.
inline constexpr index_t strip_depth = 384;

// `total` in equal blocks, at most a quarter longer than `wanted`.
constexpr index_t block_length(index_t total, index_t wanted, index_t granule) {
  const index_t blocks = std::max<index_t>((4 * total + 3 * wanted) / (4 * wanted), 1);
  return std::max<index_t>(((total + blocks - 1) / blocks + granule - 1) / granule * granule, granule);
}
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
  const index_t whole = std::min(most_at_once, (n + wide - 1) / wide * wide);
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

// The whole product. False, and nothing is done, when there is no memory for the blocks.
template <class T>
bool multiply_in_strips(index_t m, index_t n, const product<T>& p) {
  constexpr index_t high = strip_rows<T>, wide = strip_columns<T>, bytes_per_lane = strip_depth * sizeof(T);
  const index_t depth = depth_of_block(p.depth), columns = block_length(n, 2048 * 1024 / bytes_per_lane, wide);
  // Fewer columns don't repay a copy of A, which can be read as if it lay in strips. Only the rows below the last are copied.
  const index_t direct = p.a.trans == 'N' && n <= 192 ? m / high * high : 0;
  const index_t rows = direct > 0 ? high : block_length(m, 384 * 1024 / bytes_per_lane, high);

  alignas(64) std::byte nearby[48 * 1024];  // threads that allocate at once wait for each other
  const index_t needed = (rows + columns) * depth;
  const work_array<T> memory = needed * sizeof(T) > sizeof nearby ? make_work<T>(needed, 4096) : nullptr;
  if (needed * sizeof(T) > sizeof nearby && !memory) return false;
  T *const packed_a = memory ? memory.get() : reinterpret_cast<T*>(nearby), *const packed_b = packed_a + rows * depth;

  for (index_t j = 0; j < n; j += columns) {
    for (index_t l = 0; l < p.depth; l += depth) {
      const index_t steps = std::min(depth, p.depth - l), width = std::min(columns, n - j);
      pack_strips(columns_of_b(p.b.from(l, j), width, steps), T{1}, wide, packed_b, wide * steps);
      strip_product<T> block{0,       width, steps, p.alpha, {}, {packed_b, wide * steps, wide}, l == 0 ? p.beta : T{1},
                             nullptr, p.ldc};
      const auto multiply = [&](index_t i, index_t height, const strips<T>& from) {
        block.rows = height;
        block.a = from;
        block.c = p.c + i + j * p.ldc;
        multiply_strips(block);
      };
      if (direct > 0) multiply(0, direct, {p.a.at_column(l), high, p.a.ld});
      for (index_t i = direct; i < m; i += rows) {
        const index_t height = std::min(rows, m - i);
        pack_strips(rows_of_a(p.a.from(i, l), height, steps), T{1}, high, packed_a, high * steps);
        multiply(i, height, {packed_a, high * steps, high});
      }
    }
  }
  return true;
}

}  // namespace nuq
