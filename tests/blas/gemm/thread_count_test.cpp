/*
 * Compares the team size that choose_team returns with a table of expected sizes. Every row names
 * its own instantiation of the template and passes the processor class, the available threads and
 * the shape as plain arguments, so one loop serves four element types and no product is computed.
 */
#include "blas/gemm/thread_count.hpp"

#include <gtest/gtest.h>

namespace nuq {
namespace {

TEST(GemmThreads, GrowWithTheWork) {
  struct row {
    const char* name;
    team_choice (*choose)(int cpu_class, int available, index_t m, index_t n, index_t k);
    int cpu_class, available;
    index_t m, n, k;
    int team;
  };
  const auto s = choose_team<float>, d = choose_team<double>, z = choose_team<cdouble>, bf16 = choose_team<bf16bf16f32>;
  // With m * n * k as the work, 10 * 10 * 240 = 24000 still gives one thread and 10 * 10 * 560 =
  // 56000 gives all four. In the tall rows the row count is the limit: 300 rows at 24 or more each
  // occupy 12 threads, since a 13th would leave 23.
  for (const row& r : {
           row{"order 200", d, 5, 8, 200, 200, 200, 8},
           row{"order 16", d, 5, 4, 16, 16, 16, 1},
           row{"just below the threshold", d, 5, 4, 10, 10, 239, 1},
           row{"at the threshold a team of 4 doesn't pay yet", d, 5, 4, 10, 10, 240, 1},
           row{"enough for all four", d, 5, 4, 10, 10, 560, 4},
           row{"half the work with AVX-512", d, 7, 4, 10, 10, 240, 1},
           row{"large teams shrink in steps", d, 5, 40, 40, 40, 60, 12},
           row{"k = 0", d, 7, 8, 1000, 1000, 0, 1},
           row{"one thread there is", d, 5, 1, 1000, 1000, 1000, 1},
           row{"tall, enough rows for all", s, 5, 32, 1000, 20, 1000, 32},
           row{"tall, 24 rows each", s, 5, 32, 300, 20, 1000, 12},
           row{"no tall rule with AVX-512", s, 7, 32, 300, 20, 1000, 32},
           row{"low precision keeps rows too", bf16, 5, 16, 300, 2, 100000, 12},
           row{"many-core, small", d, 6, 16, 20, 50, 200, 16},
           row{"many-core, deep", d, 6, 16, 8, 8, 64, 16},
           row{"many-core, not deep enough", d, 6, 16, 16, 16, 40, 1},
           row{"many-core, one-thread limits", z, 6, 16, 16, 30, 32, 1},
       }) {
    EXPECT_EQ(r.choose(r.cpu_class, r.available, r.m, r.n, r.k).team, r.team) << r.name;
  }
}

}  // namespace
}  // namespace nuq
