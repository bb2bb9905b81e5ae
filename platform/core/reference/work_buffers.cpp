#include <atomic>
#include <cstddef>

// The archive's routines get their work buffers from one pool behind a lock, where the threads of a team would queue up in every
// call. The linker sends them here instead: a thread leaves its buffer in a place that it hardly shares with others, and finds it
// there the next time, still in its cache. Threads come and go; the places, and with them the kept buffers, stay as few.
extern "C" {
void* __real_blas_memory_alloc(int purpose);
void __real_blas_memory_free(void* buffer);
}

namespace {

constexpr std::size_t places = 128;  // the pool has twice as many buffers
struct alignas(64) {
  std::atomic<void*> buffer;
} kept[places];

std::atomic<void*>& own_place() {
  static std::atomic<std::size_t> threads;
  thread_local const std::size_t place = threads.fetch_add(1, std::memory_order_relaxed) % places;
  return kept[place].buffer;
}

}  // namespace

extern "C" {
void* __wrap_blas_memory_alloc(int purpose) {
  void* buffer = own_place().exchange(nullptr, std::memory_order_acquire);
  return buffer ? buffer : __real_blas_memory_alloc(purpose);
}

void __wrap_blas_memory_free(void* buffer) {
  void* empty = nullptr;
  if (!own_place().compare_exchange_strong(empty, buffer, std::memory_order_release, std::memory_order_relaxed))
    __real_blas_memory_free(buffer);
}
}
