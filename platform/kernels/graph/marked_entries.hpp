#pragma once

#include <cstdint>

// The entries of a line whose indices have their bit set: what most of a product's time goes to.
namespace nuq::graph {

using bit_word = std::uint32_t;
inline constexpr int word_bits = 32;

// `last` is the highest index that has a bit, a number of ones. Higher ones aren't counted, for
// which a word of zeros follows the bits.
std::int64_t count_marked(const bit_word* bits, std::int64_t last, const std::int32_t* indices, std::int64_t length);
std::int64_t count_marked(const bit_word* bits, std::int64_t last, const std::int64_t* indices, std::int64_t length);

// Their places in the line, for which `places` has room. Higher indices share the bits of others.
std::int64_t find_marked(const bit_word* bits, std::int64_t last, const std::int32_t* indices, std::int64_t length,
                         std::int32_t* places);
std::int64_t find_marked(const bit_word* bits, std::int64_t last, const std::int64_t* indices, std::int64_t length,
                         std::int32_t* places);

}  // namespace nuq::graph
