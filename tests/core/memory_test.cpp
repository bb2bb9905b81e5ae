#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <barrier>
#include <cstring>
#include <fstream>
#include <thread>
#include <vector>

#include "platform/core/reference/blas.hpp"
#include "platform/core/services.h"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

constexpr std::size_t megabyte = std::size_t{1} << 20;

TEST(Allocator, BlocksAreAlignedAndTellTheirSize) {
  for (const std::size_t bytes : {std::size_t{0}, std::size_t{1}, std::size_t{1000}, 3 * megabyte + 1}) {
    for (const std::size_t alignment : {0, 8, 64, 128, 4096}) {
      SCOPED_TRACE(testing::Message() << bytes << " bytes, alignment " << alignment);
      char* block = static_cast<char*>(nuq_serv_allocate(bytes, alignment));
      ASSERT_NE(block, nullptr);
      EXPECT_EQ(reinterpret_cast<std::uintptr_t>(block) % (alignment ? alignment : 16), 0u);
      std::memset(block, 1, bytes);
      EXPECT_EQ(nuq_serv_block_size(block), bytes);
      std::int64_t words_in_front[2];
      std::memcpy(words_in_front, block - 16, 16);
      EXPECT_EQ(words_in_front[0], static_cast<std::int64_t>(bytes) + 24);
      EXPECT_EQ(words_in_front[1], 0);
      nuq_serv_free(block);
    }
  }
  nuq_serv_free(nullptr);
  nuq_serv_deallocate(nullptr);
}

TEST(Allocator, RefusesSizesBeyondTheAddressSpace) {
  EXPECT_EQ(nuq_serv_allocate(SIZE_MAX - 8, 128), nullptr);
  EXPECT_EQ(nuq_serv_calloc(SIZE_MAX / 2, 4, 128), nullptr);
}

TEST(Allocator, ResizingKeepsContentsAndAZeroedBlockIsZeroWhenReused) {
  char* block = static_cast<char*>(nuq_serv_malloc(2 * megabyte, 128));
  std::memset(block, 7, 2 * megabyte);
  block = static_cast<char*>(nuq_serv_realloc(block, 3 * megabyte));
  EXPECT_EQ(block[2 * megabyte - 1], 7);
  block = static_cast<char*>(nuq_serv_realloc(block, 10));
  EXPECT_EQ(block[9], 7);
  nuq_serv_deallocate(block);
  const char* zeros = static_cast<char*>(nuq_serv_calloc(2, megabyte, 128));
  EXPECT_EQ(std::count(zeros, zeros + 2 * megabyte, 0), static_cast<std::ptrdiff_t>(2 * megabyte));
  nuq_serv_free(const_cast<char*>(zeros));
}

TEST(Allocator, KeepsLargeBlocksForTheNextCallWithinItsBound) {
  if (nuq_serv_get_fast_mm_status() != 0) GTEST_SKIP() << "off under the address sanitizer";
  void* block = nuq_serv_allocate(64 * megabyte, 128);
  nuq_serv_deallocate(block);
  void* small = nuq_serv_allocate(20 * megabyte, 128);
  EXPECT_NE(small, block) << "a small request took the large block";
  EXPECT_EQ(nuq_serv_allocate(60 * megabyte, 128), block);
  nuq_serv_deallocate(block);
  nuq_serv_deallocate(small);

  std::vector<void*> many(12);
  for (void*& each : many) each = nuq_serv_allocate(100 * megabyte, 128);
  for (void* each : many) nuq_serv_deallocate(each);
  EXPECT_LE(mallinfo2().hblkhd, 513 * megabyte);
}

