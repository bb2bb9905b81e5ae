#pragma once

#include <cstdint>

namespace nuq {

struct band {
  std::uint64_t first, count;
};

// A thread's run of the items; the longer ones are the last.
constexpr band band_of(std::uint64_t items, std::uint64_t thread, std::uint64_t threads) {
  const std::uint64_t share = items / threads, shorter = threads - items % threads;
  return {thread * share + (thread > shorter ? thread - shorter : 0), share + (thread >= shorter)};
}

}  // namespace nuq
