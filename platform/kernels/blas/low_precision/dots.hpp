#pragma once

#include "blas/kernels/families.hpp"
#include "platform/kernels/blas/strips/strips.hpp"

// Some processors multiply several narrow numbers in each 32-bit lane at once and add up the products: four 8-bit integers or
// two bfloat16 numbers. Operands lie in strips as those of single precision do, with a word of such numbers for each element.
namespace nuq {

using word = std::uint32_t;

template <class T>
inline constexpr index_t numbers_in_word = 1;  // no such products
template <>
inline constexpr index_t numbers_in_word<s8u8s32> = 4;
template <>
inline constexpr index_t numbers_in_word<bf16bf16f32> = 2;

inline constexpr index_t word_strip_rows = strip_rows<float>;
inline constexpr index_t word_strip_columns = strip_columns<float>;

template <class T>
bool has_dots() {
  return false;
}
template <>
bool has_dots<s8u8s32>();
template <>
bool has_dots<bf16bf16f32>();

// A part of a matrix to put into strips. The last word of a lane is filled with zeros, and so are missing lanes.
void pack_words(const lanes<std::uint8_t>& source, index_t width, word* target);
void pack_words(const lanes<std::uint16_t>& source, index_t width, word* target);

// sums := A * B, in whole strips: missing rows and columns have room there. The depth counts words.
template <class Sum>
struct dot_product {
  index_t rows;
  index_t columns;
  index_t depth;
  strips<word> a;
  strips<word> b;
  Sum* sums;
  index_t ld;
};
void multiply_dots(const dot_product<std::int32_t>& product);
void multiply_dots(const dot_product<float>& product);

}  // namespace nuq
