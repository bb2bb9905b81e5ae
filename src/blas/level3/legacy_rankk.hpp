/*
 * Hands a whole triangle update to the driver of its routine in a kernel library of the older
 * interface. The operation is a template argument, so the driver is chosen at compile time, and
 * pass_to rebuilds that routine's own argument list from the fields of the update.
 */
#pragma once

#include "blas/level3/triangle_update.hpp"

// Updates of a triangle on kernel libraries of the older interface, which offer whole operations only.
extern "C" {
NUQ_BLAS_SDCZ(void, , syrk_omp_driver_v1, syrk)
NUQ_BLAS_CZ(void, , herk_omp_driver_v1, herk)
NUQ_BLAS_SDCZ(void, , syr2k_omp_driver_v1, syr2k)
NUQ_BLAS_CZ(void, , her2k_omp_driver_v1, her2k)
NUQ_BLAS_SDCZ(void, , gemmt_omp_driver_v1, gemmt)
}

namespace nuq {
namespace driver {
NUQ_DRIVERS_SDCZ(legacy_syrk, , syrk_omp_driver_v1)
NUQ_DRIVERS_CZ(legacy_herk, , herk_omp_driver_v1)
NUQ_DRIVERS_SDCZ(legacy_syr2k, , syr2k_omp_driver_v1)
NUQ_DRIVERS_CZ(legacy_her2k, , her2k_omp_driver_v1)
NUQ_DRIVERS_SDCZ(legacy_gemmt, , gemmt_omp_driver_v1)
}  // namespace driver

template <class T, operation_code operation>
void run_legacy_driver(const triangle_update<T, operation>& update) {
  // The branches must be if constexpr: the discarded ones aren't instantiated for T, and herk and
  // her2k have no drivers outside the CZ lists.
  if constexpr (operation == op_syrk) update.pass_to(driver::legacy_syrk);
  if constexpr (operation == op_herk) update.pass_to(driver::legacy_herk);
  if constexpr (operation == op_syr2k) update.pass_to(driver::legacy_syr2k);
  if constexpr (operation == op_her2k) update.pass_to(driver::legacy_her2k);
  if constexpr (operation == op_gemmt) update.pass_to(driver::legacy_gemmt);
}

}  // namespace nuq
