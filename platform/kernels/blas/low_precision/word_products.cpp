/*
 * Multiplies factors packed in strips of words, block by block, by means of dot products. The raw
 * sums of a block go into a local array first, and a separate step then combines them with alpha,
 * beta and any offsets into C. Integers of 16 bits are split into high and low bytes, whose four
 * partial products are weighted and added in double. The packing must have shifted those bytes as
 * `factor_in` assumes, because its adjusted offsets undo the shift.
 */
#include "platform/kernels/blas/low_precision/word_products.hpp"

#include <array>

#include "platform/kernels/blas/processor_clones.hpp"

namespace nuq {
namespace {

// Whole strips in both directions, because `for_each_block` finds a block's strips by dividing its
// first row and column by the strip size.
constexpr index_t row_block = 2 * word_strip_rows, column_block = 8 * word_strip_columns;

template <class Sum>
struct sums {
  alignas(64) Sum values[row_block * column_block];
  Sum operator()(index_t i, index_t j) const { return values[i + j * row_block]; }
};

strips<word> from_strip(const strips<word>& x, index_t strip) {
  return {x.first + strip * x.distance, x.distance, x.depth_step};
}
// The low bytes lie behind the high ones.
template <class T>
strips<word> plane_of(const strips<word>& x, int plane) {
  // `depth_step` covers all planes of one step together. With two planes and a step of 32 words,
  // the low bytes start 16 words after the high ones.
  return {x.first + plane * x.depth_step / byte_planes<T>, x.distance, x.depth_step};
}

// Calls body(part of the result, strips of A, strips of B) for every block.
template <class C, class Body>
void for_each_block(const word_factor& a, const word_factor& b, const narrow_result<C>& to, const Body& body) {
  for (index_t i = 0; i < to.rows; i += row_block)
    for (index_t j = 0; j < to.columns; j += column_block)
      body(to.block(i, j, std::min(row_block, to.rows - i), std::min(column_block, to.columns - j)),
           from_strip(a.lanes, i / word_strip_rows), from_strip(b.lanes, j / word_strip_columns));
}

constexpr auto ones = [] {
  std::array<word, word_strip_rows> result{};
  result.fill(0x01010101);
  return result;
}();
// A distance and a step of 0 make each strip and each step in depth read the same ones.
constexpr strips<word> lanes_of_ones{ones.data(), 0, 0};

// The products of A's bytes with B's: each number has one or two. What the factors' offsets add to a sum depends on its row
// and its column.
template <int planes>
struct byte_sums {
  sums<std::int32_t> products[planes][planes];
  double of_rows[row_block];
  double of_columns[column_block];

