/*
 * Times a Poisson solver in two and three dimensions against itself on one thread and against a
 * solver put together from FFTW. That one transforms along all axes but the last, solves a
 * tridiagonal system along the last axis for each mode, and transforms back. Its closure keeps the
 * plan and its own array, while ours works on a grid that includes the boundary.
 */
#include <nuq/poisson.h>

#include "support/turns.hpp"
#include "threading/local_threads.hpp"
#include "threading/team.hpp"

// Dirichlet problems, against the same solver made of FFTW's sine transforms and one loop for the tridiagonal systems, all on
// as many threads. "kernel" is our solver on one thread.
namespace nuq::bench {
namespace {

using index_t = std::int64_t;

// n points inside along each axis. The sweeps go mode by mode.
auto fftw_solver(int dimensions, int n, int threads) {
  const reference_library fftw("libfftw3_threads.so.3", "libfftw3-double3");
  // FFTW wants its threads set up before any plan is made, and the thread count applies to plans
  // made after it is set.
  fftw.get<int()>("fftw_init_threads")();
  fftw.get<void(int)>("fftw_plan_with_nthreads")(threads);
  using plan_many =
      void*(int, const int*, int, double*, const int*, int, int, double*, const int*, int, int, const int*, unsigned);
  auto* const plan = fftw.get<plan_many>("fftw_plan_many_r2r");
  auto* const execute = fftw.get<void(void*)>("fftw_execute");
  const index_t modes = dimensions == 2 ? n : index_t{n} * n;
  // The size is rounded up because aligned_alloc wants a multiple of the alignment: 63 by 63
  // points take 31752 bytes and get 31808.
  auto* const x = static_cast<double*>(std::aligned_alloc(64, (modes * n * 8 + 63) / 64 * 64));
  const int lengths[] = {n, n}, kinds[] = {7, 7};  // the sine transform of inner points
  void* const transform = plan(dimensions - 1, lengths, n, x, nullptr, 1, static_cast<int>(modes), x, nullptr, 1,
                               static_cast<int>(modes), kinds, 0);
  // Filled only after planning, since planning with flags 0 tries out transforms and overwrites
  // the array.
  std::fill_n(x, modes * n, 1e-3);
  return [=] {
    execute(transform);
    run_team(threads, [=](int rank, int size) {
      std::vector<double> a(n);
      // Neighbouring ranks share the same bound, so no mode is left out or done twice. With 63
      // modes on 8 threads, rank 0 takes 0 to 6 and rank 7 takes 55 to 62.
      for (index_t i = modes * rank / size; i < modes * (rank + 1) / size; ++i) {
        double before = 0, value = 0;
        for (int k = 0; k < n; ++k) {
          // Elimination with 2.5 on the diagonal and -1 beside it. The factors go 0.4, 0.476 and
          // on towards 0.5, so the divisor never comes near zero.
          before = a[k] = 1 / (2.5 - before);
          value = x[i + k * modes] = (x[i + k * modes] + value) * before;
        }
        for (int k = n - 2; k >= 0; --k) x[i + k * modes] += a[k] * x[i + (k + 1) * modes];
      }
    });
    execute(transform);
  };
}

void solve(benchmark::State& state) {
  const int dimensions = static_cast<int>(state.range(0)), threads = static_cast<int>(state.range(2));
  // Points are those inside: 63 of them make 64 intervals, and the grid has 65 points a side with
  // the boundary.
  const index_t n = state.range(1) + 1, intervals[] = {n, n, n};
  const double lengths[] = {1, 1, 1};
  const local_threads limit(threads);
  nuq_poisson_handle handle;
  nuq_poisson_create(&handle, dimensions, intervals, lengths, dimensions == 2 ? "DDDD" : "DDDDDD", 0);
  std::vector<double> grid((n + 1) * (n + 1) * (dimensions == 2 ? 1 : n + 1));
  const auto run = [&] { nuq_poisson_d_solve(handle, grid.data(), nullptr); };
  compare(
      state, run,
      [&] {
        const local_threads alone(1);
        run();
      },
      [&] { return fftw_solver(dimensions, static_cast<int>(n) - 1, threads); });
  // The closures use the handle, so it is freed only after the comparison.
  nuq_poisson_free(&handle);
}
BENCHMARK(solve)
    ->ArgNames({"dimensions", "points", "threads"})
    ->ArgsProduct({{2}, {63, 255, 2047}, {1, 8}})
    ->ArgsProduct({{3}, {31, 255}, {1, 8}})
    ->UseManualTime()
    ->Iterations(3)
    ->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
