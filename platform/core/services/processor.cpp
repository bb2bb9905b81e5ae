// What processor this is: its class, which chooses kernels and partitions, and the reproducibility mode.

#include <cpuid.h>

#include "platform/core/services.h"
#include "platform/core/test_controls.h"
#include "threading/found_once.hpp"
#include "threading/processor.hpp"
#include "threading/reproducibility.hpp"

namespace nuq {
namespace {

// The compiler's own query knows processors of two makers alone.
struct feature_words {
  unsigned basic = 0, wide = 0, extended = 0;

  feature_words() {
    unsigned a, b, c, d;
    if (__get_cpuid(1, &a, &b, &c, &d)) basic = c;
    if (__get_cpuid_count(7, 0, &a, &b, &c, &d)) wide = b;
    if (__get_cpuid(0x80000001, &a, &b, &c, &d)) extended = c;
  }
};

// Whether the system saves these registers when it changes threads.
bool saves(unsigned registers) {
  unsigned low, high;
  asm("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
  return (low & registers) == registers;
}

// The classes avx2 and avx512 are those of x86-64-v3 and v4, for which our kernels are compiled.
int detect_class() {
  constexpr unsigned vectors = 0x6, long_vectors = 0xe6;
  constexpr unsigned basic_v3 = bit_FMA | bit_MOVBE | bit_F16C, wide_v3 = bit_AVX2 | bit_BMI | bit_BMI2;
  constexpr unsigned wide_v4 = bit_AVX512F | bit_AVX512BW | bit_AVX512CD | bit_AVX512DQ | bit_AVX512VL;
  const feature_words has;
  const auto all = [](unsigned word, unsigned bits) { return (word & bits) == bits; };
  if (!all(has.basic, bit_OSXSAVE | bit_AVX) || !saves(vectors)) return processor::mc3;
  if (!all(has.basic, basic_v3) || !all(has.wide, wide_v3) || !all(has.extended, bit_LZCNT)) return processor::avx;
  return all(has.wide, wide_v4) && saves(long_vectors) ? processor::avx512 : processor::avx2;
}

int detected_class() {
  static constinit found_once<int> detected;
  return detected.get(detect_class);
}

constexpr int branch_bits = 0xffff;

int mode_word() {
  const int forced = nuq_core_test_controls()->cbwr_mode;
  return forced ? forced : reproducibility::off;
}

}  // namespace
}  // namespace nuq

extern "C" {

int nuq_serv_cpu_detect() {
  const int forced = nuq_core_test_controls()->cpu_class;
  return forced ? forced : nuq::detected_class();
}
int nuq_core_runs_class(int cpu_class) { return cpu_class <= nuq::detected_class(); }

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
  namespace reproducibility = nuq::reproducibility;
  switch (nuq_serv_cpu_detect()) {
    case nuq::processor::oldest: return reproducibility::sse2;
    case nuq::processor::older: return reproducibility::ssse3;
    case nuq::processor::avx: return reproducibility::avx;
    case nuq::processor::avx2: return reproducibility::avx2;
    case nuq::processor::avx512: return reproducibility::avx512;
    default: return reproducibility::sse4_2;
  }
}

}  // extern "C"
