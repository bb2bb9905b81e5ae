#pragma once

#include "blas/kernels/families.hpp"
#include "threading/dispatch/precisions.h"

// Typed prototypes of the unthreaded BLAS routines: nuq_ref_dgemm and its like.
extern "C" {
#define K(name, type, family_type) nuq::family::family_type<type> nuq_ref_##name;
#include "platform/core/reference/blas.def"
#undef K
}
