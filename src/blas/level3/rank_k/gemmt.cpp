/*
 * Describes a gemmt call as one value and passes it to update_triangle.
 */
#include "blas/exports.hpp"
#include "blas/level3/rank_k/front.hpp"

namespace nuq {

template <class T>
void gemmt(auto... arguments) {
  update_triangle(gemmt_update<T>(arguments...));
}

}  // namespace nuq

NUQ_EXPORT_SDCZ(, gemmt, gemmt)
