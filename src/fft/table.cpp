// The threads that the FFT library runs work of its own on, through the table in its descriptors.

#include <nuq/service.h>

#include <algorithm>
#include <atomic>
#include <utility>

#include "fft/exports.hpp"
#include "platform/core/services.h"
#include "threading/barrier.hpp"
#include "threading/processor.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

int max_threads() { return nuq_serv_domain_get_max_threads(NUQ_DOMAIN_FFT); }

// Two cache lines that the members of a team or group use to meet.
struct alignas(64) sync_record {
  char bytes[128] = {};
};

// Fixed teams keep their size when fewer pieces are wanted, unless the dynamic mode is on.
int team_size(index_t count, bool is_dynamic) {
  const int most = max_threads();
  return most > count && (is_dynamic || nuq_serv_get_dynamic() != 0) ? static_cast<int>(count) : most;
}

// The team that the calling thread works in. A team of one may stand inside a region of the caller, whose barrier isn't ours.
struct membership {
  nuq_barrier* meeting;
  int rank, size;
};
thread_local membership own_team{};

// One of the failures, if there are any.
template <class Worker>
index_t status_of_team(int threads, const Worker& worker) {
  std::atomic<index_t> status{0};
  nuq_barrier meeting;
  run_team(threads, [&](int rank, int size) {
    const membership before = std::exchange(own_team, {&meeting, rank, size});
    if (const index_t own = worker(rank, size); own != 0) status.store(own, std::memory_order_relaxed);
    own_team = before;
  });
  return status.load(std::memory_order_relaxed);
}

template <bool is_dynamic>
index_t run_team_of_workers(index_t count, dft_team_worker* worker, void* argument) {
  if (count < 2) return worker(0, 1, argument);
  return status_of_team(team_size(count, is_dynamic), [=](int rank, int size) { return worker(rank, size, argument); });
}

template <bool is_dynamic>
index_t run_syncable_team(index_t count, dft_syncable_worker* worker, void* argument) {
  if (count < 2) return worker(nullptr, 0, 1, argument);
  sync_record sync;
  return status_of_team(team_size(count, is_dynamic), [&](int rank, int size) { return worker(&sync, rank, size, argument); });
}

// Threads that share a core get neighbouring numbers, so that they fall into one group.
int by_core(int rank, int size) {
  const int cores = nuq_serv_get_ncpus() * nuq_serv_get_ncorespercpu();
  return size % cores == 0 ? rank / cores + rank % cores * (size / cores) : rank;
}

index_t run_nested_team(int grouping, index_t count, index_t groups, dft_nested_worker* worker, void* argument) {
  if (count < 2) return worker(nullptr, 1, 0, 1, 0, argument);
  const int threads = team_size(count, grouping != 0);
  // Threads that the groups leave over form further ones, fewer than these.
  const index_t records = groups >= 1 && threads >= groups ? 2 * groups : 1;
  const work_array<sync_record> syncs = make_work<sync_record>(records);
  if (!syncs) return 1;
  std::fill_n(syncs.get(), records, sync_record{});
  const bool sorts_by_core = grouping != 0 && nuq_serv_cpu_detect() == processor::many_core;
  return status_of_team(threads, [&](int rank, int size) {
    const index_t each = groups > 0 ? size / groups : 0;
    if (each <= 1) return worker(syncs.get(), threads, rank, 1, 0, argument);
    const int number = sorts_by_core ? by_core(rank, size) : rank;
    return worker(syncs.get() + number / each, groups, number / each, each, number % each, argument);
  });
}

void barrier(index_t handle) {
  if (handle >= 0 && own_team.meeting) nuq_barrier_wait(own_team.meeting, own_team.rank, own_team.size);
}

int is_sequential() { return 0; }

index_t dispatch(int kind, index_t count, dft_team_worker* worker, void* argument) {
  return kind != 0 ? run_team_of_workers<true>(count, worker, argument) : run_team_of_workers<false>(count, worker, argument);
}

}  // namespace
}  // namespace nuq

extern "C" nuq::dft_thr_table* nuq_dft_bless_node_thr(nuq::dfti_descriptor* descriptor) {
  nuq::dft_thr_table* const table = descriptor->threads;
  if (table->get_dynamic) return table;
  *table = {nuq_serv_get_dynamic,
            nuq_serv_set_dynamic,
            nuq::max_threads,
            nuq_serv_get_ncorespercpu,
            nuq_serv_get_ncpus,
            table->get_cache_size,
            nuq::run_team_of_workers<false>,
            nuq::run_team_of_workers<true>,
            nuq::run_syncable_team<false>,
            nuq::run_syncable_team<true>,
            nuq::run_nested_team,
            nuq::barrier,
            nuq::is_sequential,
            nuq::dispatch};
  return table;
}
