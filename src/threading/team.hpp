#pragma once

#include <omp.h>

#include <algorithm>

#include "threading/cores_left.hpp"
#include "threading/team_delay.hpp"

namespace nuq {

// The only place that opens a parallel region. body(rank, size) gets the threads really granted, which may be fewer than
// asked: split by `size`, or loop over parts that were counted before. One thread or fewer runs without a region.
template <class Body>
void run_team(int threads, Body&& body) {
  const int wanted = std::min(members_beside_others(threads), nuq_core_region_cap);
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

// Runs body(part) for each of `parts` pieces of work on whatever team is granted.
template <class Body>
void run_parts(int threads, long parts, Body&& body) {
  run_team(static_cast<int>(std::min<long>(threads, parts)), [&](int rank, int size) {
    for (long part = rank; part < parts; part += size) body(part);
  });
}

}  // namespace nuq
