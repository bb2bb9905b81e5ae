#pragma once

#include "blas/kernels/shared/families.hpp"
#include "threading/dispatch/precisions.h"

// Typed prototypes of the dispatch stubs that other domains call too: nuq_blas_xdgemm and its like.
extern "C" {
#define K(name, type, family_type) nuq::family::family_type<type> nuq_blas_##name;
#include "blas/kernels/shared/kernels.def"
#undef K
}
