// Factorizations of small matrices, norms and short reflectors: the unthreaded routines do the whole job, argument checks and
// workspace questions included.

#include "lapack/kernels/stubs.hpp"
#include "platform/core/lapack/routines.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

#define NUQ_SMALL(letter)                                                             \
  NUQ_KERNEL(nuq_lapack_ps_##letter##getrf_small, nuq_lapack_x##letter##getrf),       \
      NUQ_KERNEL(nuq_lapack_ps_##letter##geqrf_small, nuq_lapack_x##letter##geqrf),   \
      NUQ_KERNEL(nuq_lapack_ps_##letter##potrf_small, nuq_lapack_x##letter##potrf),   \
      NUQ_KERNEL(nuq_lapack_ps_##letter##potrf_u_small, nuq_lapack_x##letter##potrf), \
      NUQ_KERNEL(nuq_lapack_ps_##letter##potrf_l_small, nuq_lapack_x##letter##potrf), \
      NUQ_KERNEL(nuq_lapack_ps_x##letter##lange, nuq_lapack_ref_##letter##lange),     \
      NUQ_KERNEL(nuq_lapack_ps_x##letter##lansy, nuq_lapack_ref_##letter##lansy)

const kernel_rows rows = {
    NUQ_SMALL(s),
    NUQ_SMALL(d),
    NUQ_SMALL(c),
    NUQ_SMALL(z),
    NUQ_KERNEL(nuq_lapack_ps_xclanhe, nuq_lapack_ref_clanhe),
    NUQ_KERNEL(nuq_lapack_ps_xzlanhe, nuq_lapack_ref_zlanhe),
    NUQ_KERNEL(nuq_lapack_ps_dlarfx, nuq_lapack_dlarfx),
    NUQ_KERNEL(nuq_lapack_ps_clarfx, nuq_lapack_clarfx),
};

}  // namespace
}  // namespace nuq
