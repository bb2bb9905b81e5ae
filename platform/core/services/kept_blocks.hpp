#pragma once

#include <cstddef>

// Large blocks that were released, for the next call. Mapping 64 MB anew costs 34 ms until each page has been touched, a
// kept block 0.1 ms: more than many of the calls that need one.
namespace nuq {

inline constexpr std::size_t smallest_kept_block = std::size_t{1} << 20;

void* take_kept_block(std::size_t bytes);  // at least that large, or null
void keep_block(void* block);              // one that std::malloc gave

}  // namespace nuq
