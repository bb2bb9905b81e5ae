#include "platform/kernels/blas/low_precision/word_products.hpp"

#include <array>

#include "platform/kernels/blas/processor_clones.hpp"

namespace nuq {
namespace {

constexpr index_t row_block = 2 * word_strip_rows, column_block = 8 * word_strip_columns;

template <class Sum>
struct sums {
  alignas(64) Sum values[row_block * column_block];
  Sum operator()(index_t i, index_t j) const { return values[i + j * row_block]; }
};

strips<word> from_strip(const strips<word>& x, index_t strip) {
  return {x.first + strip * x.distance, x.distance, x.depth_step};
}

// Calls store(part of the result, strips of A, strips of B, sums) for every block.
template <class T, class Sum, class Store>
void for_each_block(const word_factor& a, const word_factor& b, const narrow_result<Sum>& to, const Store& store) {
  sums<Sum> block;
  for (index_t i = 0; i < to.rows; i += row_block)
    for (index_t j = 0; j < to.columns; j += column_block) {
      const auto part = to.block(i, j, std::min(row_block, to.rows - i), std::min(column_block, to.columns - j));
      const strips<word> from_a = from_strip(a.lanes, i / word_strip_rows);
      const strips<word> from_b = from_strip(b.lanes, j / word_strip_columns);
      multiply_dots(dot_product<Sum>{part.rows, part.columns, words_of<T>(to.depth), from_a, from_b, block.values, row_block});
      store(part, from_a, from_b, block);
    }
}

constexpr auto ones = [] {
  std::array<word, word_strip_rows> result{};
  result.fill(0x01010101);
  return result;
}();
constexpr strips<word> lanes_of_ones{ones.data(), 0, 0};

NUQ_PROCESSOR_CLONES void store(const narrow_result<std::int32_t>& to, const sums<std::int32_t>& block) {
  store_sums(to, 0, 0, to.rows, to.columns, [&](index_t i, index_t j) { return static_cast<double>(block(i, j)); });
}

// What the factors' offsets add to a sum depends on its row and its column.
NUQ_PROCESSOR_CLONES void store_with_offsets(const narrow_result<std::int32_t>& to, const sums<std::int32_t>& block,
                                             const double* of_rows, const double* of_columns) {
  store_sums(to, 0, 0, to.rows, to.columns,
             [=, &block](index_t i, index_t j) { return block(i, j) + of_rows[i] + of_columns[j]; });
}

NUQ_PROCESSOR_CLONES void store(const narrow_result<float>& to, const sums<float>& block) {
  for (index_t j = 0; j < to.columns; ++j) {
    float* c = to.c + j * to.ldc;
    if (to.beta == 0)
      for (index_t i = 0; i < to.rows; ++i) c[i] = to.alpha * block(i, j);
    else
      for (index_t i = 0; i < to.rows; ++i) c[i] = to.alpha * block(i, j) + to.beta * c[i];
  }
}

}  // namespace

// (a + ao) * (b + bo) is multiplied out: the sums of the lanes alone come from products with ones.
void multiply_words(const word_factor& a, const word_factor& b, const narrow_result<std::int32_t>& to) {
  const index_t depth = words_of<s8u8s32>(to.depth);
  for_each_block<s8u8s32>(a, b, to, [&](const narrow_result<std::int32_t>& part, const strips<word>& from_a,
                                        const strips<word>& from_b, const sums<std::int32_t>& block) {
    if (a.offset == 0 && b.offset == 0) return store(part, block);
    sums<std::int32_t> lanes;
    double of_rows[row_block], of_columns[column_block];
    multiply_dots(dot_product<std::int32_t>{part.rows, 1, depth, from_a, lanes_of_ones, lanes.values, row_block});
    for (index_t i = 0; i < part.rows; ++i) of_rows[i] = static_cast<double>(b.offset) * lanes(i, 0);
    multiply_dots(dot_product<std::int32_t>{1, part.columns, depth, lanes_of_ones, from_b, lanes.values, row_block});
    const double of_both = static_cast<double>(to.depth) * a.offset * b.offset;
    for (index_t j = 0; j < part.columns; ++j) of_columns[j] = static_cast<double>(a.offset) * lanes(0, j) + of_both;
    store_with_offsets(part, block, of_rows, of_columns);
  });
}

void multiply_words(const word_factor& a, const word_factor& b, const narrow_result<float>& to) {
  for_each_block<bf16bf16f32>(a, b, to, [](const narrow_result<float>& part, const strips<word>&, const strips<word>&,
                                           const sums<float>& block) { store(part, block); });
}

}  // namespace nuq
