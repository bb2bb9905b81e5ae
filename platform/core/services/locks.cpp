// Spin locks on words of the caller, and giving up the processor.

#include <immintrin.h>
#include <sched.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "platform/core/services.h"

namespace nuq {
namespace {

// A thread of real-time priority yields to its like alone: an ordinary one on its core, which may hold the lock, wouldn't go
// on.
bool yields_to_all() {
  const int policy = sched_getscheduler(0) & ~SCHED_RESET_ON_FORK;
  return policy != SCHED_FIFO && policy != SCHED_RR;
}

// Where other programs use the cores, a thread that yields comes back after their turn, often milliseconds late, while one that
// sleeps gets its core soon after it wakes. So after a yield that took long, all threads sleep for a while in its place.
void give_the_core_away() {
  using clock = std::chrono::steady_clock;
  constexpr clock::duration long_yield = std::chrono::microseconds(100);
  constexpr int memory = 50;  // times the yield: trying again costs little
  static std::atomic<clock::rep> sleeps_until{0};

  if (!yields_to_all()) return std::this_thread::sleep_for(std::chrono::microseconds(50));
  const clock::time_point start = clock::now();
  if (start.time_since_epoch().count() < sleeps_until.load(std::memory_order_relaxed)) {
    return std::this_thread::sleep_for(std::chrono::microseconds(1));  // the system makes that fifty
  }
  sched_yield();
  const clock::time_point end = clock::now();
  if (end - start < long_yield) return;
  sleeps_until.store((end + memory * (end - start)).time_since_epoch().count(), std::memory_order_relaxed);
}

}  // namespace
}  // namespace nuq

extern "C" {

void nuq_serv_thread_yield() { nuq::give_the_core_away(); }

void nuq_serv_lock(int32_t* word) {
  constexpr int spins_before_yield = 5000;
  for (int spins = 0; __atomic_exchange_n(word, 1, __ATOMIC_ACQUIRE); ++spins) {
    while (__atomic_load_n(word, __ATOMIC_RELAXED)) {
      if (++spins < spins_before_yield) {
        _mm_pause();
      } else {
        nuq_serv_thread_yield();
      }
    }
  }
}

void nuq_serv_unlock(int32_t* word) { __atomic_store_n(word, 0, __ATOMIC_RELEASE); }

}  // extern "C"
