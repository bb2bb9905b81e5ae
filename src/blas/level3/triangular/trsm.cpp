/*
 * Gathers the arguments of a triangular solve into one problem that run_triangular carries out.
 */
#include "blas/exports.hpp"
#include "blas/level3/triangular/front.hpp"

namespace nuq {

template <class T>
void trsm(auto... arguments) {
  run_triangular(make_triangular_problem<op_trsm, T>(arguments...));
}

}  // namespace nuq

NUQ_EXPORT_SDCZ(, trsm, trsm)
