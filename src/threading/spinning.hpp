#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <climits>

extern "C" {
int kmp_get_blocktime() __attribute__((weak));  // of the OpenMP runtime that we bring
void kmp_set_blocktime(int milliseconds) __attribute__((weak));

extern int nuq_core_region_cap;  // threads that a region is granted at most; tests lower it
}

// For how long members spin behind a region, ready for the next. Then they sleep, and begin late wherever they run: it says
// nothing about cores. While a process has more OpenMP threads than cores, all of them sleep at once.
namespace nuq {

inline std::chrono::milliseconds spinning_time() {
  return std::chrono::milliseconds(kmp_get_blocktime ? kmp_get_blocktime() : 200);
}
inline bool members_sleep_at_once() { return spinning_time().count() == 0; }

// From the next region on. Returns what let_members_spin takes. Where members are to spin for ever, they do.
inline int let_members_sleep() {
  const int before = kmp_get_blocktime ? kmp_get_blocktime() : INT_MAX;
  if (before != INT_MAX) kmp_set_blocktime(0);
  return before;
}
inline void let_members_spin(int milliseconds) {
  if (milliseconds != INT_MAX) kmp_set_blocktime(milliseconds);
}

// Parallel regions that this thread has begun.
inline constinit thread_local unsigned regions_begun = 0;

// Calls the threads for nothing: they wake, and spin or sleep behind it, as is set. How long it takes says nothing about cores.
inline void run_empty_region(int threads) {
  const int wanted = std::min(threads, nuq_core_region_cap);
  if (wanted <= 1) return;
  ++regions_begun;
#pragma omp parallel num_threads(wanted)
  std::atomic_thread_fence(std::memory_order_seq_cst);  // compilers remove a region that does nothing
}

// Members that the next teams leave out would spin on for a while, and disturb those that work.
inline void send_to_sleep(int threads) {
  const int before = let_members_sleep();
  run_empty_region(threads);
  let_members_spin(before);
}

}  // namespace nuq
