#pragma once

#include "blas/legacy/drivers.hpp"
#include "blas/level3/rank_k/triangle_update.hpp"

// Updates of a triangle on kernel libraries of the older interface, which offer whole operations only.
NUQ_LEGACY_SDCZ(syrk)
NUQ_LEGACY_CZ(herk)
NUQ_LEGACY_SDCZ(syr2k)
NUQ_LEGACY_CZ(her2k)
NUQ_LEGACY_SDCZ(gemmt)

namespace nuq {

template <class T, operation_code operation>
void run_legacy_driver(const triangle_update<T, operation>& update) {
  if constexpr (operation == op_syrk) update.pass_to(driver::legacy_syrk);
  if constexpr (operation == op_herk) update.pass_to(driver::legacy_herk);
  if constexpr (operation == op_syr2k) update.pass_to(driver::legacy_syr2k);
  if constexpr (operation == op_her2k) update.pass_to(driver::legacy_her2k);
  if constexpr (operation == op_gemmt) update.pass_to(driver::legacy_gemmt);
}

}  // namespace nuq
