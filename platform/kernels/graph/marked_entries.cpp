/*
 * Looks up one bit for each index of a line and either counts the set bits or lists their
 * positions in the line. In both loops the bit is added to a counter instead of being tested.
 * Indices beyond the last bit differ: counting sends them to the word of zeros behind the bits,
 * while listing wraps them with `last`, so its caller has to compare the index at each place it
 * gets.
 */
#include "platform/kernels/graph/marked_entries.hpp"

#include <type_traits>

#include "platform/kernels/blas/processor_clones.hpp"

namespace nuq::graph {
namespace {

// 1 or 0. Nothing branches on it: no processor could guess right.
template <class I>
NUQ_INLINE_IN_CLONES bit_word bit_at(const bit_word* bits, I word, I index) {
  // The remainder binds tighter than the shift, and the shift tighter than the mask: index 37 asks
  // for bit 5 of word 1. Indices mustn't be negative.
  return bits[word] >> index % word_bits & 1;
}

}  // namespace

// `find_marked` writes every place and moves on only if the bit is set, so the next one overwrites
// a miss. With bits 3 and 7 set, the indices 3, 5, 7 write place 0, then 1, then 2 over the 1, and
// 2 is returned. Hence `places` needs room for `length` numbers, not just for the hits.
#define NUQ_DEFINE(I)                                                                                       \
  NUQ_PROCESSOR_CLONES std::int64_t count_marked(const bit_word* bits, std::int64_t last, const I* indices, \
                                                 std::int64_t length) {                                     \
    using index = std::make_unsigned_t<I>;                                                                  \
    const index words = static_cast<index>(last / word_bits + 1);                                           \
    index count = 0; /* as wide as an index, so that a register holds many */                               \
    for (std::int64_t j = 0; j < length; ++j) {                                                             \
      const index i = static_cast<index>(indices[j]), word = i / word_bits;                                 \
      count += bit_at(bits, word < words ? word : words, i);                                                \
    }                                                                                                       \
    return static_cast<std::int64_t>(count);                                                                \
  }                                                                                                         \
  NUQ_PROCESSOR_CLONES std::int64_t find_marked(const bit_word* bits, std::int64_t last, const I* indices,  \
                                                std::int64_t length, std::int32_t* places) {                \
    std::int64_t count = 0;                                                                                 \
    for (std::int64_t j = 0; j < length; ++j) {                                                             \
      places[count] = static_cast<std::int32_t>(j);                                                         \
      count += bit_at(bits, (indices[j] & last) / word_bits, std::int64_t{indices[j]});                     \
    }                                                                                                       \
    return count;                                                                                           \
  }
NUQ_DEFINE(std::int32_t)
NUQ_DEFINE(std::int64_t)

}  // namespace nuq::graph
