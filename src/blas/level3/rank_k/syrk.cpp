/*
 * Brings syrk and herk onto the common path for triangle updates: rank_k_update describes the call
 * with A as both factors, and update_triangle carries it out.
 */
#include "blas/exports.hpp"
#include "blas/level3/rank_k/front.hpp"

namespace nuq {

template <class T>
void syrk(auto... arguments) {
  update_triangle(rank_k_update<op_syrk>(arguments...));
}

template <class T>
void herk(auto... arguments) {
  update_triangle(rank_k_update<op_herk>(arguments...));
}

}  // namespace nuq

NUQ_EXPORT_SDCZ(, syrk, syrk)
NUQ_EXPORT_CZ(, herk, herk)

// On the calling thread.
NUQ_EXPORT_AS(nuq_blas_ssyrk_direct, nuq::xsyrk)
NUQ_EXPORT_AS(nuq_blas_dsyrk_direct, nuq::xsyrk)
NUQ_EXPORT_AS(nuq_blas_csyrk_direct, nuq::xsyrk)
NUQ_EXPORT_AS(nuq_blas_zsyrk_direct, nuq::xsyrk)
