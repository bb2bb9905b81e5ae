#include "fft/distributed/bands.hpp"

#include <omp.h>

#include <algorithm>

#include "fft/distributed/records.hpp"
#include "threading/team.hpp"

void nuq_cfft_get_thread_band_info(std::uint64_t items, std::uint64_t* first, std::uint64_t* count) {
  const nuq::band own = nuq::band_of(items, omp_get_thread_num(), omp_get_num_threads());
  *first = own.first;
  *count = own.count;
}

// A region also for one thread, unlike run_team: the function may ask for its band, and would get that of a thread in the
// caller's region.
void nuq_cfft_do_parallel(void (*function)(int thread, int threads, void* argument), void* argument) {
#pragma omp parallel num_threads(std::clamp(nuq_core_region_cap, 1, omp_get_max_threads()))
  function(omp_get_thread_num(), omp_get_num_threads(), argument);
}
