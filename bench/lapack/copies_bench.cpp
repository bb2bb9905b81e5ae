// Routines that only move elements, against their unthreaded twins.

#include <numeric>
#include <random>

#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "support/turns.hpp"

namespace nuq::bench {
namespace {

// As an LU factorization interchanges `rows` rows in the other columns, with one pivot in `incx` entries.
template <class T>
void laswp(benchmark::State& state, index_t incx) {
  // Pivots lie step entries apart whatever the sign of incx; the sign only tells laswp which end
  // to begin at. With incx = -1 the interchanges run from the last row back to the first, the
  // order that undoes a forward pass.
  const index_t columns = state.range(0), order = state.range(1), one = 1, rows = state.range(2), step = std::abs(incx);
  std::vector<T> a(order * columns, T(1));
  std::vector<index_t> ipiv(rows * step);
  std::mt19937 engine(1);
  // Pivots count from one, and row i + 1 is exchanged only with itself or a later row, as partial
  // pivoting does. With order = rows = 129 the last pivot can only be 129. The range would be
  // empty if rows exceeded order. The fixed seed gives the same pivots in each run.
  for (index_t i = 0; i < rows; ++i) ipiv[i * step] = std::uniform_int_distribution<index_t>(i + 1, order)(engine);
  // The matrix is never restored between calls. All its elements are 1, so it looks the same after
  // any number of interchanges.
  const auto run = [&](const auto& laswp) { laswp(&columns, a.data(), &order, &one, &rows, ipiv.data(), &incx); };
  compare_with_twin(state, [&] { run(driver::laswp); }, [&] { run(core::xlaswp); });
}

void dlaswp(benchmark::State& state, index_t incx) { laswp<double>(state, incx); }
void zlaswp(benchmark::State& state, index_t incx) { laswp<cdouble>(state, incx); }

void dlacpy(benchmark::State& state, const char* uplo) {
  const index_t n = state.range(0);
  const std::vector<double> a(n * n, 1);
  std::vector<double> b(n * n);
  const auto run = [&](const auto& lacpy) { lacpy(uplo, &n, &n, a.data(), &n, b.data(), &n); };
  compare_with_twin(state, [&] { run(driver::lacpy); }, [&] { run(core::xlacpy); });
}

void dlaset(benchmark::State& state, const char* uplo) {
  const index_t n = state.range(0);
  // Off the diagonal goes alpha and onto it beta, so "A" writes the identity matrix, while "L"
  // leaves the elements above the diagonal as they are.
  const double alpha = 0, beta = 1;
  std::vector<double> a(n * n);
  const auto run = [&](const auto& laset) { laset(uplo, &n, &n, &alpha, &beta, a.data(), &n); };
  compare_with_twin(state, [&] { run(driver::laset); }, [&] { run(core::xlaset); });
}

void laswp_sizes(benchmark::internal::Benchmark* benchmark) {
  // The three numbers are columns, order and rows, as laswp reads them.
  benchmark->Args({129, 129, 1})->Args({129, 129, 16})->Args({129, 129, 129})->Args({500, 500, 32})->Args({1000, 1000, 128});
  benchmark->Args({8000, 8000, 128})->Args({8000, 8000, 8000})->Apply(in_turns);
}
void square_sizes(benchmark::internal::Benchmark* benchmark) {
  benchmark->Arg(101)->Arg(200)->Arg(500)->Arg(1000)->Arg(8000)->Apply(in_turns);
}

BENCHMARK_CAPTURE(dlaswp, forward, 1)->Apply(laswp_sizes);
BENCHMARK_CAPTURE(dlaswp, backward, -1)->Apply(laswp_sizes);
BENCHMARK_CAPTURE(zlaswp, forward, 1)->Apply(laswp_sizes);
BENCHMARK_CAPTURE(dlacpy, full, "A")->Apply(square_sizes);
BENCHMARK_CAPTURE(dlacpy, upper, "U")->Apply(square_sizes);
BENCHMARK_CAPTURE(dlaset, full, "A")->Apply(square_sizes);
BENCHMARK_CAPTURE(dlaset, lower, "L")->Apply(square_sizes);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
