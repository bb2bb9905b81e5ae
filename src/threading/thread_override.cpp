// The calling thread's own thread count, which wins over every other setting. It lives in thread-specific storage whose key
// is made on first use and deleted when the library is unloaded, so that threads outliving the library keep nothing of it.

#include "threading/thread_override.hpp"

#include <limits.h>
#include <nuq/service.h>
#include <pthread.h>

#include <atomic>
#include <cstdint>

#include "threading/service_locks.hpp"

namespace nuq {
namespace {

struct tls_slot {
  pthread_key_t key;
  std::atomic<bool> created;
};
tls_slot tls_key_thr;

// Threads have no key of this number: what they store there is dropped and what they read is null.
constexpr pthread_key_t no_key = PTHREAD_KEYS_MAX;

void nuq_tls_destroy(void* slot) {
  auto* const tls = static_cast<tls_slot*>(slot);
  if (tls->created.exchange(false)) pthread_key_delete(tls->key);
}

void ensure_tls_key() {
  if (tls_key_thr.created.load(std::memory_order_acquire)) return;
  const lock_scope lock(service_locks.override_key);
  if (tls_key_thr.created.load(std::memory_order_relaxed)) return;
  if (pthread_key_create(&tls_key_thr.key, nullptr) != 0) tls_key_thr.key = no_key;
  nuq_serv_thr_register_cleanup(nuq_tls_destroy, &tls_key_thr);
  tls_key_thr.created.store(true, std::memory_order_release);
}

}  // namespace

int thread_override() {
  ensure_tls_key();
  return static_cast<int>(reinterpret_cast<std::intptr_t>(pthread_getspecific(tls_key_thr.key)));
}

}  // namespace nuq

extern "C" int nuq_serv_set_num_threads_local(int count) {
  const int before = nuq::thread_override();
  pthread_setspecific(nuq::tls_key_thr.key, reinterpret_cast<void*>(static_cast<std::intptr_t>(count)));
  return before;
}
