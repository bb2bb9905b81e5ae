#pragma once

#include "blas/gemm/engine/records.hpp"
#include "platform/core/test_controls.h"

// Counts the calls of each operation of `kernel_info` while a test asks for it.
namespace nuq {

inline void count_call(nuq_kernel_slot slot) {
  if (int64_t* counts = nuq_core_test_controls()->kernel_calls) __atomic_fetch_add(counts + slot, 1, __ATOMIC_RELAXED);
}

}  // namespace nuq
