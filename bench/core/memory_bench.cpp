/*
 * Times taking a work buffer, writing to it and giving it back, once through the core layer and
 * once through malloc and free, for 1 to 256 MiB.
 */
#include <benchmark/benchmark.h>

#include <cstdlib>

#include "platform/core/services.h"

// A work buffer as a threaded call uses it: taken, touched once, given back.
namespace {

template <class Allocate, class Release>
void buffer(benchmark::State& state, Allocate allocate, Release release) {
  const std::size_t bytes = static_cast<std::size_t>(state.range(0)) << 20;
  for (auto _ : state) {
    volatile char* block = static_cast<char*>(allocate(bytes));
    // One write in every 4096 bytes is enough to touch each page of that size; volatile keeps the
    // compiler from dropping the writes.
    for (std::size_t i = 0; i < bytes; i += 4096) block[i] = 1;
    release(const_cast<char*>(block));
  }
}

void core_layer(benchmark::State& state) {
  buffer(state, [](std::size_t bytes) { return nuq_serv_allocate(bytes, 128); }, nuq_serv_deallocate);
}
void c_library(benchmark::State& state) { buffer(state, std::malloc, std::free); }

BENCHMARK(core_layer)->Arg(1)->Arg(16)->Arg(64)->Arg(256)->Unit(benchmark::kMicrosecond);
BENCHMARK(c_library)->Arg(1)->Arg(16)->Arg(64)->Arg(256)->Unit(benchmark::kMicrosecond);

}  // namespace

BENCHMARK_MAIN();
