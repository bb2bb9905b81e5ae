// What processor this is: its class, which chooses kernels and partitions, and the reproducibility mode.

#include "platform/core/services.h"
#include "platform/core/test_controls.h"
#include "threading/processor.hpp"

namespace nuq {
namespace {

int detect_class() {
  __builtin_cpu_init();
  if (__builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512vl") &&
      __builtin_cpu_supports("avx512bw")) {
    return processor::avx512;
  }
  if (__builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma")) return processor::avx2;
  if (__builtin_cpu_supports("avx")) return processor::avx;
  return processor::mc3;
}

constexpr int off = 1, branch_bits = 0xffff;

int mode_word() {
  const int forced = nuq_core_test_controls()->cbwr_mode;
  return forced ? forced : off;
}

}  // namespace
}  // namespace nuq

extern "C" {

int nuq_serv_cpu_detect() {
  static const int detected = nuq::detect_class();
  const int forced = nuq_core_test_controls()->cpu_class;
  return forced ? forced : detected;
}

// Every processor with a kernel branch counts: with 0 the level-2 drivers would never thread.
int nuq_serv_orvex_cpu() { return !nuq_core_test_controls()->foreign_cpu; }
int nuq_serv_cpuiszen() { return 0; }
int nuq_serv_cpuisbulldozer() { return 0; }
int nuq_serv_cpuisitbarcelona() { return 0; }
int nuq_serv_cpuisqxm() { return 0; }
int nuq_serv_cpuhasruz() { return 0; }

uint64_t nuq_serv_check_fast_memory_size() { return 0; }

int nuq_serv_cbwr_get(int which) { return which == -1 ? nuq::mode_word() : nuq::mode_word() & nuq::branch_bits; }

int nuq_serv_cbwr_get_auto_branch() {
  switch (nuq_serv_cpu_detect()) {
    case nuq::processor::oldest: return 4;
    case nuq::processor::older: return 6;
    case nuq::processor::avx: return 9;
    case nuq::processor::avx2: return 10;
    case nuq::processor::avx512: return 12;
    default: return 8;
  }
}

}  // extern "C"
