// The FFT library's own memory functions. It calls them through five variables, which the first commit of the process fills:
// from the core layer's allocator, or from an arena that the caller supplies. Work areas of this layer's threads come from
// make_work.

#include <nuq/export.h>

#include <atomic>
#include <cstring>

#include "blas/round_up.hpp"
#include "fft/exports.hpp"
#include "platform/core/services.h"
#include "threading/service_locks.hpp"

namespace nuq {
namespace {

// While it isn't live, an arena only counts.
struct arena {
  char* next;
  std::int64_t is_live;

  char* take(std::size_t bytes) {
    char* const start = next;
    next += round_up(bytes, 64);
    return start;
  }
};

void* malloc_int(std::size_t bytes, std::size_t alignment, void*) { return nuq_serv_malloc(bytes, alignment); }
void* calloc_int(std::size_t count, std::size_t size, std::size_t alignment, void*) {
  return nuq_serv_calloc(count, size, alignment);
}
void* allocate_int(std::size_t bytes, std::size_t alignment, void*) { return nuq_serv_allocate(bytes, alignment); }

void* malloc_ext(std::size_t bytes, std::size_t, void* from) {
  arena* const a = static_cast<arena*>(from);
  char* const start = a->take(bytes);
  return a->is_live ? start : nullptr;
}
void* calloc_ext(std::size_t count, std::size_t size, std::size_t alignment, void* from) {
  void* const start = malloc_ext(count * size, alignment, from);
  return start ? std::memset(start, 0, count * size) : nullptr;
}
void* allocate_ext(std::size_t bytes, std::size_t, void* from) { return static_cast<arena*>(from)->take(bytes); }
void free_ext(void*) {}

}  // namespace
}  // namespace nuq

extern "C" {

NUQ_VISIBLE dfti_malloc_t* dfti_malloc;
NUQ_VISIBLE dfti_calloc_t* dfti_calloc;
NUQ_VISIBLE dfti_malloc_t* dfti_allocate;
NUQ_VISIBLE dfti_free_t* dfti_free;
NUQ_VISIBLE dfti_free_t* dfti_deallocate;

void nuq_dft_dfti_mem_methods_init(std::int64_t uses_arena) {
  static constinit std::atomic<bool> done{false};
  if (done.load(std::memory_order_acquire)) return;
  const nuq::lock_scope lock(nuq::service_locks.fft_memory);
  if (done.load(std::memory_order_relaxed)) return;
  dfti_malloc = uses_arena ? nuq::malloc_ext : nuq::malloc_int;
  dfti_calloc = uses_arena ? nuq::calloc_ext : nuq::calloc_int;
  dfti_allocate = uses_arena ? nuq::allocate_ext : nuq::allocate_int;
  dfti_free = uses_arena ? nuq::free_ext : nuq_serv_free;
  dfti_deallocate = uses_arena ? nuq::free_ext : nuq_serv_deallocate;
  done.store(true, std::memory_order_release);
}

}  // extern "C"
