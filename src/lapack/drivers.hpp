#pragma once

#include <nuq/lapack.h>

#include "blas/drivers.hpp"

// The exported LAPACK drivers by element type, beside the BLAS ones: driver::laswp(&n, a, ...) calls nuq_lapack_dlaswp when the
// elements are double. Where the real and the complex routine have different names, the complex one names both.
namespace nuq::driver {

#define NUQ_LAPACK_DRIVERS(real, complex) \
  inline constexpr family<nuq_lapack_s##real, nuq_lapack_d##real, nuq_lapack_c##complex, nuq_lapack_z##complex> complex;
NUQ_LAPACK_ROUTINES(NUQ_LAPACK_DRIVERS)
#define NUQ_LAPACK_COMPLEX_DRIVERS(routine) inline constexpr family<nuq_lapack_c##routine, nuq_lapack_z##routine> routine;
NUQ_LAPACK_COMPLEX_ROUTINES(NUQ_LAPACK_COMPLEX_DRIVERS)
#define NUQ_LAPACK_REAL_DRIVERS(routine) inline constexpr family<nuq_lapack_s##routine, nuq_lapack_d##routine> routine;
NUQ_LAPACK_REAL_ROUTINES(NUQ_LAPACK_REAL_DRIVERS)
#define NUQ_LAPACK_SAME_DRIVERS(name) NUQ_LAPACK_DRIVERS(name, name)
NUQ_LAPACK_SAME_DRIVERS(pttrs)
NUQ_LAPACK_SAME_DRIVERS(laed0)
NUQ_LAPACK_REAL_DRIVERS(lasr3)
NUQ_LAPACK_SAME_DRIVERS(getrf_ib)
NUQ_LAPACK_SAME_DRIVERS(lange)
NUQ_LAPACK_SAME_DRIVERS(lansy)
NUQ_LAPACK_COMPLEX_DRIVERS(lanhe)

}  // namespace nuq::driver
