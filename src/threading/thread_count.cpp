// How many threads may this call use? Every threaded driver asks here first, so after the first query nothing takes a lock.

#include <nuq/service.h>

#include <algorithm>
#include <atomic>

#include "platform/core/services.h"
#include "threading/environment.hpp"
#include "threading/openmp_runtime.hpp"
#include "threading/service_locks.hpp"
#include "threading/settings.hpp"
#include "threading/thread_override.hpp"

namespace nuq {
namespace {

void read_topology() {
  int packages = 1, physical = 1, logical = 1;
  nuq_serv_cpu_topology(&packages, &physical, &logical);
  settings.logical_cores = logical;
  settings.physical_cores = physical;
  settings.cpu_packages = packages;
  settings.cores_per_package = physical / std::max(packages, 1);
  settings.hyper_threading = physical != logical;
}

void read_environment_and_topology() {
  static constinit bool done = false;
  const lock_scope lock(service_locks.env_read);
  if (done) return;
  nuq_read_threads_env();
  start_openmp_runtime();
  read_topology();
  done = true;
}

// The OpenMP runtime prepares only those forks that begin after its start, which was here. The others go first: a child that
// is forked while the first region starts would wait for threads that it doesn't have.
void ensure_threads_env() {
  static constinit std::atomic<bool> done{false};
  if (done.load(std::memory_order_acquire)) return;
  read_environment_and_topology();
  let_waiting_forks_pass();
  done.store(true, std::memory_order_release);
}

// The count that somebody chose for the domain or for all; 0 when nobody did.
int chosen_count(int domain) {
  const int own = settings.num_threads[domain];
  return own > 0 ? own : std::max<int>(settings.num_threads[NUQ_DOMAIN_ALL], 0);
}

// Processes that share the machine and didn't choose a count get their part of its cores, or one thread if their
// message-passing library can't bear threads.
int share_of_machine(int count) {
  if (settings.nuq_mpi_thread_level <= 0) return 1;
  return std::max(1, std::min(count, settings.physical_cores / settings.nuq_mpi_ppn));
}

int max_threads(int domain) {
  if (const int own = thread_override(); own > 0) return own;
  ensure_threads_env();
  const bool dynamic = settings.nuq_dynamic != 0;
  const openmp_runtimes runtimes;
  if (dynamic && runtimes.in_parallel()) return 1;

  const int chosen = chosen_count(domain);
  const int wanted = chosen > 0 ? chosen : runtimes.max_threads();
  if (!dynamic) return wanted;

  const int count = std::min<int>(wanted, settings.physical_cores);
  if (settings.mpi_safety != not_set) return settings.mpi_safety ? count : 1;
  const bool shares_machine = settings.nuq_mpi_ppn != not_set && chosen == 0 && settings.omp_num_threads <= 0;
  return shares_machine ? share_of_machine(count) : count;
}

int after_first_use(const setting& value) {
  ensure_threads_env();
  return value;
}

}  // namespace
}  // namespace nuq

using nuq::after_first_use;
using nuq::settings;

extern "C" {

int nuq_serv_get_max_threads() { return nuq::max_threads(NUQ_DOMAIN_ALL); }

int nuq_serv_domain_get_max_threads(int domain) {
  return nuq::max_threads(domain > 0 && domain < nuq::domain_count ? domain : NUQ_DOMAIN_ALL);
}

int nuq_serv_get_dynamic() { return after_first_use(settings.nuq_dynamic); }
int nuq_serv_get_num_stripes() { return after_first_use(settings.nuq_num_stripes); }
int nuq_serv_get_ncpus() { return after_first_use(settings.cpu_packages); }
int nuq_serv_get_ncorespercpu() { return after_first_use(settings.cores_per_package); }
int nuq_serv_get_ht() { return after_first_use(settings.hyper_threading); }
int nuq_serv_get_nlogicalcores() { return after_first_use(settings.logical_cores); }
int nuq_serv_omp_in_parallel() { return nuq::openmp_runtimes().in_parallel(); }
int nuq_serv_get_thread_layer() { return 0; }

}  // extern "C"
