/*
 * Packs narrow numbers into 32-bit words and multiplies strips of such words with 512-bit
 * dot-product instructions. The packers lay out a strip as `width` words for each step in depth,
 * padded with zeros, and need no such instructions themselves. The product walks over the strips
 * tile by tile, keeps a tile's sums in vectors over the whole depth and then overwrites the target
 * with them. A caller has to ask has_dots before multiply_dots, which doesn't check the processor.
 */
#include "platform/kernels/blas/low_precision/dots.hpp"

#include <immintrin.h>

#include <algorithm>
#include <cstring>

#include "platform/core/services.h"
#include "platform/kernels/blas/processor_clones.hpp"
#include "threading/processor.hpp"

namespace nuq {
namespace {

// The compiler uses neither extension unless it is told to, so that one mark does for both kinds of products.
#define NUQ_WITH_DOTS gnu::target("arch=x86-64-v4,avx512vnni,avx512bf16")

// What differs between the kinds of sums: the vector type, and the instruction that multiplies the
// numbers in each lane and adds their products to it.
template <class Sum>
struct lane_sums;
template <>
struct lane_sums<std::int32_t> {
  using vector = __m512i;
  [[NUQ_WITH_DOTS, gnu::always_inline]] static void add(vector& sums, __m512i a, __m512i b) {
    // The instruction takes its unsigned operand first, hence the exchange. The byte 0xFF counts
    // as 255 in B but as -1 in A.
    sums = _mm512_dpbusd_epi32(sums, b, a);  // B's numbers have no sign
  }
};
template <>
struct lane_sums<float> {
  using vector = __m512;
  [[NUQ_WITH_DOTS, gnu::always_inline]] static void add(vector& sums, __m512i a, __m512i b) {
    sums = _mm512_dpbf16_ps(sums, reinterpret_cast<__m512bh>(a), reinterpret_cast<__m512bh>(b));
  }
};

template <int vectors, int columns, class Sum>
[[NUQ_WITH_DOTS]] void multiply_tile(const dot_product<Sum>& p, const word* a, const word* b, Sum* to) {
  using lanes = lane_sums<Sum>;
  typename lanes::vector sums[vectors][columns] = {};
  for (index_t l = 0; l < p.depth; ++l, a += p.a.depth_step, b += p.b.depth_step) {
    __m512i column[vectors];
    for (int v = 0; v < vectors; ++v) column[v] = _mm512_loadu_si512(a + 16 * v);
    for (int j = 0; j < columns; ++j) {
      // One word of B, all its numbers for this depth, goes to all 16 lanes and meets the words of
      // 16 rows of A.
      const __m512i factor = _mm512_set1_epi32(static_cast<int>(b[j]));
      for (int v = 0; v < vectors; ++v) lanes::add(sums[v][j], column[v], factor);
    }
  }
  // Whole vectors are stored, so 20 rows write 32 sums in each column. With depth 0 these are
  // zeros.
  for (int j = 0; j < columns; ++j)
    for (int v = 0; v < vectors; ++v) std::memcpy(to + j * p.ld + 16 * v, &sums[v][j], 64);
}

template <int columns, class Sum>
void multiply_all(const dot_product<Sum>& p) {
  for (index_t j = 0; j < p.columns; j += columns)
    for (index_t i = 0; i < p.rows; i += word_strip_rows) {
      const word* a = p.a.first + i / word_strip_rows * p.a.distance;
      const word* b = p.b.first + j / word_strip_columns * p.b.distance;
      Sum* const to = p.sums + i + j * p.ld;
      const index_t rows = p.rows - i;
      // A strip takes as few vectors of 16 rows as cover what is left of it, at most three.
      if (rows > 32)
        multiply_tile<3, columns>(p, a, b, to);
      else if (rows > 16)
        multiply_tile<2, columns>(p, a, b, to);
      else
        multiply_tile<1, columns>(p, a, b, to);
    }
}

// `count` numbers of one lane, of which the rest of the word has none.
template <class S>
NUQ_INLINE_IN_CLONES word word_of(const S* first, index_t step, index_t count) {
  word result = 0;
  // The first number takes the lowest bits: bytes 1, 2, 3 give 0x00030201. Each is widened before
  // the shift.
  for (index_t i = 0; i < count; ++i) result |= word{first[i * step]} << (8 * sizeof(S) * i);
  return result;
}

template <class S>
NUQ_INLINE_IN_CLONES void pack_all(const lanes<S>& from, index_t width, word* target) {
  constexpr index_t together = sizeof(word) / sizeof(S);
  // Ten bytes in depth make 2 whole words and a rest of 2 bytes, so a strip takes 3 * width words.
  const index_t whole = from.depth / together, rest = from.depth % together;
  for (index_t first = 0; first < from.count; first += width) {
    const index_t count = std::min(width, from.count - first);
    const S* const source = from.first + first * from.step;
    for (index_t l = 0; l < whole; ++l, target += width) {
      const S* const step = source + l * together * from.depth_step;
      if (from.step == 1)
        for (index_t i = 0; i < count; ++i) target[i] = word_of(step + i, from.depth_step, together);
      else if (from.depth_step == 1)
        for (index_t i = 0; i < count; ++i) std::memcpy(target + i, step + i * from.step, sizeof(word));
      else
        for (index_t i = 0; i < count; ++i) target[i] = word_of(step + i * from.step, from.depth_step, together);
      std::fill(target + count, target + width, 0);
    }
    if (rest == 0) continue;
    const S* const step = source + whole * together * from.depth_step;
    // Just `rest` numbers are read, since a whole word would reach beyond the end of the lane.
    for (index_t i = 0; i < count; ++i) target[i] = word_of(step + i * from.step, from.depth_step, rest);
    std::fill(target + count, target + width, 0);
    target += width;
  }
}

// The same byte of up to four numbers.
NUQ_INLINE_IN_CLONES word bytes_of(const std::uint16_t* first, index_t step, index_t count, std::uint16_t flipped, int shift) {
  word result = 0;
  // Shifting left by 24 drops all but the chosen byte, and shifting right puts it in place i.
  // 0x1234 with shift 8 and i = 1 gives 0x12000000, then 0x00001200. Numbers beyond `count` stay 0
  // and aren't flipped.
  for (index_t i = 0; i < count; ++i) result |= (word{first[i * step]} ^ flipped) >> shift << 24 >> (24 - 8 * i);
  return result;
}

}  // namespace

template <>
bool has_dots<s8u8s32>() {
  return nuq_serv_cpu_detect() >= processor::many_core && __builtin_cpu_supports("avx512vnni");
}
template <>
bool has_dots<s16s16s32>() {
  // These are multiplied as bytes, by the same instruction.
  return has_dots<s8u8s32>();
}
template <>
bool has_dots<bf16bf16f32>() {
  // Both extensions are needed, because the code for either kind of product is compiled with both
  // enabled.
  return has_dots<s8u8s32>() && __builtin_cpu_supports("avx512bf16");
}

void multiply_dots(const dot_product<std::int32_t>& product) {
  // The tile of one column writes a single column of sums, so the target needs no room for a whole
  // strip of columns.
  if (product.columns == 1) return multiply_all<1>(product);  // sums of lanes
  multiply_all<word_strip_columns>(product);
}
void multiply_dots(const dot_product<float>& product) { multiply_all<word_strip_columns>(product); }

NUQ_PROCESSOR_CLONES void pack_words(const lanes<std::uint8_t>& source, index_t width, word* target) {
  pack_all(source, width, target);
}
NUQ_PROCESSOR_CLONES void pack_words(const lanes<std::uint16_t>& source, index_t width, word* target) {
  pack_all(source, width, target);
}

NUQ_PROCESSOR_CLONES void pack_bytes(const lanes<std::uint16_t>& source, std::uint16_t flipped, index_t width, word* target) {
  for (index_t first = 0; first < source.count; first += width) {
    const index_t count = std::min(width, source.count - first);
    for (index_t l = 0; l < source.depth; l += 4) {
      const std::uint16_t* const step = source.first + first * source.step + l * source.depth_step;
      const index_t numbers = std::min<index_t>(4, source.depth - l);
      // Each four steps in depth give `width` words of high bytes and then `width` words of low
      // bytes. A depth of 6 makes 4 * width words for a strip.
      for (const int shift : {8, 0}) {
        if (numbers == 4 && source.step == 1)
          for (index_t i = 0; i < count; ++i) target[i] = bytes_of(step + i, source.depth_step, 4, flipped, shift);
        else
          for (index_t i = 0; i < count; ++i)
            target[i] = bytes_of(step + i * source.step, source.depth_step, numbers, flipped, shift);
        std::fill(target + count, target + width, 0);
        target += width;
      }
    }
  }
}

}  // namespace nuq
