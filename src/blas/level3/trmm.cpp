/*
 * Gathers the arguments of a triangular product into one problem that run_triangular carries out.
 */
#include "blas/exports.hpp"
#include "blas/level3/tri_front.hpp"

namespace nuq {

template <class T>
void trmm(NUQ_ARGS_trmm(T, real_of<T>, index_t)) {
  run_triangular(make_triangular_problem<op_trmm, T>(NUQ_PASS_trmm));
}

NUQ_EXPORT_SDCZ(void, , trmm, trmm, trmm)

}  // namespace nuq
