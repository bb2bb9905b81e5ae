#pragma once

#include "platform/kernels/blas/low_precision/dots.hpp"
#include "platform/kernels/blas/low_precision/products.hpp"

// Whole products from the dot products of words.
namespace nuq {

struct word_factor {
  strips<word> lanes;
  int offset;
};

// The same as multiply_narrow, for factors that lie in strips already. Sums of integers must fit into 32 bits.
void multiply_words(const word_factor& a, const word_factor& b, const narrow_result<std::int32_t>& to);
void multiply_words(const word_factor& a, const word_factor& b, const narrow_result<float>& to);

template <class T>
constexpr index_t words_of(index_t depth) {
  return (depth + numbers_in_word<T> - 1) / numbers_in_word<T>;
}

enum class lane_kind { row, column };

// The first rows or columns of op(X). Packing sees neither signs nor fractions.
template <class S>
lanes<std::make_unsigned_t<S>> lanes_of(const factor<S>& x, lane_kind kind, index_t count, index_t depth) {
  const auto* first = reinterpret_cast<const std::make_unsigned_t<S>*>(x.base);
  const bool side_by_side = (upper(x.trans) == 'N') == (kind == lane_kind::row);
  return {first, side_by_side ? 1 : x.ld, side_by_side ? x.ld : 1, count, depth, false};
}

// False when the processor, the depth or a lack of memory asks for another way.
template <class T, class A, class B, class C>
bool multiply_with_dots(const narrow_factor<A>& a, const narrow_factor<B>& b, const narrow_result<C>& to) {
  constexpr bool rounds = std::is_integral_v<C>;  // which it can do with whole sums only
  constexpr index_t most_depth = rounds ? 32768 : 2048, row_block = 2 * word_strip_rows;
  const index_t depth = to.alpha == 0 ? 0 : to.depth;
  if (!has_dots<T>() || (rounds && depth > most_depth)) return false;

  // The strips of B stay in the second cache while A's pass.
  const index_t words = std::max<index_t>(words_of<T>(std::min(depth, most_depth)), 1);
  const index_t column_block = std::max<index_t>(128 * 1024 / words, 64) / word_strip_columns * word_strip_columns;
  const index_t columns_at_once = std::min(column_block, to.columns + word_strip_columns - 1);
  const work_array<word> memory = make_work<word>((row_block + columns_at_once) * words, 64);
  if (!memory) return false;
  word *const packed_a = memory.get(), *const packed_b = packed_a + row_block * words;

  for (index_t j = 0; j < to.columns; j += column_block) {
    const index_t columns = std::min(column_block, to.columns - j);
    index_t p = 0;
    do {  // once even without depth, for beta's sake
      const index_t length = std::min(most_depth, depth - p), packed_length = words_of<T>(length);
      pack_words(lanes_of(part_from(b.stored, p, j), lane_kind::column, columns, length), word_strip_columns, packed_b);
      for (index_t i = 0; i < to.rows; i += row_block) {
        const index_t rows = std::min(row_block, to.rows - i);
        pack_words(lanes_of(part_from(a.stored, i, p), lane_kind::row, rows, length), word_strip_rows, packed_a);
        narrow_result<C> part = to.block(i, j, rows, columns);
        part.depth = length;
        if (p > 0) part.beta = 1;
        multiply_words({{packed_a, packed_length * word_strip_rows, word_strip_rows}, a.offset},
                       {{packed_b, packed_length * word_strip_columns, word_strip_columns}, b.offset}, part);
      }
      p += length;
    } while (p < depth);
  }
  return true;
}

}  // namespace nuq
