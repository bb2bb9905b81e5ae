// All members of the generator, for the source files that instantiate it.

#include "blas/jit/budget.ipp"
#include "blas/jit/c_update.ipp"
#include "blas/jit/driver.ipp"
#include "blas/jit/frame.ipp"
#include "blas/jit/instructions.ipp"
#include "blas/jit/k_axpy.ipp"
#include "blas/jit/k_axpy_body.ipp"
#include "blas/jit/k_dot.ipp"
#include "blas/jit/loops.ipp"
#include "blas/jit/masks.ipp"
#include "blas/jit/memory.ipp"
#include "blas/jit/pack.ipp"
#include "blas/jit/scalars.ipp"
#include "blas/jit/transpose.ipp"

#define NUQ_INSTANTIATE_GENERATOR(T)                                                                            \
  template class nuq_blas_jit_gemm_t<T>;                                                                        \
  template nuq_blas_jit_gemm_state::nuq_blas_jit_gemm_state(vecisa, bool, bool, const nuq_blas_jit_gemm_t<T>&); \
  template void nuq_blas_jit_gemm_strategy::sanity_check(const nuq_blas_jit_gemm_t<T>&);
