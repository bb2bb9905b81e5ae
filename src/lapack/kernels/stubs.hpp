#pragma once

#include "lapack/kernels/families.hpp"
#include "threading/dispatch/precisions.h"

// Typed prototypes of the LAPACK dispatch stubs: nuq_lapack_ps_dgetrf_small and its like.
extern "C" {
#define K(name, type, family_type) nuq::family::family_type<type> nuq_lapack_ps_##name;
#define K_LENGTH1 K
#include "lapack/kernels/kernels.def"
#undef K_LENGTH1
#undef K
}
