#pragma once

#include <chrono>

namespace nuq {

// How many cores to use of those that other programs leave. Two programs that both take what the other one leaves would keep
// whatever shares they fell into. So whoever holds more than half of the cores beside others gives one up now and then, for as
// long as others need to notice. If nobody takes it, it is found idle and taken again.
constexpr int cores_to_take(int left, int cores, std::chrono::steady_clock::time_point now) {
  using namespace std::chrono_literals;
  constexpr auto period = 800ms, offer = 130ms;
  const bool holds_most = left < cores && 2 * left > cores;
  return holds_most && now.time_since_epoch() % period < offer ? left - 1 : left;
}

}  // namespace nuq
