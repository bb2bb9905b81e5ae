#pragma once

#include "poisson/buffers.hpp"

// The exported steps of a solve. Each has a worker, which the loop calls for some of its lines, and an entry point, which tells
// the loop how many lines there are and what buffers a thread needs.
namespace nuq::poisson {

inline index_t run_step(const pdepl_parallel_block* caller, pdepl_worker_fn* worker, index_t count, buffers needed) {
  pdepl_parallel_block block = *caller;
  block.count = count;
  for (int i = 0; i < needed.count; ++i) block.scratch[needed.first + i].bytes = needed.bytes;
  return nuq_pdepl_pl_parallel_for(worker, block);
}

}  // namespace nuq::poisson

// The entry point nuq_pdepl_<name> and its worker, as a rule nuq_pdepl_<name>_with_mp.
#define NUQ_POISSON_STEP(name, worker, entry) NUQ_POISSON_NAMED_STEP(name, nuq_pdepl_##name##_with_mp, worker, entry)
#define NUQ_POISSON_NAMED_STEP(name, worker_name, worker, entry)                                                        \
  extern "C" NUQ_VISIBLE std::int64_t worker_name(std::int64_t first, std::int64_t last, nuq::pdepl_parallel_block b) { \
    return worker(first, last, b);                                                                                      \
  }                                                                                                                     \
  extern "C" NUQ_VISIBLE std::int64_t nuq_pdepl_##name(const nuq::pdepl_parallel_block* b) { return entry(b, worker_name); }
