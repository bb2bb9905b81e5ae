#pragma once

#include <nuq/export.h>

#include <atomic>
#include <chrono>
#include <climits>
#include <limits>

// The cores that other programs leave to this process. Where one of them holds a core, a team of all threads is as slow as the
// member that shares it: whenever its threads meet, the others wait until it has had its turn. Without that member they don't.
//
// The system tells how long the cores were busy, and for how long with this process. That takes it some 20 us, so it is asked
// only at first, after a team has begun late, and as long as others do hold cores.
namespace nuq {

class other_programs {
 public:
  using clock = std::chrono::steady_clock;

  // How many cores, at least one. INT_MAX where others use next to nothing.
  int leave() {
    const clock::rep next = next_look_.load(std::memory_order_relaxed);
    if (next != never && clock::now().time_since_epoch().count() >= next) look();
    return left_.load(std::memory_order_relaxed);
  }

  // A team began late.
  void suspect() {
    if (next_look_.load(std::memory_order_relaxed) == never) look();
  }

  // In a forked child: the thread that looked isn't there.
  void begin_anew() {
    before_ = {};
    next_look_.store(at_once, std::memory_order_relaxed);
    is_looking_.store(false, std::memory_order_relaxed);
  }

  // How long the cores on which this process may run were idle, and how long it worked itself.
  struct times {
    int cores = 0;                // none: the system doesn't tell
    int all_cores = 0;            // of the machine
    std::size_t which_cores = 0;  // a hash: threads may be bound to different ones
    std::chrono::nanoseconds idle{}, own{};
    clock::time_point now;
    int running_threads = 0, own_threads = 0;  // of all programs; of this one, running or not
  };
  NUQ_VISIBLE static times measure();
  NUQ_VISIBLE static int cores_left(const times& before, const times& after);

 private:
  static constexpr clock::rep at_once = 0, never = std::numeric_limits<clock::rep>::max();

  NUQ_VISIBLE void look();

  std::atomic<int> left_{INT_MAX};
  std::atomic<clock::rep> next_look_{at_once};
  std::atomic<bool> is_looking_{false};
  times before_;
};

}  // namespace nuq

extern "C" NUQ_VISIBLE nuq::other_programs nuq_core_other_programs;  // one for all layers
