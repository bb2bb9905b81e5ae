#pragma once

#include "blas/kernels/families.hpp"
#include "blas/kernels/shared/stubs.hpp"

// Typed prototypes of all BLAS dispatch stubs.
extern "C" {
#define K(name, type, family_type) nuq::family::family_type<type> nuq_blas_##name;
#define K_TWICE K
#include "blas/kernels/kernels.def"
#undef K_TWICE
#undef K
}
