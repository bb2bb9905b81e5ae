/*
 * Packs the arguments of gemmt into one triangle update, which update_triangle carries out.
 */
#include "blas/exports.hpp"
#include "blas/level3/rankk_front.hpp"

namespace nuq {

template <class T>
void gemmt(NUQ_ARGS_gemmt(T, real_of<T>, index_t)) {
  update_triangle(gemmt_update<T>(NUQ_PASS_gemmt));
}

NUQ_EXPORT_SDCZ(void, , gemmt, gemmt, gemmt)

}  // namespace nuq
