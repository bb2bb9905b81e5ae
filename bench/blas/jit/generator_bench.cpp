// Generated kernels against the kernel library's ordinary product on one thread, and what it takes to generate one.

#include <benchmark/benchmark.h>

#include <memory>
#include <string>

#include "blas/jit/entry.h"
#include "blas/jit/generator.h"
#include "blas/kernels.hpp"
#include "platform/core/services.h"

namespace {

using nuq::index_t;

// Compares small products run by a generated kernel with the same products run by xgemm, and
// measures generation by itself. All three benchmarks build a problem from the row's arguments,
// which holds the operands and can generate a kernel for exactly those sizes and the instruction
// set chosen here. The kernel is made before the loop where its speed is measured, and inside the
// loop where its making is.
vecisa target() {
  const int processor = nuq_serv_cpu_detect();
  return processor >= 7 ? vecisa_avx512 : processor == 5 ? vecisa_avx2 : vecisa_avx;
}

// The order of the members matters: transa, m, n and k must come before the vectors and lda, whose
// initial values are computed from them.
template <class T>
struct problem {
  char transa;
  index_t m, n, k;
  T alpha = 1, beta = 1;
  std::vector<T> a = std::vector<T>(m * k, T(1)), b = std::vector<T>(k * n, T(1)), c = std::vector<T>(m * n, T(0));
  // A transposed A is stored as k by m, so its columns are k long. For m = 1 and k = 8, lda is 1
  // without transposition and 8 with it, while the storage stays at 8 elements.
  index_t lda = transa == 'N' ? m : k;

  explicit problem(const benchmark::State& state)
      : transa(state.range(0) ? 'T' : 'N'), m(state.range(1)), n(state.range(2)), k(state.range(3)) {}

  // The unique_ptr takes over the raw handle, so the generator is destroyed with its holder.
  std::unique_ptr<nuq_blas_jit_gemm_t<T>> generate() const {
    void* handle;
    nuq::jit::generate_kernel<T>(&handle, 'C', transa, 'N', m, n, k, &alpha, lda, k, &beta, m, target(), 0);
    return std::unique_ptr<nuq_blas_jit_gemm_t<T>>(static_cast<nuq_blas_jit_gemm_t<T>*>(handle));
  }
  void count(benchmark::State& state) const {
    // Operations of a single iteration; the rate counter multiplies them by the iterations and
    // divides by the time. A real product of order 8 counts 2 * 512 = 1024.
    const double operations = (nuq::is_complex<T> ? 8.0 : 2.0) * m * n * k;
    state.counters["GFLOP/s"] = benchmark::Counter(operations * 1e-9, benchmark::Counter::kIsIterationInvariantRate);
  }
};

template <class T>
void generated(benchmark::State& state) {
  problem<T> p(state);
  const auto generator = p.generate();
  // Without an entry point there is nothing to call, so the row ends with an error before the loop
  // begins.
  if (!generator->kernel_entry) return state.SkipWithError("no kernel");
  for (auto _ : state) nuq::jit::run_kernel(generator->kernel_entry, generator.get(), p.a.data(), p.b.data(), p.c.data());
  p.count(state);
}

template <class T>
void ordinary(benchmark::State& state) {
  problem<T> p(state);
  for (auto _ : state) {
    nuq::xgemm(&p.transa, "N", &p.m, &p.n, &p.k, &p.alpha, p.a.data(), &p.lda, p.b.data(), &p.k, &p.beta, p.c.data(), &p.m);
  }
  p.count(state);
}

template <class T>
void generation(benchmark::State& state) {
  problem<T> p(state);
  // The temporary dies at the end of the statement, so each iteration also pays for destroying the
  // generator.
  for (auto _ : state) benchmark::DoNotOptimize(p.generate());
}

void sizes(benchmark::internal::Benchmark* row) {
  row->ArgNames({"T", "m", "n", "k"});
  for (const int transposed : {0, 1}) {
    for (const int size : {2, 4, 8, 16, 32, 64}) row->Args({transposed, size, size, size});
    // A single row times a square matrix. With the six squares above, that makes 16 rows over both
    // values of T.
    for (const int size : {8, 32}) row->Args({transposed, 1, size, size});
  }
}

#define NUQ_ROWS(T)                               \
  BENCHMARK_TEMPLATE(generated, T)->Apply(sizes); \
  BENCHMARK_TEMPLATE(ordinary, T)->Apply(sizes);  \
  BENCHMARK_TEMPLATE(generation, T)->Apply(sizes);
NUQ_ROWS(float)
NUQ_ROWS(double)
NUQ_ROWS(nuq::cfloat)
NUQ_ROWS(nuq::cdouble)

}  // namespace

BENCHMARK_MAIN();
