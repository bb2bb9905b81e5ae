#pragma once

#include "blas/round_up.hpp"
#include "platform/kernels/blas/low_precision/dots.hpp"
#include "platform/kernels/blas/low_precision/products.hpp"

// Whole products from the dot products of words.
namespace nuq {

template <class T>
constexpr index_t words_of(index_t depth) {
  return quotient_up(depth, numbers_in_word<T>);
}

struct word_factor {
  strips<word> lanes;
  int offset;
};

enum class lane_kind { row, column };

// A factor that lies in strips, each as deep as that many numbers. The bytes of 16-bit integers are signed in A and unsigned in
// B, as the dot products want them; the offset puts that right.
template <class T>
word_factor factor_in(const word* packed, lane_kind kind, index_t depth, int offset) {
  const index_t width = (kind == lane_kind::row ? word_strip_rows : word_strip_columns) * byte_planes<T>;
  if (byte_planes<T> == 2) offset += kind == lane_kind::row ? 128 : -32768;
  return {{packed, words_of<T>(depth) * width, width}, offset};
}

// The same as multiply_narrow, for factors in strips. Sums of integers must fit into 32 bits for each pair of bytes.
template <class T, class C>
void multiply_words(const word_factor& a, const word_factor& b, const narrow_result<C>& to);

// The first rows or columns of op(X).
template <class T, class S>
void pack_lanes(const factor<S>& x, lane_kind kind, index_t count, index_t depth, word* target) {
  using bits = std::make_unsigned_t<S>;
  const bool side_by_side = (upper(x.trans) == 'N') == (kind == lane_kind::row);
  const lanes<bits> from{
      reinterpret_cast<const bits*>(x.base), side_by_side ? 1 : x.ld, side_by_side ? x.ld : 1, count, depth, false};
  const index_t width = kind == lane_kind::row ? word_strip_rows : word_strip_columns;
  if constexpr (byte_planes<T> == 2)
    pack_bytes(from, kind == lane_kind::row ? 0x0080 : 0x8000, width, target);
  else
    pack_words(from, width, target);
}

// False when the processor, the depth or a lack of memory asks for another way.
template <class T, class A, class B, class C>
bool multiply_with_dots(const narrow_factor<A>& a, const narrow_factor<B>& b, const narrow_result<C>& to) {
  constexpr bool rounds = std::is_integral_v<C>;  // which it can do with whole sums only
  constexpr index_t most_depth = rounds ? 32768 : 2048, row_block = 2 * word_strip_rows;
  const index_t depth = to.alpha == 0 ? 0 : to.depth;
  if (!has_dots<T>() || (rounds && depth > most_depth)) return false;

  // The strips of B stay in the second cache while A's pass.
  const index_t words = std::max<index_t>(words_of<T>(std::min(depth, most_depth)), 1) * byte_planes<T>;
  const index_t column_block = std::max<index_t>(128 * 1024 / words, 64) / word_strip_columns * word_strip_columns;
  const index_t columns_at_once = std::min(column_block, to.columns + word_strip_columns - 1);
  const work_array<word> memory = make_work<word>((row_block + columns_at_once) * words, 64);
  if (!memory) return false;
  word *const packed_a = memory.get(), *const packed_b = packed_a + row_block * words;

  for (index_t j = 0; j < to.columns; j += column_block) {
    const index_t columns = std::min(column_block, to.columns - j);
    index_t p = 0;
    do {  // once even without depth, for beta's sake
      const index_t length = std::min(most_depth, depth - p);
      pack_lanes<T>(part_from(b.stored, p, j), lane_kind::column, columns, length, packed_b);
      for (index_t i = 0; i < to.rows; i += row_block) {
        const index_t rows = std::min(row_block, to.rows - i);
        pack_lanes<T>(part_from(a.stored, i, p), lane_kind::row, rows, length, packed_a);
        narrow_result<C> part = to.block(i, j, rows, columns);
        part.depth = length;
        if (p > 0) part.beta = 1;
        multiply_words<T>(factor_in<T>(packed_a, lane_kind::row, length, a.offset),
                          factor_in<T>(packed_b, lane_kind::column, length, b.offset), part);
      }
      p += length;
    } while (p < depth);
  }
  return true;
}

}  // namespace nuq
