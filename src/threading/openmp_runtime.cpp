#include "threading/openmp_runtime.hpp"

#include <dlfcn.h>
#include <link.h>
#include <omp.h>
#include <time.h>

#include <algorithm>
#include <atomic>
#include <cstdint>

namespace nuq {

struct foreign_runtime {
  int (*in_parallel)();
  int (*max_threads)();
  int (*thread_number)();
};

namespace {

// The runtime of callers built with g++, if the process has it. The handle is kept: the functions stay where they are.
const foreign_runtime* look_up() {
  void* const library = dlopen("libgomp.so.1", RTLD_NOW | RTLD_NOLOAD);
  if (!library) return nullptr;
  const auto function = [library](const char* name) { return reinterpret_cast<int (*)()>(dlsym(library, name)); };
  static const foreign_runtime runtime{function("omp_in_parallel"), function("omp_get_max_threads"),
                                       function("omp_get_thread_num")};
  return &runtime;
}

std::int64_t clock_tick() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  return now.tv_sec * 1'000'000'000LL + now.tv_nsec;
}

std::uint64_t libraries_loaded_so_far() {
  std::uint64_t count = 0;
  const auto read_count = [](dl_phdr_info* info, std::size_t, void* result) {
    *static_cast<std::uint64_t*>(result) = info->dlpi_adds;
    return 1;
  };
  dl_iterate_phdr(read_count, &count);
  return count;
}

// A plug-in may bring the runtime at any time, but looking for it costs 20 µs and a lock of the loader, and the thread-count
// queries come here on every call. So the loader is asked once a clock tick (a few ms) whether anything was loaded, and only
// then searched. Each answer is stored after the one it rests on: no thread trusts a search that hasn't ended.
const foreign_runtime* foreign() {
  static constinit std::atomic<const foreign_runtime*> known{nullptr};
  static constinit std::atomic<std::uint64_t> searched_libraries{0};
  static constinit std::atomic<std::int64_t> last_tick{-1};
  if (const foreign_runtime* runtime = known.load(std::memory_order_acquire)) return runtime;
  const std::int64_t tick = clock_tick();
  if (last_tick.load(std::memory_order_acquire) != tick) {
    const std::uint64_t libraries = libraries_loaded_so_far();
    if (searched_libraries.load(std::memory_order_acquire) != libraries) {
      if (const foreign_runtime* runtime = look_up()) known.store(runtime, std::memory_order_release);
      searched_libraries.store(libraries, std::memory_order_release);
    }
    last_tick.store(tick, std::memory_order_release);
  }
  return known.load(std::memory_order_acquire);
}

}  // namespace

openmp_runtimes::openmp_runtimes() : foreign_(foreign()) {}

bool openmp_runtimes::in_parallel() const { return omp_in_parallel() || (foreign_ && foreign_->in_parallel()); }

int openmp_runtimes::max_threads() const {
  const int ours = omp_get_max_threads();
  return foreign_ ? std::min(ours, foreign_->max_threads()) : ours;
}

int openmp_runtimes::thread_number() const {
  return omp_in_parallel() || !foreign_ ? omp_get_thread_num() : foreign_->thread_number();
}

}  // namespace nuq
