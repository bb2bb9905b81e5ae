// Multiplies two matrices on one thread and on all that the library would use, and reports both calls.

#include <nuq/blas.h>
#include <nuq/service.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <vector>

int main() {
  constexpr std::int64_t order = 2000;
  constexpr double one = 1, zero = 0;
  constexpr int ilp64 = 2;  // the interface's integers have 64 bits
  const std::vector<double> a(order * order, 0.5), b(order * order, 2);
  std::vector<double> c(order * order);

  // The best of three: the first call also loads the kernels and starts the threads.
  const auto seconds = [&](int threads) {
    nuq_serv_set_num_threads(threads);
    double best = 1e30;
    for (int run = 0; run < 3; ++run) {
      const auto start = std::chrono::steady_clock::now();
      nuq_blas_dgemm("N", "N", &order, &order, &order, &one, a.data(), &order, b.data(), &order, &zero, c.data(), &order);
      best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    nuq_serv_print_verbose_info(ilp64, "DGEMM(N,N,2000,2000,2000)", best);
    return best;
  };

  const int threads = nuq_serv_get_max_threads();
  const double alone = seconds(1), together = seconds(threads);
  std::printf("%d threads are %.1f times as fast as one: %.0f and %.0f GFLOPS\n", threads, alone / together,
              2e-9 * order * order * order / together, 2e-9 * order * order * order / alone);
  return c.front() == order && c.back() == order ? 0 : 1;
}
