// Products with an A that was packed before, against the ordinary call. Both use all threads.

#include <nuq/blas.h>

#include "support/turns.hpp"

namespace nuq::bench {
namespace {

template <class T, auto* pack_size, auto* pack, auto* compute, auto* gemm>
void packed_a(benchmark::State& state) {
  const int64_t m = state.range(0), n = state.range(1), k = state.range(2);
  const std::vector<T> a(m * k, T{1}), b(k * n, T{1});
  std::vector<T> c(m * n);
  const T one = 1, zero = 0;
  std::vector<char> buffer(pack_size("A", &m, &n, &k, 1));
  pack("A", "N", &m, &n, &k, &one, a.data(), &m, buffer.data());
  const T* packed = reinterpret_cast<const T*>(buffer.data());
  compare_kernels(
      state, 2.0 * m * n * k, [&] { compute("P", "N", &m, &n, &k, packed, &m, b.data(), &k, &zero, c.data(), &m); },
      [&] { gemm("N", "N", &m, &n, &k, &one, a.data(), &m, b.data(), &k, &zero, c.data(), &m); });
  state.counters["threads"] = nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS);
}

void shapes(benchmark::internal::Benchmark* benchmark) {
  benchmark->Args({2000, 2000, 500})->Args({2000, 8, 2000})->Args({2000, 8, 500});
  in_turns(benchmark);
}
BENCHMARK(packed_a<double, nuq_blas_dgemm_pack_get_size, nuq_blas_dgemm_pack, nuq_blas_dgemm_compute, nuq_blas_dgemm>)
    ->Name("dgemm")
    ->Apply(shapes);
BENCHMARK(packed_a<float, nuq_blas_sgemm_pack_get_size, nuq_blas_sgemm_pack, nuq_blas_sgemm_compute, nuq_blas_sgemm>)
    ->Name("sgemm")
    ->Apply(shapes);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
