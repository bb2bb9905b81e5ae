#include "blas/exports.hpp"
#include "blas/kernels.hpp"

namespace nuq {

template <class T>
void gemm(NUQ_ARGS_gemm(T, real_of<T>, index_t)) {
  if (*m < 1 || *n < 1) return;
  xgemm(NUQ_PASS_gemm);
}

NUQ_EXPORT_SDCZ(void, , gemm, gemm, gemm)

}  // namespace nuq
