#pragma once

#include "sparse_blas/kernels/families.hpp"
#include "sparse_blas/kernels/grammar.h"
#include "threading/dispatch/precisions.h"

// Typed prototypes of the classic sparse dispatch stubs, with 64-bit and with 32-bit integers:
// nuq_spblas_dcsr0ng__c__mvout_par, nuq_spblas_lp64_dcsr0ng__c__mvout_par and their like.
extern "C" {
#define K(name, type, family_type)                                        \
  nuq::family::spblas::family_type<type, std::int64_t> nuq_spblas_##name; \
  nuq::family::spblas::family_type<type, std::int32_t> nuq_spblas_lp64_##name;
#include "sparse_blas/kernels/kernels.def"
#undef K
}
