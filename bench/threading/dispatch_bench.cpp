/*
 * Times one trivial kernel twice, through a plain pointer and through the dispatch stub, with the
 * loader hook replaced so that it hands out that same kernel.
 */
#include <benchmark/benchmark.h>

#include "graph/kernels/stubs.hpp"
#include "platform/core/test_controls.h"

// What a loaded dispatch stub adds to a call through a pointer.
namespace {

using kernel = decltype(nuq_graph_sort1_def_i64_i64_i64);

[[gnu::noinline]] int nothing(std::int64_t, std::int64_t*) { return 0; }

void call(benchmark::State& state, kernel* target) {
  nuq_core_test_controls()->load_kernel = [](const char*, void** found) {
    *found = reinterpret_cast<void*>(&nothing);
    return 1;
  };
  for (auto _ : state) {
    // Hides the target from the optimiser, which could otherwise call it directly.
    benchmark::DoNotOptimize(target);
    benchmark::DoNotOptimize(target(1, nullptr));
  }
}

BENCHMARK_CAPTURE(call, pointer, &nothing);
BENCHMARK_CAPTURE(call, stub, &nuq_graph_sort1_def_i64_i64_i64);

}  // namespace

BENCHMARK_MAIN();
