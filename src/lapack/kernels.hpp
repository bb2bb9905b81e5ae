#pragma once

#include "blas/shared_kernels.hpp"
#include "lapack/kernels/stubs.hpp"

// The LAPACK kernels that drivers call, by element type and without letter lengths, as blas/kernels.hpp has the BLAS ones.
namespace nuq {

#define NUQ_LAPACK_KERNELS(name, s, d, c, z) \
  inline constexpr detail::kernel_family<nuq_lapack_ps_##s, nuq_lapack_ps_##d, nuq_lapack_ps_##c, nuq_lapack_ps_##z> name;
#define NUQ_LAPACK_KERNELS_SDCZ(name, a, b) NUQ_LAPACK_KERNELS(name, a##s##b, a##d##b, a##c##b, a##z##b)

NUQ_LAPACK_KERNELS_SDCZ(getrf_small, , getrf_small)
NUQ_LAPACK_KERNELS_SDCZ(geqrf_small, , geqrf_small)
NUQ_LAPACK_KERNELS_SDCZ(potrf_small, , potrf_small)
NUQ_LAPACK_KERNELS_SDCZ(potrf_u_small, , potrf_u_small)
NUQ_LAPACK_KERNELS_SDCZ(potrf_l_small, , potrf_l_small)
NUQ_LAPACK_KERNELS_SDCZ(xdttrsb, x, dttrsb)
NUQ_LAPACK_KERNELS_SDCZ(xlange, x, lange)
NUQ_LAPACK_KERNELS_SDCZ(xlansy, x, lansy)
inline constexpr detail::kernel_family<nuq_lapack_ps_xclanhe, nuq_lapack_ps_xzlanhe> xlanhe;
NUQ_LAPACK_KERNELS(hemv_nb, ssymv_nb, dsymv_nb, chemv_nb, zhemv_nb)
NUQ_LAPACK_KERNELS(her2_nb, ssyr2_nb, dsyr2_nb, cher2_nb, zher2_nb)

// In the compact layout s and c, and d and z, have the same argument types.
template <class T>
struct compact_stubs;
#define NUQ_COMPACT_STUBS(T, letter)                                             \
  template <>                                                                    \
  struct compact_stubs<T> {                                                      \
    static constexpr auto* getrfnp = nuq_lapack_ps_##letter##getrfnp_compact_ps; \
    static constexpr auto* getrinp = nuq_lapack_ps_##letter##getrinp_compact_ps; \
    static constexpr auto* potrf = nuq_lapack_ps_##letter##potrf_compact_ps;     \
    static constexpr auto* geqrf = nuq_lapack_ps_##letter##geqrf_compact_ps;     \
  };
NUQ_COMPACT_STUBS(float, s)
NUQ_COMPACT_STUBS(double, d)
NUQ_COMPACT_STUBS(cfloat, c)
NUQ_COMPACT_STUBS(cdouble, z)

}  // namespace nuq
