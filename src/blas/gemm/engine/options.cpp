#include "blas/gemm/engine/options.hpp"

namespace nuq {

template <class T>
bool prefers_split_3d(const product_shape&, const thread_info&) {
  return false;
}

// The longer side of C is split.
template <class T>
void set_thread_opts(const gemm_params<T>&, const blas_matrix&, const blas_matrix&, const blas_matrix& c, thread_info* ti) {
  ti->partition = c.rows > c.cols ? partition_m : partition_n;
  ti->copy = copy_none;
  ti->rounding = 0;
}

#define NUQ_THREAD_OPTS(T)                                                                                            \
  template bool prefers_split_3d<T>(const product_shape&, const thread_info&);                                        \
  template void set_thread_opts<T>(const gemm_params<T>&, const blas_matrix&, const blas_matrix&, const blas_matrix&, \
                                   thread_info*);
NUQ_THREAD_OPTS(float)
NUQ_THREAD_OPTS(double)
NUQ_THREAD_OPTS(cfloat)
NUQ_THREAD_OPTS(cdouble)
NUQ_THREAD_OPTS(bf16bf16f32)
NUQ_THREAD_OPTS(s16s16s32)
NUQ_THREAD_OPTS(s8u8s32)

}  // namespace nuq
