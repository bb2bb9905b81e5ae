#pragma once

#include "blas/low_precision/call.hpp"

// The threaded products of low precision, defined for the three types.
namespace nuq {

template <class T>
void gemm_low_precision(const low_precision_call<T>& g);

// For kernel libraries of the older interface, which share nothing between threads: each multiplies a block of C.
template <class T>
void gemm_low_precision_v1(const low_precision_call<T>& g);

}  // namespace nuq
