/*
 * Gathers the arguments of a triangular solve into one problem and leaves it to run_triangular.
 */
#include "blas/exports.hpp"
#include "blas/level3/tri_front.hpp"

namespace nuq {

template <class T>
void trsm(NUQ_ARGS_trsm(T, real_of<T>, index_t)) {
  run_triangular(make_triangular_problem<op_trsm, T>(NUQ_PASS_trsm));
}

NUQ_EXPORT_SDCZ(void, , trsm, trsm, trsm)

}  // namespace nuq
