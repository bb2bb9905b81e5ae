// Products on all cores and on some of them, against as many threads of the reference and against the kernel on one thread.

#include "blas/drivers.hpp"
#include "blas/kernels.hpp"
#include "support/turns.hpp"

namespace nuq::bench {
namespace {

// Measures the product of an m by k and a k by n matrix for four scalar types. One template builds
// the operands, sets the same number of threads for the library and the reference, and gives
// compare the driver, the kernel and the reference's routine. The rates at its end come from the
// counters "us" and "times_kernel", so they can be worked out only after compare has returned. The
// registered rows supply m, n, k and the number of threads, in that order.
template <class T>
using reference_gemm = void(const char*, const char*, int*, int*, int*, T*, T*, int*, T*, int*, T*, T*, int*);

template <class T>
void gemm(benchmark::State& state, const char* reference) {
  index_t m = state.range(0), n = state.range(1), k = state.range(2);
  // The reference takes its sizes as pointers to int, the library as pointers to index_t, so both
  // forms are kept side by side.
  int threads = static_cast<int>(state.range(3)), m32 = static_cast<int>(m), n32 = static_cast<int>(n),
      k32 = static_cast<int>(k);
  // A beta of zero makes each run overwrite c, so nothing builds up from one run to the next.
  T one{1}, zero{0};
  std::vector<T> a(m * k, one), b(k * n, one), c(m * n);
  // Taking the routine as a parameter gives driver and kernel exactly the same arguments. The
  // leading dimensions m, k and m mean columns without gaps.
  const auto run = [&](const auto& gemm) { gemm("N", "N", &m, &n, &k, &one, a.data(), &m, b.data(), &k, &zero, c.data(), &m); };
  nuq_serv_domain_set_num_threads(threads, NUQ_DOMAIN_BLAS);
  compare(
      state, [&] { run(driver::gemm); }, [&] { run(xgemm); },
      [&](const reference_library& library) {
        // Set while the closure is being made, so that the call isn't part of what the closure
        // does.
        library.get<void(int)>("openblas_set_num_threads")(threads);
        return [&, gemm = library.get<reference_gemm<T>>(reference)] {
          gemm("N", "N", &m32, &n32, &k32, &one, a.data(), &m32, b.data(), &k32, &zero, c.data(), &m32);
        };
      });
  // A real product takes 2mnk operations and a complex one 8mnk. The factor 1e-3 is there because
  // the division below is by microseconds: order 1000 gives 2e6, and 20000 us then make 100
  // gflops.
  const double flops = (is_complex<T> ? 8e-3 : 2e-3) * static_cast<double>(m) * static_cast<double>(n) * static_cast<double>(k);
  state.counters["gflops"] = flops / state.counters["us"];
  // Share of perfect scaling: 6 times the kernel's speed on 8 threads gives 0.75.
  state.counters["of_all_threads"] = state.counters["times_kernel"] / threads;
}

void sgemm(benchmark::State& state) { gemm<float>(state, "sgemm_"); }
void dgemm(benchmark::State& state) { gemm<double>(state, "dgemm_"); }
void cgemm(benchmark::State& state) { gemm<cfloat>(state, "cgemm_"); }
void zgemm(benchmark::State& state) { gemm<cdouble>(state, "zgemm_"); }

// m, n, k, threads
void shapes(benchmark::internal::Benchmark* benchmark) {
  // Orders up to 100 are measured on one thread only.
  for (const int64_t order : {2, 4, 8, 16, 32, 100}) benchmark->Args({order, order, order, 1});
  for (const std::vector<int64_t>& shape : {std::vector<int64_t>{64, 64, 64},
                                            {200, 200, 200},
                                            {500, 500, 500},
                                            {1000, 1000, 1000},
                                            {2000, 2000, 2000},
                                            {4000, 4000, 4000},
                                            {4000, 4000, 128},
                                            {700, 700, 8},
                                            {4000, 64, 4000},
                                            {20000, 64, 64},
                                            {10000, 32, 32},
                                            {64, 64, 20000},
                                            {64, 64, 100000}}) {
    // Thirteen shapes with three thread counts make 39 rows, besides the six small ones above.
    for (int64_t threads : {1, 4, 8}) benchmark->Args({shape[0], shape[1], shape[2], threads});
  }
  in_turns(benchmark);
}
BENCHMARK(sgemm)->Apply(shapes);
BENCHMARK(dgemm)->Apply(shapes);
BENCHMARK(cgemm)->Apply(shapes);
BENCHMARK(zgemm)->Apply(shapes);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
