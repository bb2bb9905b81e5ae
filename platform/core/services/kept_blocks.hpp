#pragma once

#include <cstddef>

#ifndef __has_feature
#define __has_feature(name) 0
#endif

// Large blocks that were released, for the next call. Mapping 64 MB anew costs 34 ms until each page has been touched, a
// kept block 0.1 ms: more than many of the calls that need one.
namespace nuq {

inline constexpr std::size_t smallest_kept_block = std::size_t{128} << 10;
inline constexpr std::size_t smallest_shared_block = std::size_t{1} << 20;  // smaller ones stay with their thread
#if defined(__SANITIZE_ADDRESS__) || __has_feature(address_sanitizer)
inline constexpr std::size_t most_kept_bytes = 0;  // a kept block would hide its use after release
#else
inline constexpr std::size_t most_kept_bytes = std::size_t{512} << 20;
#endif

void* take_kept_block(std::size_t bytes);  // at least that large, or null
void keep_block(void* block);              // one that std::malloc gave

void advise_pages(void* block, std::size_t bytes, int advice);  // madvise for the pages that lie in it whole

}  // namespace nuq
