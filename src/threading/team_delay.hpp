#pragma once

#include <nuq/export.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>

// How long a team recently took to start. Threads that wait in their spin loop begin after some microseconds, sleeping ones
// after a tenth of a millisecond; where other programs use the cores, the last thread may begin after several milliseconds.
// Every region measures it, and small work that one thread does in less time than that stays on one thread for a while. A
// single late start means nothing: that happens on idle cores too. So the shorter one of the last two counts.
namespace nuq {

class team_delay {
 public:
  using clock = std::chrono::steady_clock;

  // Called by the master before it calls the others. On idle cores, nothing is written here or in `note`.
  clock::time_point start() {
    const std::int64_t last = last_.load(std::memory_order_relaxed);
    if (last != before_.load(std::memory_order_relaxed)) before_.store(last, std::memory_order_relaxed);
    if (last != 0) last_.store(0, std::memory_order_relaxed);
    return clock::now();
  }

  // Called by each member when it begins. The last one's delay is the longest, and what stays.
  void note(clock::time_point called) {
    const clock::time_point now = clock::now();
    const std::int64_t delay = nanoseconds(now - called);
    if (delay < shortest) return;
    last_.store(delay, std::memory_order_relaxed);
    end_.store(nanoseconds(now.time_since_epoch()) + memory * length(), std::memory_order_relaxed);
  }

  // Whether starting a team recently took longer than work of this many nanoseconds.
  bool exceeds(double work) const {
    return work < static_cast<double>(length()) &&
           nanoseconds(clock::now().time_since_epoch()) < end_.load(std::memory_order_relaxed);
  }

 private:
  static constexpr std::int64_t shortest = 20'000;
  static constexpr int memory = 20;  // times the delay itself: trying again costs a twentieth of the time at most

  static std::int64_t nanoseconds(clock::duration time) {
    return std::chrono::duration_cast<std::chrono::nanoseconds>(time).count();
  }

  std::int64_t length() const {
    return std::min(last_.load(std::memory_order_relaxed), before_.load(std::memory_order_relaxed));
  }

  std::atomic<std::int64_t> last_{0}, before_{0};  // 0 for short ones
  std::atomic<std::int64_t> end_{0};
};

}  // namespace nuq

extern "C" NUQ_VISIBLE nuq::team_delay nuq_core_team_delay;  // one for all layers
