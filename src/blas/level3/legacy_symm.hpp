#pragma once

#include "blas/drivers.hpp"

// Products with a symmetric matrix on kernel libraries of the older interface, which offer whole operations only.
extern "C" {
NUQ_BLAS_SDCZ(void, , symm_omp_driver_v1, symm)
NUQ_BLAS_CZ(void, , hemm_omp_driver_v1, hemm)
}

namespace nuq::driver {
NUQ_DRIVERS_SDCZ(legacy_symm, , symm_omp_driver_v1)
NUQ_DRIVERS_CZ(legacy_hemm, , hemm_omp_driver_v1)
}  // namespace nuq::driver
