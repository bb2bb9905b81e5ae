/*
 * Defines an addresses object with C linkage for each K entry of kernels.def.
 */
#pragma once

#include <complex>

#include "threading/dispatch/addresses.hpp"
#include "threading/dispatch/precisions.h"

extern "C" {
#define K(name, type, arguments) nuq::family::addresses<arguments> nuq_xblas_blas_##name;
#include "blas/extended/kernels.def"
#undef K
}
