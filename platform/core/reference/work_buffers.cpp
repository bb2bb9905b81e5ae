// The work buffers of the archive's routines. The archive's own come from one pool behind a lock, where the threads of a team
// queue up in every call; when memory is short it asks the system for ever, and with too many threads it ends the process. The
// linker sends the routines here instead. A thread finds the buffer of its last call again, still in its cache, and one that
// gets none waits for another's.

#include <pthread.h>
#include <sys/mman.h>

#include <array>
#include <atomic>
#include <cstddef>

#include "platform/core/services.h"
#include "platform/core/services/idle_memory.hpp"
#include "threading/barrier.hpp"

namespace nuq {
namespace {

constexpr std::size_t buffer_bytes = std::size_t{128} << 20;  // what the archive was built for

struct alignas(64) work_buffer {
  std::atomic<bool> taken;
  std::atomic<void*> start;  // null before its first use
  std::atomic<int> looks;    // of the watcher of idle memory, since its last use
};
constinit std::array<work_buffer, 1024> buffers{};
thread_local std::size_t latest = 0;

void* map_buffer() {
  void* const start = mmap(nullptr, buffer_bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  return start == MAP_FAILED ? nullptr : start;
}

struct search {
  void* found = nullptr;
  bool others_have_some = false;
};

search take_buffer() {
  search result;
  bool memory_left = true;
  for (std::size_t i = 0; i < buffers.size(); ++i) {
    const std::size_t index = (latest + i) % buffers.size();
    work_buffer& buffer = buffers[index];
    if (!buffer.start && !memory_left) continue;
    if (buffer.taken.load(std::memory_order_relaxed) || buffer.taken.exchange(true, std::memory_order_acquire)) {
      result.others_have_some = true;
      continue;
    }
    if (!buffer.start) buffer.start = map_buffer();
    if (buffer.start) {
      latest = index;
      result.found = buffer.start;
      return result;
    }
    memory_left = false;
    buffer.taken.store(false, std::memory_order_release);
  }
  return result;
}

void* wait_for_buffer() {
  search latest_search;
  spin_until([&] {
    latest_search = take_buffer();
    return latest_search.found || !latest_search.others_have_some;
  });
  if (latest_search.found) return latest_search.found;
  nuq_serv_print(1, 1089, 1, "BLAS");
  nuq_serv_exit(1);
  return nullptr;
}

// The other threads, which had taken them, don't exist in a forked child.
void free_buffers_in_child() {
  for (work_buffer& buffer : buffers) buffer.taken = false;
}

__attribute__((constructor)) void prepare_for_fork_and_end() {
  pthread_atfork(nullptr, nullptr, free_buffers_in_child);
  nuq_serv_core_register_cleanup([](void*) { release_idle_buffers(true); }, nullptr);
}

}  // namespace

// Other threads may go on to compute, also at the end of the process.
bool release_idle_buffers(bool all) {
  bool some_are_left = false;
  for (work_buffer& buffer : buffers) {
    if (!buffer.start) continue;
    const bool is_idle = all || ++buffer.looks > looks_before_release;
    if (!is_idle || buffer.taken.exchange(true, std::memory_order_acquire)) {
      some_are_left = true;
      continue;
    }
    if (void* const start = buffer.start.exchange(nullptr)) munmap(start, buffer_bytes);
    buffer.taken.store(false, std::memory_order_release);
  }
  return some_are_left;
}

}  // namespace nuq

extern "C" {

void* __wrap_blas_memory_alloc(int) {
  void* const start = nuq::take_buffer().found;
  return start ? start : nuq::wait_for_buffer();
}

void __wrap_blas_memory_free(void* start) {
  std::size_t index = nuq::latest;
  while (nuq::buffers[index].start != start) index = (index + 1) % nuq::buffers.size();
  nuq::buffers[index].looks.store(0, std::memory_order_relaxed);
  nuq::buffers[index].taken.store(false, std::memory_order_release);
  nuq::watch_idle_memory();
}

}  // extern "C"