// A call that makes the same requests again gets its own blocks, whichever it asks for first.
TEST(Allocator, GivesTheSmallestKeptBlockThatFits) {
  if (nuq_serv_get_fast_mm_status() != 0) GTEST_SKIP() << "off under the address sanitizer";
  for (const std::size_t unit : {megabyte / 16, megabyte}) {
    void *const large = nuq_serv_allocate(9 * unit, 128), *const small = nuq_serv_allocate(5 * unit, 128);
    nuq_serv_deallocate(large);
    nuq_serv_deallocate(small);
    EXPECT_EQ(nuq_serv_allocate(5 * unit, 128), small) << unit;
    EXPECT_EQ(nuq_serv_allocate(9 * unit, 128), large) << unit;
    nuq_serv_deallocate(small);
    nuq_serv_deallocate(large);
  }
}

std::size_t resident_bytes() {
  std::size_t all, resident;
  std::ifstream("/proc/self/statm") >> all >> resident;
  return resident * getpagesize();
}

// A block, and what a product needs in the routines underneath.
void use_memory() {
  constexpr std::int64_t order = 1000;
  constexpr double one = 1;
  static const std::vector<double> a(order * order);
  static std::vector<double> c(order * order);
  nuq_ref_dgemm("N", "N", &order, &order, &order, &one, a.data(), &order, a.data(), &order, &one, c.data(), &order, 1, 1);
  void* const block = nuq_serv_allocate(100 * megabyte, 128);
  std::memset(block, 1, 100 * megabyte);
  nuq_serv_free(block);
}

TEST(Allocator, GivesKeptMemoryBackWhenAskedAndWhenNobodyUsesIt) {
  if (nuq_serv_get_fast_mm_status() != 0) GTEST_SKIP() << "off under the address sanitizer";
  use_memory();
  nuq_core_release_memory();
  const std::size_t most = resident_bytes() + 3 * megabyte;
  use_memory();
  EXPECT_GT(resident_bytes(), most + 90 * megabyte);
  nuq_core_release_memory();
  EXPECT_LT(resident_bytes(), most);

  for (int round = 0; round < 2; ++round) {  // the second one wakes the watcher
    use_memory();
    for (int tenths = 0; tenths < 200 && resident_bytes() >= most; ++tenths) usleep(100'000);
    EXPECT_LT(resident_bytes(), most);
  }
}

// Smaller blocks stay with their thread, which may do nothing more for long.
TEST(Allocator, GivesBackWhatWaitingThreadsKeep) {
  if (nuq_serv_get_fast_mm_status() != 0) GTEST_SKIP() << "off under the address sanitizer";
  constexpr int members = 16;
  constexpr std::size_t bytes = 900'000;
  std::barrier step(members + 1);
  std::vector<std::thread> threads;
  for (int t = 0; t < members; ++t) {
    threads.emplace_back([&] {
      for (int round = 0; round < 2; ++round) {
        step.arrive_and_wait();
        void* blocks[4];
        for (void*& block : blocks) std::memset(block = nuq_serv_allocate(bytes, 128), 1, bytes);
        for (void* block : blocks) nuq_serv_free(block);
        step.arrive_and_wait();
      }
      step.arrive_and_wait();
    });
  }
  nuq_core_release_memory();
  const std::size_t most = resident_bytes() + 10 * megabyte;
  for (const bool is_asked : {true, false}) {
    step.arrive_and_wait();
    step.arrive_and_wait();
    EXPECT_GT(resident_bytes(), most + 30 * megabyte);
    if (is_asked) nuq_core_release_memory();
    for (int tenths = 0; !is_asked && tenths < 200 && resident_bytes() >= most; ++tenths) usleep(100'000);
    EXPECT_LT(resident_bytes(), most);
  }
  step.arrive_and_wait();
  for (std::thread& thread : threads) thread.join();
}

// One block for two callers would be overwritten by the other. Meanwhile others give back what is kept.
TEST(Allocator, ThreadsAndForkedChildrenGetBlocksOfTheirOwn) {
  std::atomic<bool> stop{false};
  std::atomic<int> overwritten{0};
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; ++t) {
    threads.emplace_back([&, t] {
      const std::size_t step = t % 2 ? megabyte : megabyte / 5;
      for (std::size_t bytes = step; !stop; bytes = bytes % (8 * step) + step) {
        volatile int* block = static_cast<int*>(nuq_serv_allocate(bytes, 128));
        for (std::size_t i = 0; i < bytes / sizeof(int); i += 1000) block[i] = t;
        for (std::size_t i = 0; i < bytes / sizeof(int); i += 1000) overwritten += block[i] != t;
        nuq_serv_deallocate(const_cast<int*>(block));
      }
    });
  }
  for (int i = 0; i < 50; ++i) {
    const auto use_blocks = [] {
      for (const std::size_t bytes : {megabyte, megabyte / 5}) nuq_serv_deallocate(nuq_serv_allocate(bytes, 128));
    };
    use_blocks();
    const pid_t child = fork();
    if (child == 0) {
      alarm(20);
      for (int threads = 0; threads < 10; ++threads) std::thread(use_blocks).join();
      use_blocks();
      nuq_core_release_memory();
      _exit(0);
    }
    nuq_core_release_memory();
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0) << "the child waits for a lock that nobody holds";
  }
  stop = true;
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(overwritten, 0);
}

