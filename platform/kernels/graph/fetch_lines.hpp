#pragma once

#include <cstddef>

namespace nuq::graph {

// Lines that are short lie far apart: it takes longer to fetch than to use them. `next` are the numbers of those that follow,
// up to `end`.
template <class P, class I>
void fetch_lines(const P* starts, const I* indices, const I* next, const I* end) {
  constexpr std::ptrdiff_t for_start = 24, for_indices = 12;
  if (end - next <= for_start) return;
  __builtin_prefetch(starts + next[for_start]);
  __builtin_prefetch(indices + starts[next[for_indices]]);
}

}  // namespace nuq::graph
