#pragma once

#include <omp.h>

#include <algorithm>
#include <atomic>

#include "threading/team_delay.hpp"

extern "C" int nuq_core_region_cap;  // threads that a region is granted at most; tests lower it

namespace nuq {

// Parallel regions that this thread has begun.
inline constinit thread_local unsigned regions_begun = 0;

// The only place that opens a parallel region. body(rank, size) gets the threads really granted, which may be fewer than
// asked: split by `size`, or loop over parts that were counted before. One thread or fewer runs without a region.
template <class Body>
void run_team(int threads, Body&& body) {
  const int wanted = std::min(threads, nuq_core_region_cap);
  if (wanted <= 1) {
    body(0, 1);
    return;
  }
  ++regions_begun;
  const auto called = nuq_core_team_delay.start();
#pragma omp parallel num_threads(wanted)
  {
    nuq_core_team_delay.note(called);
    body(omp_get_thread_num(), omp_get_num_threads());
  }
}

// Calls the threads for nothing: they wake, and spin or sleep behind it, as is set. How long it takes says nothing about cores.
inline void run_empty_region(int threads) {
  const int wanted = std::min(threads, nuq_core_region_cap);
  if (wanted <= 1) return;
  ++regions_begun;
#pragma omp parallel num_threads(wanted)
  std::atomic_thread_fence(std::memory_order_seq_cst);  // compilers remove a region that does nothing
}

// Runs body(part) for each of `parts` pieces of work on whatever team is granted.
template <class Body>
void run_parts(int threads, long parts, Body&& body) {
  run_team(static_cast<int>(std::min<long>(threads, parts)), [&](int rank, int size) {
    for (long part = rank; part < parts; part += size) body(part);
  });
}

}  // namespace nuq
