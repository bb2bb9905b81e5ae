/*
 * Rank-k updates of one triangle: syrk and herk wrap their arguments in a record for the common
 * front, while syrk_direct passes them unchanged to the kernel routine.
 */
#include "blas/exports.hpp"
#include "blas/level3/rankk_front.hpp"

namespace nuq {

template <class T>
void syrk(NUQ_ARGS_syrk(T, real_of<T>, index_t)) {
  update_triangle(rank_k_update<op_syrk>(NUQ_PASS_syrk));
}

template <class T>
void herk(NUQ_ARGS_herk(T, real_of<T>, index_t)) {
  update_triangle(rank_k_update<op_herk>(NUQ_PASS_herk));
}

template <class T>
void syrk_direct(NUQ_ARGS_syrk(T, real_of<T>, index_t)) {
  xsyrk(NUQ_PASS_syrk);
}

NUQ_EXPORT_SDCZ(void, , syrk, syrk, syrk)
NUQ_EXPORT_CZ(void, , herk, herk, herk)
NUQ_EXPORT_SDCZ(void, , syrk_direct, syrk, syrk_direct)

}  // namespace nuq
