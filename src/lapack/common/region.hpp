#pragma once

#include "platform/core/lapack/services.hpp"
#include "threading/barrier.hpp"
#include "threading/team.hpp"

// Parallel regions whose members call BLAS and LAPACK routines, each on its own data. Loops that only move elements need no
// more than run_team.
//
// A body shares work out by its rank and meets the others at a nuq_barrier, never at a barrier, loop or single block of
// OpenMP: a team of one has no region of its own, and these would wait for the threads of a region that the caller is in.
namespace nuq {

// Threaded routines that the body calls stay on their member's thread. Returns the threads granted: later regions of the same
// call ask for no more.
template <class Body>
int run_region(int threads, const Body& body) {
  int granted = 1;
  run_team(threads, [&](int rank, int size) {
    nuq_lapack_omp_parallel_enter();
    if (rank == 0) granted = size;
    body(rank, size);
    nuq_lapack_omp_parallel_exit();
  });
  return granted;
}

// How far one thread has got, for those that follow it. Whatever it wrote before `publish` is there after `wait_for`. Words
// of an array stand on cache lines of their own, since neighbours are written and watched at the same time.
class alignas(64) progress_word {
 public:
  void publish(std::int64_t step) { step_.store(step, std::memory_order_release); }
  std::int64_t reached() const { return step_.load(std::memory_order_acquire); }
  void wait_for(std::int64_t step) const {
    spin_until([&] { return reached() >= step; });
  }

 private:
  std::atomic<std::int64_t> step_{0};
};

}  // namespace nuq
