#include "platform/core/services/idle_memory.hpp"

#include <pthread.h>
#include <semaphore.h>
#include <signal.h>
#include <time.h>

#include <atomic>

#include "platform/core/services.h"

namespace nuq {
namespace {

// Set up by the loader, since other libraries allocate in their initialisers.
constinit std::atomic<bool> is_watched{false}, is_ending{false};
bool has_watcher = false;  // belongs to the thread that has set is_watched
pthread_t watcher;
sem_t bell;  // zeros are a semaphore at 0

bool release(bool all) {
  const bool has_blocks = release_idle_blocks(all), has_buffers = release_idle_buffers(all);
  return has_blocks || has_buffers;
}

void sleep_for_a_second() {
  timespec end;
  clock_gettime(CLOCK_MONOTONIC, &end);
  ++end.tv_sec;
  sem_clockwait(&bell, CLOCK_MONOTONIC, &end);
}

void* watch(void*) {
  while (!is_ending) {
    if (release(false)) {
      sleep_for_a_second();
      continue;
    }
    is_watched = false;
    // What was kept since the look had no reason to ring.
    if (release(false) && !is_watched.exchange(true)) continue;
    sem_wait(&bell);
  }
  return nullptr;
}

// Signals are for the program's own threads.
bool start_watcher() {
  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  const bool is_started = pthread_create(&watcher, nullptr, watch, nullptr) == 0;
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  if (is_started) pthread_setname_np(watcher, "nuq_idle_memory");
  return is_started;
}

void end_watch(void*) {
  is_ending = true;
  if (!has_watcher) return;
  sem_post(&bell);
  pthread_join(watcher, nullptr);
}

__attribute__((constructor)) void prepare_for_fork_and_end() {
  nuq_serv_core_register_cleanup(end_watch, nullptr);
  pthread_atfork(nullptr, nullptr, [] {
    is_watched = has_watcher = false;
    sem_init(&bell, 0, 0);
  });
}

}  // namespace

void watch_idle_memory() {
  if (is_watched.load(std::memory_order_relaxed) || is_ending.load(std::memory_order_relaxed) || is_watched.exchange(true))
    return;
  if (has_watcher) {
    sem_post(&bell);
    return;
  }
  has_watcher = true;  // it may look, and find nothing, before it is seen here that it has started
  if (start_watcher()) return;
  has_watcher = false;
  is_watched = false;
}

}  // namespace nuq

extern "C" void nuq_core_release_memory() { nuq::release(true); }
