// The table of generated kernels: many threads in few buckets, and the clean-up.

#include "blas/jit/kernel_table.h"

#include <gtest/gtest.h>

#include <new>

#include "blas/jit/generator.h"
#include "platform/core/services.h"
#include "support/new_process.hpp"
#include "support/switches.hpp"
#include "threading/team.hpp"

namespace nuq::test {
namespace {

// The smallest generator, on which generate is never called. The clean-up only needs an object
// that it can delete.
void* make_kernel() { return new nuq_blas_jit_gemm_t<double>(1, 1, 1, 1, 1, 1, 1, 1, 'N', 'N', 'C', 1); }

// The entry belongs to the table once it is inserted: the tests never free one themselves, and the
// clean-up has to.
jit_hashtable_entry* make_entry(std::uint64_t key, void* kernel) {
  return new (nuq_serv_malloc(sizeof(jit_hashtable_entry), 64)) jit_hashtable_entry{{key}, nullptr, kernel};
}

void insert(jit_hashtable_entry* entry, std::int64_t bucket) {
  // Reading the head and replacing it must happen under one write lock. Otherwise two threads
  // could link to the same head, and one of their entries would be lost.
  nuq__blas_write_lock_jit_hashtable(bucket);
  nuq__blas_read_no_lock_jit_hashtable(&entry->next, bucket);
  nuq__blas_write_jit_hashtable(entry, bucket);
  nuq__blas_write_unlock_jit_hashtable(bucket);
  // The total has a lock of its own, taken only after that of the bucket is released, so the two
  // are never nested here.
  nuq__blas_lock_total_jits();
  nuq__blas_incr_number_jits();
  nuq__blas_unlock_total_jits();
}

int length(std::int64_t bucket) {
  jit_hashtable_entry* entry;
  // Entries are only put in front and their links don't change afterwards, so a head that is no
  // longer the newest still leads through a complete chain. All keys in these tests are below
  // 1000, so every intact entry counts.
  nuq__blas_read_with_lock_jit_hashtable(&entry, bucket);
  int count = 0;
  for (; entry; entry = entry->next) count += entry->key[0] < 1000;
  return count;
}

TEST(KernelTable, KeepsEveryEntryOfManyThreads) {
  constexpr int threads = 8, rounds = 200;
  run_team(threads, [&](int rank, int size) {
    // Stepping by the actual team size covers 0 to 1599 once even if the team is smaller than
    // asked for. From 1000 on the keys repeat, and the duplicates must be kept too.
    for (int i = rank; i < threads * rounds; i += size) {
      insert(make_entry(i % 1000, nullptr), i % 2);
      EXPECT_GT(length(i % 2), 0);
    }
  });
  EXPECT_EQ(length(0) + length(1), threads * rounds);
  EXPECT_EQ(nuq__blas_get_total_jits(), threads * rounds);
  nuq__blas_clean_jit_hashtable();
  EXPECT_EQ(length(0) + length(1), 0);
  EXPECT_EQ(nuq__blas_get_total_jits(), 0);
}

TEST(KernelTable, CleanUpReleasesEntriesAndKernelsOnce) {
  const std::int64_t allocations = controls().allocations;
  insert(make_entry(1, make_kernel()), 4095);
  insert(make_entry(2, nullptr), 4095);
  insert(make_entry(3, make_kernel()), 4095);
  nuq__blas_clean_jit_hashtable();
  // The second call finds an empty table and must not release anything again.
  nuq__blas_clean_jit_hashtable();
  EXPECT_EQ(controls().allocations, allocations);
}

TEST(KernelTable, AForkedChildFindsItsLocksFree) {
  nuq__blas_read_lock_jit_hashtable(0);
  nuq__blas_write_lock_jit_hashtable(1);
  nuq__blas_lock_total_jits();
  // The locks are held by the parent at this moment. If the child inherited them as taken, its
  // first insert would wait forever. The expected count of 2 relies on both buckets being empty,
  // as the clean-up in the tests above leaves them.
  const int added = in_new_process([] {
    insert(make_entry(1, nullptr), 0);
    insert(make_entry(1, nullptr), 1);
    return length(0) + length(1);
  });
  EXPECT_EQ(added, 2);
  nuq__blas_unlock_total_jits();
  nuq__blas_write_unlock_jit_hashtable(1);
  nuq__blas_read_unlock_jit_hashtable(0);
}

}  // namespace
}  // namespace nuq::test
