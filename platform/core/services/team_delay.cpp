#include "threading/team_delay.hpp"

#include <algorithm>

#include "threading/other_programs.hpp"

constinit nuq::team_delay nuq_core_team_delay;
extern "C" int kmp_get_blocktime() __attribute__((weak));  // of the OpenMP runtime that we bring

namespace nuq {

// Members that have slept, or are only made, say nothing about the cores when they begin a little late.
team_delay::clock::duration team_delay::time_to_wake_after(clock::duration pause) {
  const std::chrono::milliseconds spinning(kmp_get_blocktime ? kmp_get_blocktime() : 200);
  return pause > spinning ? std::chrono::milliseconds(2) : clock::duration{};
}

void team_delay::count_start() {
  const int left = starts_to_watch_.load(std::memory_order_relaxed) - 1;
  starts_to_watch_.store(left, std::memory_order_relaxed);
  was_late_before_.store(left > 0, std::memory_order_relaxed);
}

// On idle cores, too, a team starts late now and then. Where cores are busy, another late start follows soon: then it takes
// longer until a team is tried again. The next delay is one time slice of another program at most, as a rule, however long this
// one was: larger work gains more from the free cores than it loses by that.
void team_delay::remember(clock::duration delay, clock::time_point now) {
  constexpr int watched_starts = 16;
  constexpr clock::duration time_slice = std::chrono::milliseconds(4), longest_memory = std::chrono::milliseconds(500);
  const int times = was_late_before_.load(std::memory_order_relaxed) ? 20 : 2;
  starts_to_watch_.store(watched_starts + 1, std::memory_order_relaxed);
  length_.store(std::min(delay, time_slice).count(), std::memory_order_relaxed);
  // A process that was stopped for long isn't on busy cores for that.
  end_.store((now + std::min(times * delay, longest_memory)).time_since_epoch().count(), std::memory_order_relaxed);
  nuq_core_other_programs.suspect();
}

}  // namespace nuq
