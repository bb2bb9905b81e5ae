// The process: its time, its environment, its end, and what is released then.

#include <nuq/service.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <new>

#include "platform/core/services.h"

namespace nuq {
namespace {

struct cleanup {
  void (*function)(void*);
  void* argument;
  cleanup* before;
};

// Initialised by the loader, not by code: other libraries register while they are being loaded.
constinit std::atomic<cleanup*> last_cleanup{nullptr};

// One that is registered meanwhile runs next. The loader may end this layer before the threading layer, whose memory comes back
// to this one.
__attribute__((destructor)) void run_cleanups() {
  nuq_serv_thr_cleanup();
  while (cleanup* last = last_cleanup.load(std::memory_order_acquire)) {
    if (!last_cleanup.compare_exchange_strong(last, last->before)) continue;
    last->function(last->argument);
    delete last;
  }
}

}  // namespace
}  // namespace nuq

extern "C" {

int nuq_serv_core_register_cleanup(void (*function)(void*), void* argument) {
  auto* entry = new (std::nothrow) nuq::cleanup{function, argument, nuq::last_cleanup.load()};
  if (!entry) return 1;
  while (!nuq::last_cleanup.compare_exchange_weak(entry->before, entry)) {
  }
  return 0;
}

// The C library allows one thread to end the process. Threads of a team often find the same reason together.
void nuq_serv_exit(int code) {
  static std::atomic<bool> ending{false};
  static thread_local bool ended_here = false;
  if (ended_here) std::_Exit(code);
  if (ending.exchange(true)) {
    for (;;) pause();
  }
  ended_here = true;
  std::exit(code);
}

double nuq_serv_dsecnd() { return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count(); }

int nuq_serv_getenv(const char* name, char* buffer, int size) {
  if (size < 1) return 0;
  buffer[0] = '\0';
  const char* value = std::getenv(name);
  if (!value) return 0;
  const std::size_t length = std::min<std::size_t>(std::strlen(value), size - 1);
  std::memcpy(buffer, value, length);
  buffer[length] = '\0';
  return static_cast<int>(length);
}

}  // extern "C"
