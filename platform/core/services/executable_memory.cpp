// Memory for generated code: whole pages of their own, either writable or executable.

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>

#include "platform/core/services.h"
#include "platform/core/services/test_failures.hpp"

namespace {

// Each region takes one of the 65,530 memory maps that the system allows a process. Without any left, nobody in the process
// would get memory or threads.
constexpr int most_regions = 16384;
constinit std::atomic<int> regions{0};

}  // namespace

extern "C" {

void* nuq_serv_jit_alloc(size_t bytes, size_t alignment) {
  if (alignment > static_cast<size_t>(getpagesize()) || nuq::test_wants_failure(bytes)) return nullptr;
  const bool is_allowed = regions.fetch_add(1) < most_regions;
  void* const region =
      is_allowed ? mmap(nullptr, std::max<size_t>(bytes, 1), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0)
                 : MAP_FAILED;
  if (region != MAP_FAILED) return region;
  --regions;
  return nullptr;
}

void nuq_serv_jit_free(void* region, size_t bytes) {
  if (!region) return;
  munmap(region, std::max<size_t>(bytes, 1));
  --regions;
}

int nuq_serv_jit_set_exec(void* region, size_t bytes, int executable) {
  return mprotect(region, bytes, PROT_READ | (executable ? PROT_EXEC : PROT_WRITE)) == 0;
}

}  // extern "C"
