/*
 * Binds the kernels of several element types to one constant object per operation, so that
 * templates can call them without naming a type. Overload resolution on the arguments picks the
 * stub, and kernel_call passes 1 for each plain int that ends its parameter list. A call with an
 * element type that the family lacks doesn't compile.
 */
#pragma once

#include "blas/kernels/shared/stubs.hpp"
#include "blas/typed_calls.hpp"

// The BLAS kernels that other domains call too, by element type: xgemm("N", "T", &m, ...) calls nuq_blas_xdgemm when the
// arguments are double.
namespace nuq {
// The type letter goes between a and b: (xdot, x, dot) gives nuq_blas_xsdot and nuq_blas_xddot.
// The semicolon is part of the macro, so its uses have none.
#define NUQ_KERNELS_SD(name, a, b) inline constexpr detail::kernel_family<nuq_blas_##a##s##b, nuq_blas_##a##d##b> name;
#define NUQ_KERNELS_CZ(name, a, b) inline constexpr detail::kernel_family<nuq_blas_##a##c##b, nuq_blas_##a##z##b> name;
#define NUQ_KERNELS_SDCZ(name, a, b) \
  inline constexpr detail::kernel_family<nuq_blas_##a##s##b, nuq_blas_##a##d##b, nuq_blas_##a##c##b, nuq_blas_##a##z##b> name;

// Written out because the complex versions carry two letters, sc and dz, which the macros can't
// form.
inline constexpr detail::kernel_family<nuq_blas_xsasum, nuq_blas_xdasum, nuq_blas_xscasum, nuq_blas_xdzasum> xasum;
inline constexpr detail::kernel_family<nuq_blas_xsnrm2, nuq_blas_xdnrm2, nuq_blas_xscnrm2, nuq_blas_xdznrm2> xnrm2;
NUQ_KERNELS_SDCZ(xiamax, xi, amax)
NUQ_KERNELS_SDCZ(xiamin, xi, amin)
inline constexpr detail::kernel_family<nuq_blas_xsscal, nuq_blas_xdscal, nuq_blas_xcscal, nuq_blas_xzscal, nuq_blas_xcsscal,
                                       nuq_blas_xzdscal>
    xscal;
NUQ_KERNELS_SD(xdot, x, dot)
NUQ_KERNELS_CZ(xdotc, x, dotc)
NUQ_KERNELS_CZ(xdotu, x, dotu)
NUQ_KERNELS_SDCZ(xcopy, x, copy)
NUQ_KERNELS_SDCZ(xswap, x, swap)
NUQ_KERNELS_SDCZ(xaxpy, x, axpy)
NUQ_KERNELS_SDCZ(xaxpby, x, axpby)
inline constexpr detail::kernel_family<nuq_blas_xsrot, nuq_blas_xdrot, nuq_blas_xcrot, nuq_blas_xzrot, nuq_blas_xcsrot,
                                       nuq_blas_xzdrot>
    xrot;
NUQ_KERNELS_SD(xrotm, x, rotm)

inline constexpr detail::kernel_family<nuq_blas_xsger, nuq_blas_xdger, nuq_blas_xcgeru, nuq_blas_xzgeru> xgeru;
// Real types get the same functions as in xgeru; only for complex ones does xgerc conjugate the
// second vector.
inline constexpr detail::kernel_family<nuq_blas_xsger, nuq_blas_xdger, nuq_blas_xcgerc, nuq_blas_xzgerc> xgerc;
NUQ_KERNELS_SDCZ(xgemv, x, gemv)
NUQ_KERNELS_SD(xsymv, x, symv)
NUQ_KERNELS_SD(xsyr, x, syr)
NUQ_KERNELS_SD(xsyr2, x, syr2)
NUQ_KERNELS_SDCZ(xtrmv, x, trmv)
NUQ_KERNELS_SDCZ(xtrsv, x, trsv)

NUQ_KERNELS_SDCZ(xgemm, x, gemm)
NUQ_KERNELS_CZ(xgemm3m, x, gemm3m)
NUQ_KERNELS_SDCZ(xgemmt, x, gemmt)
NUQ_KERNELS_SDCZ(xsymm, x, symm)
NUQ_KERNELS_CZ(xhemm, x, hemm)
NUQ_KERNELS_SDCZ(xsyrk, x, syrk)
NUQ_KERNELS_CZ(xherk, x, herk)
NUQ_KERNELS_SDCZ(xsyr2k, x, syr2k)
NUQ_KERNELS_CZ(xher2k, x, her2k)
NUQ_KERNELS_SDCZ(xtrmm, x, trmm)
NUQ_KERNELS_SDCZ(xtrsm, x, trsm)

}  // namespace nuq
