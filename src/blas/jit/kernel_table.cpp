#include "blas/jit/kernel_table.h"

#include <pthread.h>

#include <atomic>
#include <utility>

#include "blas/jit/assembler.h"
#include "platform/core/services.h"
#include "threading/barrier.hpp"

namespace {

// Twice the readers that have come, and 1 while a writer is there. A reader that finds a writer has been counted already and
// waits for it alone; a writer waits until nobody is left.
constexpr std::uint32_t writer = 1, reader = 2;

jit_hashtable_entry* heads[nuq__blas_jit_buckets];
std::atomic<std::uint32_t> locks[nuq__blas_jit_buckets];
std::atomic<std::int64_t> total;
std::int32_t total_lock;

void release(jit_hashtable_entry* entry) {
  while (entry) {
    jit_hashtable_entry* next = entry->next;
    // Objects of all element types have this base, and it begins where they do.
    delete static_cast<nuq_blas_jit_code*>(entry->kernel);
    nuq_serv_free(entry);
    entry = next;
  }
}

// Whoever held them doesn't exist in a forked child. A chain is whole at any moment: a new entry is there with one store.
void free_locks_in_forked_child() {
  for (std::atomic<std::uint32_t>& lock : locks) {
    if (lock != 0) lock = 0;
  }
  total_lock = 0;
}

// Nothing is cleaned up at the end of the process: other threads may still run these kernels.
[[maybe_unused]] const int registered = pthread_atfork(nullptr, nullptr, free_locks_in_forked_child);

}  // namespace

extern "C" {

void nuq__blas_read_lock_jit_hashtable(std::int64_t bucket) {
  locks[bucket].fetch_add(reader);
  nuq::spin_until([&] { return !(locks[bucket].load(std::memory_order_acquire) & writer); });
}
void nuq__blas_read_unlock_jit_hashtable(std::int64_t bucket) { locks[bucket].fetch_sub(reader); }

void nuq__blas_write_lock_jit_hashtable(std::int64_t bucket) {
  nuq::spin_until([&] {
    std::uint32_t free = 0;
    return locks[bucket].compare_exchange_strong(free, writer);
  });
}
void nuq__blas_write_unlock_jit_hashtable(std::int64_t bucket) { locks[bucket].fetch_sub(writer); }

void nuq__blas_read_with_lock_jit_hashtable(jit_hashtable_entry** head, std::int64_t bucket) {
  nuq__blas_read_lock_jit_hashtable(bucket);
  *head = heads[bucket];
  nuq__blas_read_unlock_jit_hashtable(bucket);
}
void nuq__blas_read_no_lock_jit_hashtable(jit_hashtable_entry** head, std::int64_t bucket) { *head = heads[bucket]; }
void nuq__blas_write_jit_hashtable(jit_hashtable_entry* head, std::int64_t bucket) { heads[bucket] = head; }

void nuq__blas_lock_total_jits() { nuq_serv_lock(&total_lock); }
void nuq__blas_unlock_total_jits() { nuq_serv_unlock(&total_lock); }
void nuq__blas_incr_number_jits() { total.store(total.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed); }
std::int64_t nuq__blas_get_total_jits() { return total.load(std::memory_order_relaxed); }

void nuq__blas_clean_jit_hashtable() {
  nuq__blas_lock_total_jits();
  for (std::int64_t i = 0; i < nuq__blas_jit_buckets; ++i) nuq__blas_write_lock_jit_hashtable(i);
  for (jit_hashtable_entry*& head : heads) release(std::exchange(head, nullptr));
  total.store(0, std::memory_order_relaxed);
  for (std::int64_t i = 0; i < nuq__blas_jit_buckets; ++i) nuq__blas_write_unlock_jit_hashtable(i);
  nuq__blas_unlock_total_jits();
}

}  // extern "C"
