#pragma once

#include <nuq/lapack.h>

#include "blas/exports.hpp"

// Exported names of one template: NUQ_LAPACK_EXPORT(laswp, laswp) makes nuq_lapack_slaswp to nuq_lapack_zlaswp, which are
// nuq::laswp<T>. Where the complex routine has a name of its own, the template has it too: NUQ_LAPACK_EXPORT(orgqr, ungqr).
// Other routines take a list of nuq/lapack.h, or a part of the types, with NUQ_LAPACK_DEFINE.
#define NUQ_LAPACK_DEFINE(result, name, T, R, routine) NUQ_EXPORT_AS(nuq_lapack_##name, ::nuq::routine<T>)
#define NUQ_LAPACK_EXPORT_REAL(routine) NUQ_BLAS_EACH_SD(NUQ_LAPACK_DEFINE, void, , routine, routine)
#define NUQ_LAPACK_EXPORT_COMPLEX(routine) NUQ_BLAS_EACH_CZ(NUQ_LAPACK_DEFINE, void, , routine, routine)
#define NUQ_LAPACK_EXPORT(real, complex)                     \
  NUQ_BLAS_EACH_SD(NUQ_LAPACK_DEFINE, void, , real, complex) \
  NUQ_BLAS_EACH_CZ(NUQ_LAPACK_DEFINE, void, , complex, complex)
