#pragma once

#include <nuq/export.h>

#include <atomic>
#include <chrono>
#include <utility>

// How long a team recently took to start. Threads that wait in their spin loop begin after some microseconds, sleeping ones
// after a tenth of a millisecond; where other programs use the cores, the last thread may begin after several milliseconds.
// Every region measures it, and small work that one thread does in less time than that stays on one thread for a while.
namespace nuq {

class team_delay {
 public:
  using clock = std::chrono::steady_clock;

  // Called by the master before it calls the others: from when on they count as late. On idle cores, nothing is written to this
  // object here or in `note`.
  clock::time_point start() {
    if (starts_to_watch_.load(std::memory_order_relaxed) > 0) count_start();
    static thread_local clock::time_point last;
    const clock::time_point now = clock::now();
    const clock::duration pause = now - std::exchange(last, now);
    return pause < shortest_pause ? now : now + time_to_wake_after(pause);
  }

  // Called by each member when it begins. The last one's delay is the longest, and what stays.
  void note(clock::time_point called) {
    const clock::time_point now = clock::now();
    if (now - called >= shortest) remember(now - called, now);
  }

  // Whether starting a team recently took longer than work of this many nanoseconds.
  bool exceeds(double work) const {
    return work < static_cast<double>(length_.load(std::memory_order_relaxed)) &&
           clock::now().time_since_epoch().count() < end_.load(std::memory_order_relaxed);
  }

 private:
  static constexpr clock::duration shortest = std::chrono::microseconds(20);

  // A process that sets a shorter time for its threads to spin than this has them wake all the time.
  static constexpr clock::duration shortest_pause = std::chrono::milliseconds(4);

  NUQ_VISIBLE static clock::duration time_to_wake_after(clock::duration pause);
  NUQ_VISIBLE void count_start();
  NUQ_VISIBLE void remember(clock::duration delay, clock::time_point now);

  std::atomic<clock::rep> length_{0}, end_{0};  // in nanoseconds
  std::atomic<int> starts_to_watch_{0};         // after a late one
  std::atomic<bool> was_late_before_{false};
};

}  // namespace nuq

extern "C" NUQ_VISIBLE nuq::team_delay nuq_core_team_delay;  // one for all layers
