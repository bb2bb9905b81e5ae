#include <immintrin.h>
#include <nuq/service.h>

#include "platform/core/lapack/services.hpp"
#include "platform/core/services.h"

namespace {

// Regions may lie in each other on one thread: only the outermost bracket changes the thread's own count.
thread_local int depth = 0;
thread_local int count_before = 0;

}  // namespace

extern "C" {

void nuq_lapack_omp_parallel_enter() {
  if (depth++ == 0) count_before = nuq_serv_set_num_threads_local(1);
}

void nuq_lapack_omp_parallel_exit() {
  if (--depth == 0) nuq_serv_set_num_threads_local(count_before);
}

void nuq_lapack_busy_wait(nuq::index_t* counter) {
  constexpr nuq::index_t pauses_before_yield = 5000;
  if (++*counter < pauses_before_yield) {
    _mm_pause();
  } else {
    nuq_serv_thread_yield();
  }
}

}  // extern "C"
