// The question at the head of every threaded call, against the bare question to the OpenMP runtime.

#include <benchmark/benchmark.h>
#include <nuq/service.h>
#include <omp.h>

#include "threading/local_threads.hpp"

namespace {

void ours(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS));
}

void ours_with_local_count(benchmark::State& state) {
  const nuq::local_threads one(1);
  ours(state);
}

void runtime(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(omp_in_parallel() ? 1 : omp_get_max_threads());
}

BENCHMARK(ours)->ThreadRange(1, 8);
BENCHMARK(ours_with_local_count)->ThreadRange(1, 8);
BENCHMARK(runtime)->ThreadRange(1, 8);

}  // namespace

BENCHMARK_MAIN();
