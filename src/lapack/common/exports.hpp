#pragma once

#include <nuq/lapack.h>

#include "blas/scalar.hpp"
#include "threading/exported_function.hpp"

// Exported names of one template: NUQ_LAPACK_EXPORT(laswp, laswp) makes nuq_lapack_slaswp to nuq_lapack_zlaswp, which are
// nuq::laswp<T>. Where the complex routine has a name of its own, the template has it too: NUQ_LAPACK_EXPORT(orgqr, ungqr).
#define NUQ_LAPACK_EXPORT_ONE(name, T, routine) NUQ_EXPORT_AS(nuq_lapack_##name, ::nuq::routine<T>)
#define NUQ_LAPACK_EXPORT_SD(name, routine)      \
  NUQ_LAPACK_EXPORT_ONE(s##name, float, routine) \
  NUQ_LAPACK_EXPORT_ONE(d##name, double, routine)
#define NUQ_LAPACK_EXPORT_CZ(name, routine)              \
  NUQ_LAPACK_EXPORT_ONE(c##name, ::nuq::cfloat, routine) \
  NUQ_LAPACK_EXPORT_ONE(z##name, ::nuq::cdouble, routine)
#define NUQ_LAPACK_EXPORT_REAL(routine) NUQ_LAPACK_EXPORT_SD(routine, routine)
#define NUQ_LAPACK_EXPORT_COMPLEX(routine) NUQ_LAPACK_EXPORT_CZ(routine, routine)
#define NUQ_LAPACK_EXPORT(real, complex) NUQ_LAPACK_EXPORT_SD(real, complex) NUQ_LAPACK_EXPORT_CZ(complex, complex)
