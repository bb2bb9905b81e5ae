#pragma once

#include "direct_solver/analysis/routines.hpp"
#include "threading/barrier.hpp"

namespace nuq::solver {

// One of the threads that share out panels among themselves.
struct panel_thread {
  nuq_barrier* barrier;
  int rank;
  int size;
  std::int64_t* next;  // shared, too

  void meet() const { nuq_barrier_wait(barrier, rank, size); }
  // Before a new range. The last one must be finished by all.
  void begin(std::int64_t first) const {
    std::atomic_ref(*next).store(first, std::memory_order_relaxed);
    meet();
  }
  std::int64_t take() const {
    std::int64_t number;
    nuq_pds_get_jpanel(1, &number, next);
    return number;
  }
};

}  // namespace nuq::solver
