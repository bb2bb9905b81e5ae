#pragma once

#include "blas/typed_calls.hpp"
#include "platform/core/reference/blas.hpp"

// The unthreaded BLAS by element type: reference::gemm("N", "T", &m, ...) is the double product when the arguments are double.
namespace nuq::reference {

#define NUQ_REFERENCE_CZ(name) inline constexpr detail::kernel_family<nuq_ref_c##name, nuq_ref_z##name> name;
#define NUQ_REFERENCE_SDCZ(name) \
  inline constexpr detail::kernel_family<nuq_ref_s##name, nuq_ref_d##name, nuq_ref_c##name, nuq_ref_z##name> name;

NUQ_REFERENCE_SDCZ(copy)
NUQ_REFERENCE_SDCZ(axpy)
NUQ_REFERENCE_SDCZ(axpby)
inline constexpr detail::kernel_family<nuq_ref_ssymv, nuq_ref_dsymv> symv;
inline constexpr detail::kernel_family<nuq_ref_stpmv, nuq_ref_dtpmv> tpmv;
NUQ_REFERENCE_SDCZ(gemv)
NUQ_REFERENCE_SDCZ(trmv)
NUQ_REFERENCE_SDCZ(gemm)
NUQ_REFERENCE_SDCZ(symm)
NUQ_REFERENCE_CZ(hemm)
NUQ_REFERENCE_SDCZ(syrk)
NUQ_REFERENCE_CZ(herk)
NUQ_REFERENCE_SDCZ(syr2k)
NUQ_REFERENCE_CZ(her2k)
NUQ_REFERENCE_SDCZ(trmm)
NUQ_REFERENCE_SDCZ(trsm)

}  // namespace nuq::reference
