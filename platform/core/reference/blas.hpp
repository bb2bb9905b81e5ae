#pragma once

#include <nuq/export.h>

#include "blas/kernels/families.hpp"
#include "threading/dispatch/precisions.h"

// Typed prototypes of the unthreaded BLAS routines: nuq_ref_dgemm and its like.
extern "C" {
#define K(name, type, family_type) nuq::family::family_type<type> nuq_ref_##name;
#include "platform/core/reference/blas.def"
#undef K

// Whether OpenBLAS's kernels use registers of 512 bits. There are processors that have these without OpenBLAS knowing it.
NUQ_VISIBLE int nuq_ref_has_wide_kernels();
}
