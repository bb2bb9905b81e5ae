/*
 * Counts how many threads get a part that is not empty when run_in_one_region shares out a thin
 * solve, with a kernel that only counts in place of the real one.
 */
#include "blas/level3/triangular/one_region.hpp"

#include <atomic>

#include "tests/support/kernels.hpp"
#include "tests/support/numbers.hpp"

namespace nuq::test {
namespace {

std::atomic<int> busy_threads;

void count_part(const char*, const char*, const char*, const char*, const index_t* m, const index_t* n, const double*,
                const double*, const index_t*, double*, const index_t*, int, int, int, int) {
  busy_threads += *m > 0 && *n > 0;
}

// Kernels that took larger granules left most threads without a part, and nothing else would show it.
TEST(TriangularLeaf, ThinProblemsKeepAllThreadsBusy) {
  set_kernel("xdtrsm", count_part);
  for (const char* side : {"L", "R"}) {
    // Among 8 threads, 32 columns on the left make 4 for each, and 64 rows on the right make 8.
    const index_t order = 100, thin = *side == 'L' ? 32 : 64;
    const index_t m = *side == 'L' ? order : thin, n = *side == 'L' ? thin : order;
    std::vector<double> a(order * order), b(m * n);
    const double one = 1;
    thread_info ti;
    initialize_thread_info(&ti, 7, 8, 8);
    busy_threads = 0;
    int granted = 0;
    // The runtime may grant fewer than 8 threads, so the size of an actual team is the number to
    // expect. Only rank 0 writes it, which avoids a race.
    run_team(8, [&](int rank, int size) {
      if (rank == 0) granted = size;
    });
    run_in_one_region(
        make_triangular_problem<op_trsm, double>(side, "L", "N", "N", &m, &n, &one, a.data(), &order, b.data(), &m), ti);
    EXPECT_EQ(busy_threads, granted) << side;
  }
}

}  // namespace
}  // namespace nuq::test
