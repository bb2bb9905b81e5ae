// Many products in one call, against a parallel loop over the kernel and against the reference once for each.

#include "blas/drivers.hpp"
#include "blas/kernels.hpp"
#include "support/turns.hpp"
#include "threading/team.hpp"

namespace nuq::bench {
namespace {

// Measures many equal square products in three ways: one strided batch call, a parallel loop that
// gives each product to the kernel, and a serial loop over the reference's dgemm_. The three read
// the same a and b and write the same c, in which matrix i begins at i * square. They go to
// compare as callables, of which the last receives the library, looks up the symbol and returns
// the closure to run.
void dgemm(benchmark::State& state) {
  const index_t count = state.range(0), order = state.range(1), square = order * order;
  const int order32 = static_cast<int>(order);
  // With beta at one half, c settles instead of growing: for order 8 each run adds 4 to half of
  // the old value, so 0 becomes 4, 6, 7 and tends to 8.
  const double alpha = 1, beta = 0.5;
  const std::vector<double> a(count * square, 1), b(count * square, 0.5);
  std::vector<double> c(count * square, 0);
  compare(
      state,
      [&] {
        driver::gemm_batch_strided("N", "N", &order, &order, &order, &alpha, a.data(), &order, &square, b.data(), &order,
                                   &square, &beta, c.data(), &order, &square, &count);
      },
      [&] {
#pragma omp parallel for schedule(static)
        // Each pass writes its own square of c, so the threads need no lock.
        for (index_t i = 0; i < count; ++i) {
          xgemm("N", "N", &order, &order, &order, &alpha, &a[i * square], &order, &b[i * square], &order, &beta, &c[i * square],
                &order);
        }
      },
      [&](const reference_library& library) {
        using function = void(const char*, const char*, const int*, const int*, const int*, const double*, const double*,
                              const int*, const double*, const int*, const double*, double*, const int*);
        const auto gemm = library.get<function>("dgemm_");
        // The looked-up function is a local of the outer lambda and has to be copied; the operands
        // outlive compare and can stay references.
        return [&, gemm] {
          for (index_t i = 0; i < count; ++i) {
            gemm("N", "N", &order32, &order32, &order32, &alpha, &a[i * square], &order32, &b[i * square], &order32, &beta,
                 &c[i * square], &order32);
          }
        };
      });
}

BENCHMARK(dgemm)->Args({10000, 8})->Args({1000, 32})->Args({64, 200})->Apply(in_turns);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
