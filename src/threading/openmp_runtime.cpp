#include "threading/openmp_runtime.hpp"

#include <dlfcn.h>
#include <limits.h>
#include <link.h>
#include <omp.h>
#include <time.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <string_view>
#include <type_traits>

#include "platform/core/processor_mask.hpp"
#include "threading/service_locks.hpp"

namespace nuq {

struct foreign_runtime {
  int (*in_parallel)();
  int (*max_threads)();
  int (*thread_number)();
  int (*max_active_levels)();
  void (*meet)();
  omp_proc_bind_t (*proc_bind)();
  openmp_places places;
};

namespace {

// The functions of another runtime that the process has loaded. The handle is kept: the functions stay where they are.
const foreign_runtime* functions_of(const char* path) {
  void* const library = dlopen(path, RTLD_NOW | RTLD_NOLOAD);
  if (!library) return nullptr;
  foreign_runtime found;
  const auto find = [library](auto& function, const char* name) {
    function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(dlsym(library, name));
    return function != nullptr;
  };
  const bool complete = find(found.in_parallel, "omp_in_parallel") && find(found.max_threads, "omp_get_max_threads") &&
                        find(found.thread_number, "omp_get_thread_num") &&
                        find(found.max_active_levels, "omp_get_max_active_levels") && find(found.meet, "GOMP_barrier") &&
                        find(found.proc_bind, "omp_get_proc_bind") && find(found.places.count, "omp_get_num_places") &&
                        find(found.places.size, "omp_get_place_num_procs") &&
                        find(found.places.processors, "omp_get_place_proc_ids");
  if (!complete || found.in_parallel == omp_in_parallel) return nullptr;  // ours, if that compiler built us too
  static const foreign_runtime runtime = found;
  return &runtime;
}

std::int64_t clock_tick() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  return now.tv_sec * 1'000'000'000LL + now.tv_nsec;
}

// A search for the runtime of callers built with g++. Packages that bring a copy of it add letters of their own to its name.
struct library_search {
  explicit library_search(std::uint64_t searched) : searched_before(searched) {
    const lock_scope lock(service_locks.loader);
    dl_iterate_phdr(look_at, this);
  }

  static int look_at(dl_phdr_info* library, std::size_t, void* self) {
    auto& search = *static_cast<library_search*>(self);
    search.libraries = library->dlpi_adds;
    if (search.libraries == search.searched_before) return 1;
    const std::string_view path = library->dlpi_name;
    if (!path.substr(path.rfind('/') + 1).starts_with("libgomp") || path.size() >= sizeof search.found) return 0;
    path.copy(search.found, path.size());
    return 1;
  }

  const std::uint64_t searched_before;
  std::uint64_t libraries = 0;  // loaded so far
  char found[PATH_MAX] = "";
};

// A plug-in may bring the runtime at any time, but looking for it takes a lock of the loader, and the thread-count queries
// come here on every call. So the loader is asked once a clock tick (a few ms), and only searched when anything was loaded.
// Each answer is stored after the one it rests on: no thread trusts a search that hasn't ended.
const foreign_runtime* foreign() {
  static constinit std::atomic<const foreign_runtime*> known{nullptr};
  static constinit std::atomic<std::uint64_t> searched_libraries{0};
  static constinit std::atomic<std::int64_t> last_tick{-1};
  if (const foreign_runtime* runtime = known.load(std::memory_order_acquire)) return runtime;
  const std::int64_t tick = clock_tick();
  if (last_tick.load(std::memory_order_acquire) != tick) {
    const library_search search(searched_libraries.load(std::memory_order_acquire));
    if (*search.found) known.store(functions_of(search.found), std::memory_order_release);
    searched_libraries.store(search.libraries, std::memory_order_release);
    last_tick.store(tick, std::memory_order_release);
  }
  return known.load(std::memory_order_acquire);
}

}  // namespace

void start_openmp_runtime() {
  const foreign_runtime* const caller = foreign();
  const processor_mask before = processor_mask::of_this_thread();
  processor_mask allowed = before;
  if (caller && caller->proc_bind() != omp_proc_bind_false) caller->places.add_to(allowed);
  if (allowed != before) allowed.bind_this_thread();
  omp_get_num_places();
  if (allowed != before) before.bind_this_thread();
}

openmp_runtimes::openmp_runtimes() : foreign_(foreign()) {}

bool openmp_runtimes::in_parallel() const { return omp_in_parallel() || (foreign_ && foreign_->in_parallel()); }

bool openmp_runtimes::allows_nested() const {
  return (omp_in_parallel() || !foreign_ ? omp_get_max_active_levels() : foreign_->max_active_levels()) > 1;
}

int openmp_runtimes::max_threads() const {
  const int ours = std::max(1, omp_get_max_threads());  // anything when OMP_NUM_THREADS is no number
  return foreign_ ? std::min(ours, foreign_->max_threads()) : ours;
}

int openmp_runtimes::thread_number() const {
  return omp_in_parallel() || !foreign_ ? omp_get_thread_num() : foreign_->thread_number();
}

void openmp_runtimes::meet() const {
  if (!omp_in_parallel() && foreign_) return foreign_->meet();
#pragma omp barrier
}

}  // namespace nuq
