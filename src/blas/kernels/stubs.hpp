#pragma once

#include "blas/kernels/families.hpp"
#include "threading/dispatch/precisions.h"

// Typed prototypes of the BLAS dispatch stubs: nuq_blas_xdgemm and its like.
extern "C" {
#define K(name, type, family_type) nuq::family::family_type<type> nuq_blas_##name;
#define K_TWICE K
#include "blas/kernels/kernels.def"
#undef K_TWICE
#undef K
}