  NUQ_INLINE_IN_CLONES double operator()(index_t i, index_t j) const {
    double sum = products[0][0](i, j);
    if constexpr (planes == 2) {
      // One of the two is widened first, since their sum could leave 32 bits. Bytes 1, 2 in A and
      // 2, 3 in B give 65536 * 2 + 256 * (3 + 4) + 6 = 132870, which is 258 * 515.
      const double mixed = static_cast<double>(products[0][1](i, j)) + products[1][0](i, j);
      sum = 65536 * sum + 256 * mixed + products[1][1](i, j);
    }
    return sum + of_rows[i] + of_columns[j];
  }
};

#define NUQ_STORE(C, planes)                                                                    \
  NUQ_PROCESSOR_CLONES void store(const narrow_result<C>& to, const byte_sums<planes>& block) { \
    store_sums(to, 0, 0, to.rows, to.columns, block);                                           \
  }
NUQ_STORE(std::int32_t, 1)
NUQ_STORE(std::int32_t, 2)
NUQ_STORE(double, 1)
NUQ_STORE(double, 2)
#undef NUQ_STORE

NUQ_PROCESSOR_CLONES void store(const narrow_result<float>& to, const sums<float>& block) {
  for (index_t j = 0; j < to.columns; ++j) {
    float* c = to.c + j * to.ldc;
    // With a beta of 0, C isn't read, so a NaN left in it can't get into the result.
    if (to.beta == 0)
      for (index_t i = 0; i < to.rows; ++i) c[i] = to.alpha * block(i, j);
    else
      for (index_t i = 0; i < to.rows; ++i) c[i] = to.alpha * block(i, j) + to.beta * c[i];
  }
}

// (a + ao) * (b + bo) is multiplied out: the sums of the lanes alone come from products with ones.
template <class T, class C>
void multiply_integers(const word_factor& a, const word_factor& b, const narrow_result<C>& to) {
  constexpr int planes = byte_planes<T>;
  const index_t depth = words_of<T>(to.depth);
  byte_sums<planes> block;
  sums<std::int32_t> lanes;
  for_each_block(a, b, to, [&](const auto& part, const strips<word>& from_a, const strips<word>& from_b) {
    const auto multiply = [&](index_t rows, index_t columns, const strips<word>& x, const strips<word>& y,
                              sums<std::int32_t>& result) {
      multiply_dots(dot_product<std::int32_t>{rows, columns, depth, x, y, result.values, row_block});
    };
    std::fill_n(block.of_rows, part.rows, 0);
    // The term that depends on neither row nor column, depth * ao * bo, is put into the column
    // sums. It uses the true depth, not the one rounded up to words.
    std::fill_n(block.of_columns, part.columns, static_cast<double>(to.depth) * a.offset * b.offset);
    for (int p = 0; p < planes; ++p) {
      const double weight = p + 1 < planes ? 256 : 1;
      const strips<word> bytes_a = plane_of<T>(from_a, p), bytes_b = plane_of<T>(from_b, p);
      for (int q = 0; q < planes; ++q) multiply(part.rows, part.columns, bytes_a, plane_of<T>(from_b, q), block.products[p][q]);
      // Sums over A's rows are scaled by B's offset, and those over B's columns by A's. For a row
      // of 1, 2, 3 and an offset of 4, that adds 24. With an offset of 0 the extra product is
      // saved.
      if (b.offset != 0) {
        multiply(part.rows, 1, bytes_a, lanes_of_ones, lanes);
        for (index_t i = 0; i < part.rows; ++i) block.of_rows[i] += weight * b.offset * lanes(i, 0);
      }
      if (a.offset != 0) {
        multiply(1, part.columns, lanes_of_ones, bytes_b, lanes);
        for (index_t j = 0; j < part.columns; ++j) block.of_columns[j] += weight * a.offset * lanes(0, j);
      }
    }
    store(part, block);
  });
}

}  // namespace

#define NUQ_MULTIPLY_WORDS(T, C)                                                                   \
  template <>                                                                                      \
  void multiply_words<T>(const word_factor& a, const word_factor& b, const narrow_result<C>& to) { \
    multiply_integers<T>(a, b, to);                                                                \
  }
NUQ_MULTIPLY_WORDS(s8u8s32, std::int32_t)
NUQ_MULTIPLY_WORDS(s8u8s32, double)
NUQ_MULTIPLY_WORDS(s16s16s32, std::int32_t)
NUQ_MULTIPLY_WORDS(s16s16s32, double)
#undef NUQ_MULTIPLY_WORDS

template <>
void multiply_words<bf16bf16f32>(const word_factor& a, const word_factor& b, const narrow_result<float>& to) {
  // Bfloat16 products have no offsets, so the dot products are the final sums and only alpha and
  // beta are left for `store`.
  sums<float> block;
  for_each_block(a, b, to, [&](const auto& part, const strips<word>& from_a, const strips<word>& from_b) {
    multiply_dots(
        dot_product<float>{part.rows, part.columns, words_of<bf16bf16f32>(to.depth), from_a, from_b, block.values, row_block});
    store(part, block);
  });
}

}  // namespace nuq
