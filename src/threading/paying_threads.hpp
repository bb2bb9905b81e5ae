#pragma once

#include <algorithm>

extern "C" int nuq_core_least_share;  // nanoseconds of work below which a thread isn't worth waking; tests set 0

namespace nuq {

// What one thread does in a nanosecond, at its best: too high a rate only keeps small work on one thread.
inline constexpr double operations_per_ns = 50;  // in a product of dense matrices; a multiplication with its addition counts as two
inline constexpr double bytes_per_ns = 10;       // read and written

// How many of `threads` the work pays for. Waking a thread takes microseconds, on a busy machine a hundred times as long, so
// each one's share must be long against that. Every driver asks this last, after the rules of its own: it only lowers the count.
inline int paying_threads(int threads, double operations, double bytes) {
  if (threads <= 1 || nuq_core_least_share <= 0) return threads;
  const double time = std::max(operations / operations_per_ns, bytes / bytes_per_ns);
  return static_cast<int>(std::clamp(time / nuq_core_least_share, 1.0, static_cast<double>(threads)));
}

}  // namespace nuq
