/*
 * Runs eight matrix products at once in a new process whose address space is capped shortly
 * before, and checks that all of them still come out right. The cap is set after the thread team
 * has started, so it squeezes what the products allocate and not the threads themselves. The child
 * answers with its number of right products, and the parent compares that with the number of
 * threads.
 */
#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <fstream>
#include <vector>

#include "platform/core/reference/blas.hpp"
#include "support/new_process.hpp"

namespace nuq::test {
namespace {

// From now on the process gets so many bytes more of the address space.
void limit_memory(std::size_t bytes_more) {
  std::size_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  // The first number in statm is the size of the whole process in pages, so what is mapped already
  // doesn't count against bytes_more.
  const rlim_t limit = pages * getpagesize() + bytes_more;
  const rlimit both{limit, limit};
  setrlimit(RLIMIT_AS, &both);
}

TEST(WorkBuffers, ThreadsShareThemWhenMemoryIsShort) {
  const int right = in_new_process([] {
    mallopt(M_ARENA_MAX, 1);  // threads reserve nothing else
    constexpr std::int64_t order = 200;
    constexpr double one = 1, zero = 0;
    constexpr int threads = 8;
    const std::vector<double> ones(order * order, 1);
    std::vector<double> products(threads * order * order);
    std::atomic<int> right = 0;
#pragma omp parallel num_threads(threads)
    {
#pragma omp single
      // The barrier at the end of single holds all threads back until the limit is in force.
      limit_memory(std::size_t{300} << 20);  // two buffers and a bit
#pragma omp for
      for (int i = 0; i < threads; ++i) {
        double* c = &products[i * order * order];
        for (int times = 0; times < 20; ++times) {
          nuq_ref_dgemm("N", "N", &order, &order, &order, &one, ones.data(), &order, ones.data(), &order, &zero, c, &order, 1,
                        1);
        }
        // Each entry is a sum of 200 products of ones, so all 40000 entries must equal order.
        right += std::count(c, c + order * order, order) == order * order;
      }
    }
    return right.load();
  });
  EXPECT_EQ(right, 8);
}

}  // namespace
}  // namespace nuq::test
