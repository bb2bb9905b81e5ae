#pragma once

#include "blas/kernels/families.hpp"
#include "platform/kernels/blas/strips/strips.hpp"

// Some processors multiply several narrow numbers in each 32-bit lane at once and add up the products: four 8-bit integers or
// two bfloat16 numbers. Operands lie in strips as those of single precision do, with a word of such numbers for each element.
// 16-bit integers are taken apart: the words of their high bytes and of their low bytes lie one behind the other.
namespace nuq {

using word = std::uint32_t;

template <class T>
inline constexpr index_t numbers_in_word = std::is_same_v<T, bf16bf16f32> ? 2 : 4;
template <class T>
inline constexpr int byte_planes = std::is_same_v<T, s16s16s32> ? 2 : 1;

inline constexpr index_t word_strip_rows = strip_rows<float>;
inline constexpr index_t word_strip_columns = strip_columns<float>;

template <class T>
bool has_dots();
template <>
bool has_dots<s8u8s32>();
template <>
bool has_dots<s16s16s32>();
template <>
bool has_dots<bf16bf16f32>();

// A part of a matrix to put into strips. The last word of a lane is filled with zeros, and so are missing lanes.
void pack_words(const lanes<std::uint8_t>& source, index_t width, word* target);
void pack_words(const lanes<std::uint16_t>& source, index_t width, word* target);
// High bytes and low bytes, with the bits of `flipped` changed.
void pack_bytes(const lanes<std::uint16_t>& source, std::uint16_t flipped, index_t width, word* target);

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
