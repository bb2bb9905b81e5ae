#pragma once

#include "blas/drivers.hpp"

// Triangular products and solves on kernel libraries of the older interface, which offer whole operations only.
extern "C" {
NUQ_BLAS_SDCZ(void, , trmm_omp_driver_v1, trmm)
NUQ_BLAS_SDCZ(void, , trsm_omp_driver_v1, trsm)
}

namespace nuq::driver {
NUQ_DRIVERS_SDCZ(legacy_trmm, , trmm_omp_driver_v1)
NUQ_DRIVERS_SDCZ(legacy_trsm, , trsm_omp_driver_v1)
}  // namespace nuq::driver
