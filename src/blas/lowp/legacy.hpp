#pragma once

#include "blas/lowp/call.hpp"

namespace nuq {

// For kernel libraries of the older interface, which share nothing between threads: each multiplies a block of C. Defined for
// the three low-precision types.
template <class T>
void gemm_low_precision_v1(const low_precision_call<T>& g);

}  // namespace nuq
