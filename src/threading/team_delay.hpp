#pragma once

#include <nuq/export.h>

#include <atomic>
#include <chrono>
#include <cstdint>

// How long a team recently took to start. Threads that wait in their spin loop begin after a microsecond, sleeping ones after a
// tenth of a millisecond; where other programs use the cores, the last thread may begin after several milliseconds. Every
// region measures it, and small work that one thread does in less time than that stays on one thread for a while.
namespace nuq {

class team_delay {
 public:
  using clock = std::chrono::steady_clock;

  // Called by each member when it begins. The last one's delay is the longest, and what stays. Short ones aren't stored: on
  // idle cores, members write nothing here.
  void note(clock::time_point called) {
    const clock::time_point now = clock::now();
    const std::int64_t delay = nanoseconds(now - called);
    if (delay < shortest) return;
    length_.store(delay, std::memory_order_relaxed);
    end_.store(nanoseconds(now.time_since_epoch()) + memory * delay, std::memory_order_relaxed);
  }

  // Whether starting a team recently took longer than work of this many nanoseconds.
  bool exceeds(double work) const {
    return work < static_cast<double>(length_.load(std::memory_order_relaxed)) &&
           nanoseconds(clock::now().time_since_epoch()) < end_.load(std::memory_order_relaxed);
  }

 private:
  static constexpr std::int64_t shortest = 10'000;
  static constexpr int memory = 20;  // times the delay itself: trying again costs a twentieth of the time at most

  static std::int64_t nanoseconds(clock::duration time) {
    return std::chrono::duration_cast<std::chrono::nanoseconds>(time).count();
  }

  std::atomic<std::int64_t> length_{0};
  std::atomic<std::int64_t> end_{0};
};

}  // namespace nuq

extern "C" NUQ_VISIBLE nuq::team_delay nuq_core_team_delay;  // one for all layers