TEST(Allocator, FailsAsTestsWant) {
  const std::int64_t before = controls().allocations;
  int failed = 0, calls = 0;
  with_each_allocation_failing([&] {
    ++calls;
    for (int i = 0; i < 3; ++i) {
      void* block = nuq_serv_allocate(10, 16);
      failed += !block;
      nuq_serv_free(block);
    }
  });
  EXPECT_EQ(calls, 4);
  EXPECT_EQ(failed, 3);
  const with larger(controls().fail_every_larger, std::int64_t{100});
  EXPECT_EQ(nuq_serv_malloc(101, 16), nullptr);
  void* block = nuq_serv_malloc(100, 16);
  EXPECT_EQ(controls().allocations, before + 1);
  nuq_serv_free(block);
}

// The sanitizer would look for the function's type in front of the code.
__attribute__((no_sanitize("undefined"))) int run(void* code) { return reinterpret_cast<int (*)()>(code)(); }

TEST(ExecutableMemory, RunsWhatWasWrittenAndCanBeWrittenAgain) {
  constexpr std::size_t bytes = 5000;
  auto* code = static_cast<unsigned char*>(nuq_serv_jit_alloc(bytes, 4096));
  ASSERT_NE(code, nullptr);
  for (const unsigned char answer : {42, 43}) {
    const unsigned char function[] = {0xb8, answer, 0, 0, 0, 0xc3};  // mov $answer, %eax; ret
    ASSERT_TRUE(nuq_serv_jit_set_exec(code, bytes, 0));
    std::memcpy(code, function, sizeof function);
    ASSERT_TRUE(nuq_serv_jit_set_exec(code, bytes, 1));
    EXPECT_EQ(run(code), answer);
  }
  nuq_serv_jit_free(code, bytes);
}

// The system allows a process so many memory maps.
TEST(ExecutableMemory, EndsBeforeOtherMemoryDoes) {
  std::vector<void*> regions;
  while (void* region = nuq_serv_jit_alloc(1, 4096)) {
    regions.push_back(region);
    nuq_serv_jit_set_exec(region, 1, regions.size() % 2);
  }
  EXPECT_GT(regions.size(), 10'000u);
  std::vector<std::thread> threads;
  for (int i = 0; i < 50; ++i) threads.emplace_back([] { nuq_serv_free(nuq_serv_malloc(megabyte, 64)); });
  for (std::thread& thread : threads) thread.join();
  for (void* region : regions) nuq_serv_jit_free(region, 1);
  void* const again = nuq_serv_jit_alloc(1, 4096);
  EXPECT_NE(again, nullptr);
  nuq_serv_jit_free(again, 1);
}

}  // namespace
}  // namespace nuq::test
