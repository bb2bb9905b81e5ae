#pragma once

#include "blas/drivers.hpp"

// Drivers for kernels of the older interface, which take what the others take. NUQ_LEGACY_SDCZ(trmm) declares
// nuq_blas_strmm_omp_driver_v1 to nuq_blas_ztrmm_omp_driver_v1, and driver::legacy_trmm, which calls them by element type.
#define NUQ_LEGACY_DRIVER(name) extern "C" NUQ_VISIBLE decltype(nuq_blas_##name) nuq_blas_##name##_omp_driver_v1;
#define NUQ_LEGACY_CZ(routine)                                \
  NUQ_LEGACY_DRIVER(c##routine)                               \
  NUQ_LEGACY_DRIVER(z##routine)                               \
  namespace nuq::driver {                                     \
  NUQ_DRIVERS_CZ(legacy_##routine, , routine##_omp_driver_v1) \
  }
#define NUQ_LEGACY_SDCZ(routine)                                \
  NUQ_LEGACY_DRIVER(s##routine)                                 \
  NUQ_LEGACY_DRIVER(d##routine)                                 \
  NUQ_LEGACY_DRIVER(c##routine)                                 \
  NUQ_LEGACY_DRIVER(z##routine)                                 \
  namespace nuq::driver {                                       \
  NUQ_DRIVERS_SDCZ(legacy_##routine, , routine##_omp_driver_v1) \
  }
