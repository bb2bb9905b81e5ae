/*
 * Times solves with factored matrices and matrix norms on all threads and on one. The solves skip
 * the factorization: they fill in by hand what one would leave, with pivots that exchange nothing,
 * and set the threaded driver against the core routine. The norms have no such counterpart here,
 * so their twin is the same driver under a limit of one thread.
 */
#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "support/turns.hpp"
#include "threading/local_threads.hpp"

// Many right-hand sides, and norms, against the unthreaded twins.
namespace nuq::bench {
namespace {

void sytrs(benchmark::State& state) {
  const index_t n = state.range(0), nrhs = state.range(1);
  // The solution replaces b and the next run solves from there. The elements off the diagonal add
  // up to less than 0.003 a row even at n = 3000, so b changes little each time.
  std::vector<double> a(n * n, 1e-6), b(n * nrhs, 1);
  std::vector<index_t> ipiv(n);
  // A positive pivot i + 1 in row i + 1 means a block of one by one and no interchange.
  for (index_t i = 0; i < n; ++i) ipiv[i] = i + 1;
  for (index_t i = 0; i < n; ++i) a[i * (n + 1)] = 1;
  index_t info;
  compare_with_twin(
      state, [&] { driver::sytrs("L", &n, &nrhs, a.data(), &n, ipiv.data(), b.data(), &n, &info); },
      [&] { core::xsytrs("L", &n, &nrhs, a.data(), &n, ipiv.data(), b.data(), &n, &info); });
}
BENCHMARK(sytrs)
    ->ArgNames({"n", "nrhs"})
    ->Args({100, 8})
    ->Args({1000, 8})
    ->Args({1000, 500})
    ->Args({3000, 500})
    ->Apply(in_turns);

void gbtrs(benchmark::State& state) {
  const index_t n = state.range(0), nrhs = state.range(1), k = 10, ldab = 3 * k + 1;
  std::vector<double> ab(n * ldab, 1e-6), b(n * nrhs, 1);
  std::vector<index_t> ipiv(n);
  // In factored band storage the diagonal is row 2k, below the k rows for fill and the k
  // superdiagonals. With k = 10 a column has 31 elements, and its diagonal is at index 20.
  for (index_t i = 0; i < n; ++i) ab[i * ldab + 2 * k] = 1, ipiv[i] = i + 1;
  index_t info;
  compare_with_twin(
      state, [&] { driver::gbtrs("N", &n, &k, &k, &nrhs, ab.data(), &ldab, ipiv.data(), b.data(), &n, &info); },
      [&] { core::xgbtrs("N", &n, &k, &k, &nrhs, ab.data(), &ldab, ipiv.data(), b.data(), &n, &info); });
}
BENCHMARK(gbtrs)->ArgNames({"n", "nrhs"})->Args({300, 4})->Args({10000, 500})->Apply(in_turns);

void lange(benchmark::State& state) {
  const index_t n = state.range(0);
  const char letter = static_cast<char>(state.range(1));
  std::vector<double> a(n * n, 1), work(n);
  const auto one_thread = [&] {
    const local_threads alone(1);
    // The norm is otherwise unused, and the compiler could drop the call.
    benchmark::DoNotOptimize(driver::lange(&letter, &n, &n, a.data(), &n, work.data()));
  };
  compare_with_twin(
      state, [&] { benchmark::DoNotOptimize(driver::lange(&letter, &n, &n, a.data(), &n, work.data())); }, one_thread);
}
BENCHMARK(lange)->ArgNames({"n", "letter"})->ArgsProduct({{130, 1000, 4000}, {'M', 'O', 'I', 'F'}})->Apply(in_turns);

void lansy(benchmark::State& state) {
  const index_t n = state.range(0);
  const char letter = static_cast<char>(state.range(1));
  std::vector<double> a(n * n, 1), work(n);
  const auto run = [&] { benchmark::DoNotOptimize(driver::lansy(&letter, "L", &n, a.data(), &n, work.data())); };
  compare_with_twin(state, run, [&] {
    const local_threads alone(1);
    run();
  });
}
// 'I' is left out, as row and column sums of a symmetric matrix are equal and 'O' gives the same
// norm.
BENCHMARK(lansy)->ArgNames({"n", "letter"})->ArgsProduct({{130, 1000, 4000}, {'M', 'O', 'F'}})->Apply(in_turns);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
