#pragma once

#include <nuq/export.h>

#include <cstdint>

// The process's table of generated kernels: 4096 buckets, each a chain of entries behind a reader/writer lock of its own, and a
// count of kernels behind another lock. Entries are only ever added, until somebody cleans the table up; so a chain that was
// read under the lock stays valid without it.
//
// Who adds an entry holds the bucket's write lock from reading its head to storing the new one. Nobody may wait for the count's
// lock while holding a bucket's: the clean-up takes them in the other order.
struct jit_hashtable_entry {
  std::uint64_t key[12];  // only callers know what it says
  jit_hashtable_entry* next;
  void* kernel;  // the generator object, owned by the entry, or null
};

constexpr std::int64_t nuq__blas_jit_buckets = 4096;

NUQ_EXTERN_C_BEGIN
NUQ_VISIBLE void nuq__blas_read_with_lock_jit_hashtable(jit_hashtable_entry** head, std::int64_t bucket);
NUQ_VISIBLE void nuq__blas_read_lock_jit_hashtable(std::int64_t bucket);
NUQ_VISIBLE void nuq__blas_read_unlock_jit_hashtable(std::int64_t bucket);
NUQ_VISIBLE void nuq__blas_write_lock_jit_hashtable(std::int64_t bucket);
NUQ_VISIBLE void nuq__blas_write_unlock_jit_hashtable(std::int64_t bucket);
NUQ_VISIBLE void nuq__blas_lock_total_jits(void);
NUQ_VISIBLE void nuq__blas_unlock_total_jits(void);
NUQ_VISIBLE void nuq__blas_read_no_lock_jit_hashtable(jit_hashtable_entry** head, std::int64_t bucket);
NUQ_VISIBLE void nuq__blas_write_jit_hashtable(jit_hashtable_entry* head, std::int64_t bucket);
NUQ_VISIBLE void nuq__blas_incr_number_jits(void); /* under the count's lock */
NUQ_VISIBLE std::int64_t nuq__blas_get_total_jits(void);
NUQ_VISIBLE void nuq__blas_clean_jit_hashtable(void);
NUQ_EXTERN_C_END
