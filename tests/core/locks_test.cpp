#include <gtest/gtest.h>
#include <sched.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "platform/core/services.h"

namespace {

using std::chrono::steady_clock, std::chrono::milliseconds;

bool moves_to_core_0(int policy) {
  cpu_set_t first;
  CPU_ZERO(&first);
  CPU_SET(0, &first);
  const sched_param parameters{policy == SCHED_OTHER ? 0 : 1};
  return sched_setaffinity(0, sizeof first, &first) == 0 && sched_setscheduler(0, policy, &parameters) == 0;
}

// An ordinary thread holds the lock and needs the core on which the other one waits.
TEST(Locks, AThreadOfRealTimePriorityLetsTheHolderWork) {
  std::int32_t lock = 0;
  std::atomic<bool> is_held{false}, is_possible{true};
  std::thread holder([&] {
    is_possible = moves_to_core_0(SCHED_OTHER);
    nuq_serv_lock(&lock);
    is_held = true;
    for (int i = 0; i < 20; ++i) {
      const auto start = steady_clock::now();
      while (steady_clock::now() - start < milliseconds(1)) {
      }
    }
    nuq_serv_unlock(&lock);
  });
  steady_clock::duration waited{};
  std::thread other([&] {
    while (!is_held) std::this_thread::yield();
    if (!moves_to_core_0(SCHED_FIFO)) is_possible = false;
    const auto start = steady_clock::now();
    nuq_serv_lock(&lock);
    waited = steady_clock::now() - start;
    nuq_serv_unlock(&lock);
  });
  holder.join();
  other.join();
  if (!is_possible) GTEST_SKIP() << "threads may have no real-time priority here";
  EXPECT_LT(waited, milliseconds(400));
}

}  // namespace
