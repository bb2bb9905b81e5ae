// How many threads the solver may use, and which panel a thread takes next.

#include <nuq/service.h>

#include <atomic>

#include "direct_solver/analysis/routines.hpp"
#include "threading/openmp_runtime.hpp"

namespace nuq {
namespace {

// Within a region that can't have others in it.
bool must_stay_alone() {
  const openmp_runtimes runtimes;
  return runtimes.in_parallel() && !runtimes.allows_nested();
}

int solver_threads() { return must_stay_alone() ? 1 : nuq_serv_domain_get_max_threads(NUQ_DOMAIN_ZARELO); }
// On several processes the solver follows the library's own count.
int distributed_solver_threads() { return must_stay_alone() ? 1 : nuq_serv_get_max_threads(); }

// Groups count from 1. Each has a counter of its own, so that concurrent factorisations don't wait for each other.
void next_panel(std::int64_t group, std::int64_t* panel, std::int64_t* counters) {
  *panel = std::atomic_ref(counters[group - 1]).fetch_add(1, std::memory_order_relaxed);
}

}  // namespace
}  // namespace nuq

#define NUQ_SOLVER_THREADS(prefix, I)                                                                                 \
  extern "C" void prefix##pds_get_num_threads(I* count) { *count = nuq::solver_threads(); }                           \
  extern "C" void prefix##pds_get_omp_num_threads(I* count) { *count = nuq::solver_threads(); }                       \
  extern "C" I prefix##get_dynamic_zarelo() { return nuq_serv_get_dynamic(); }                                        \
  extern "C" std::int32_t prefix##zarelo_max_threads() { return nuq_serv_get_ncorespercpu() * nuq_serv_get_ncpus(); } \
  extern "C" void prefix##get_jpanel(I group, std::int64_t* panel, std::int64_t* counters) {                          \
    nuq::next_panel(group, panel, counters);                                                                          \
  }                                                                                                                   \
  extern "C" void prefix##sp_get_jpanel(I group, std::int64_t* panel, std::int64_t* counters) {                       \
    nuq::next_panel(group, panel, counters);                                                                          \
  }
NUQ_FOR_EACH_SOLVER_WIDTH(NUQ_SOLVER_THREADS)

void nuq_cpds_cpds_get_num_threads(std::int64_t* count) { *count = nuq::distributed_solver_threads(); }
void nuq_cpds_lp64_cpds_get_num_threads(std::int32_t* count) { *count = nuq::distributed_solver_threads(); }
