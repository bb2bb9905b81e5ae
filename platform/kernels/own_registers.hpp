#pragma once

#include "platform/core/services.h"
#include "platform/core/test_controls.h"
#include "threading/processor.hpp"

namespace nuq {

// What the processor runs, and the class that tests have chosen: no function is called to find out, since that would take as
// long as the shortest kernels.
inline const bool runs_avx512 = nuq_core_runs_class(processor::avx512), runs_avx2 = nuq_core_runs_class(processor::avx2);
inline const int& chosen_class = nuq_core_test_controls()->cpu_class;
inline bool has_registers_of_64_bytes() { return runs_avx512 && (chosen_class == 0 || chosen_class >= processor::many_core); }
inline bool has_registers_of_32_bytes() { return runs_avx2 && (chosen_class == 0 || chosen_class >= processor::avx2); }

// Function::run<bytes>, compiled for each length of registers. Where vectors are as long as these, unrolled functions have a
// fraction of the code and take up to a third less time than with longer vectors, which lie in several registers each.
template <class Function, class Type = decltype(Function::template run<16>)>
struct own_registers;
template <class Function, class... Parameters>
struct own_registers<Function, void(Parameters...)> {
  static void run(Parameters... parameters) {
    if (has_registers_of_64_bytes()) return run_64(parameters...);
    if (has_registers_of_32_bytes()) return run_32(parameters...);
    run_16(parameters...);
  }

 private:
  // Tuned as all other functions are: what the compiler thinks of these processors makes some loops a tenth slower.
  [[gnu::target("arch=x86-64-v4,tune=x86-64")]] static void run_64(Parameters... parameters) {
    Function::template run<64>(parameters...);
  }
  [[gnu::target("arch=x86-64-v3,tune=x86-64")]] static void run_32(Parameters... parameters) {
    Function::template run<32>(parameters...);
  }
  static void run_16(Parameters... parameters) { Function::template run<16>(parameters...); }
};

}  // namespace nuq
