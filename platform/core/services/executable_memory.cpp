// Memory for generated code: whole pages of their own, either writable or executable.

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>

#include "platform/core/services.h"
#include "platform/core/services/test_failures.hpp"

extern "C" {

void* nuq_serv_jit_alloc(size_t bytes, size_t alignment) {
  if (alignment > static_cast<size_t>(getpagesize()) || nuq::test_wants_failure(bytes)) return nullptr;
  void* region = mmap(nullptr, std::max<size_t>(bytes, 1), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return region == MAP_FAILED ? nullptr : region;
}

void nuq_serv_jit_free(void* region, size_t bytes) {
  if (region) munmap(region, std::max<size_t>(bytes, 1));
}

int nuq_serv_jit_set_exec(void* region, size_t bytes, int executable) {
  return mprotect(region, bytes, PROT_READ | (executable ? PROT_EXEC : PROT_WRITE)) == 0;
}

}  // extern "C"
