#pragma once

#include <immintrin.h>

#include <atomic>
#include <cstdint>

#include "platform/core/services.h"

// Meeting and waiting inside a parallel region, without the runtime's barrier: only the threads of one group wait for each
// other, so that several groups of a team can meet at the same time.
namespace nuq {

inline constexpr int NUQ_BARRIER_YIELD_MAX_CYCLES = 5000;

// The rule of every spin wait: pause for a while, then give the core away. A wait that never yields stalls as soon as
// there are more threads than free cores.
template <class Condition>
void spin_until(Condition&& reached) {
  for (int cycles = 0; !reached();) {
    if (cycles < NUQ_BARRIER_YIELD_MAX_CYCLES) {
      ++cycles;
      _mm_pause();
    } else {
      nuq_serv_thread_yield();
    }
  }
}

}  // namespace nuq

// Both counts only grow, so that the next meeting needs no reset. They stand on cache lines of their own: arrivals don't
// disturb the line on which the others spin.
struct nuq_barrier {
  alignas(64) std::atomic<std::uint64_t> arrived{0};
  alignas(64) std::atomic<std::uint64_t> released{0};
};

inline void nuq_barrier_init(nuq_barrier* bar) {
  bar->arrived.store(0, std::memory_order_relaxed);
  bar->released.store(0, std::memory_order_relaxed);
}

// rank 0 is the master, who releases the others once all n - 1 of them have arrived.
inline void nuq_barrier_wait(nuq_barrier* bar, int rank, std::uint64_t n) {
  if (n == 1) return;
  const std::uint64_t target = bar->released.load(std::memory_order_acquire) + n - 1;
  if (rank != 0) {
    bar->arrived.fetch_add(1, std::memory_order_acq_rel);
    nuq::spin_until([&] { return bar->released.load(std::memory_order_acquire) >= target; });
    return;
  }
  nuq::spin_until([&] { return bar->arrived.load(std::memory_order_acquire) >= target; });
  bar->released.store(target, std::memory_order_release);
}
