/*
 * Gathers the exported functions of one routine into a single callable object, so that templates
 * can call it without knowing the type letter. Each function is wrapped in a call object, a family
 * inherits these wrappers, and overload resolution picks one from the argument types at compile
 * time. The macros cover names that differ in one letter; the rest are written out.
 */
#pragma once

#include <nuq/blas.h>

#include "blas/scalar.hpp"
#include "blas/typed_calls.hpp"

// The exported threaded drivers by element type, for the other layers: driver::gemv("N", &m, ...) calls nuq_blas_dgemv when
// the arguments are double.
namespace nuq::driver {

template <auto* function>
using call = detail::call_without_lengths<function, std::remove_pointer_t<decltype(function)>, std::index_sequence<>>;
// The using-declaration puts the operators of all bases into one overload set; without it a call
// would be ambiguous. Two functions with equal parameter lists can't share a family.
template <auto*... functions>
struct family : call<functions>... {
  using call<functions>::operator()...;
};

// The type letter goes between a and b: (iamax, i, amax) gives nuq_blas_isamax and
// nuq_blas_idamax. An empty a leaves the letter in front.
#define NUQ_DRIVERS_SD(name, a, b) inline constexpr family<nuq_blas_##a##s##b, nuq_blas_##a##d##b> name;
#define NUQ_DRIVERS_CZ(name, a, b) inline constexpr family<nuq_blas_##a##c##b, nuq_blas_##a##z##b> name;
#define NUQ_DRIVERS_SDCZ(name, a, b) \
  inline constexpr family<nuq_blas_##a##s##b, nuq_blas_##a##d##b, nuq_blas_##a##c##b, nuq_blas_##a##z##b> name;

NUQ_DRIVERS_SDCZ(axpy, , axpy)
NUQ_DRIVERS_SDCZ(axpby, , axpby)
NUQ_DRIVERS_SDCZ(copy, , copy)
NUQ_DRIVERS_SDCZ(swap, , swap)
inline constexpr family<nuq_blas_sscal, nuq_blas_dscal, nuq_blas_cscal, nuq_blas_zscal, nuq_blas_csscal, nuq_blas_zdscal> scal;
// Complex vectors occur twice here: the type of the sine, complex or real, decides between crot
// and csrot.
inline constexpr family<nuq_blas_srot, nuq_blas_drot, nuq_blas_crot, nuq_blas_zrot, nuq_blas_csrot, nuq_blas_zdrot> rot;
NUQ_DRIVERS_SD(rotm, , rotm)
NUQ_DRIVERS_SD(dot, , dot)
NUQ_DRIVERS_CZ(dotc, , dotc)
NUQ_DRIVERS_CZ(dotu, , dotu)
inline constexpr family<nuq_blas_sasum, nuq_blas_dasum, nuq_blas_scasum, nuq_blas_dzasum> asum;
inline constexpr family<nuq_blas_snrm2, nuq_blas_dnrm2, nuq_blas_scnrm2, nuq_blas_dznrm2> nrm2;
NUQ_DRIVERS_SDCZ(iamax, i, amax)
NUQ_DRIVERS_SDCZ(iamin, i, amin)
NUQ_DRIVERS_SDCZ(axpy_batch, , axpy_batch)
NUQ_DRIVERS_SDCZ(axpy_batch_strided, , axpy_batch_strided)

inline constexpr family<nuq_blas_sger, nuq_blas_dger, nuq_blas_cgeru, nuq_blas_zgeru> geru;
// Conjugation changes nothing in real numbers, so geru and gerc share sger and dger, and generic
// code may call either for all four types.
inline constexpr family<nuq_blas_sger, nuq_blas_dger, nuq_blas_cgerc, nuq_blas_zgerc> gerc;
NUQ_DRIVERS_SDCZ(gemmger, , gemmger)
inline constexpr family<nuq_blas_sgemv, nuq_blas_dgemv, nuq_blas_cgemv, nuq_blas_zgemv, nuq_blas_gemv_bf16bf16f32> gemv;
NUQ_DRIVERS_SDCZ(trmv, , trmv)
NUQ_DRIVERS_SDCZ(trsv, , trsv)

NUQ_DRIVERS_SDCZ(gemm, , gemm)
NUQ_DRIVERS_CZ(gemm3m, , gemm3m)
NUQ_DRIVERS_SDCZ(syrk, , syrk)
NUQ_DRIVERS_CZ(herk, , herk)
NUQ_DRIVERS_SDCZ(syr2k, , syr2k)
NUQ_DRIVERS_CZ(her2k, , her2k)
NUQ_DRIVERS_SDCZ(gemmt, , gemmt)
NUQ_DRIVERS_SDCZ(symm, , symm)
NUQ_DRIVERS_CZ(hemm, , hemm)
NUQ_DRIVERS_SDCZ(trmm, , trmm)
NUQ_DRIVERS_SDCZ(trsm, , trsm)
NUQ_DRIVERS_SDCZ(gemm_batch, , gemm_batch)
NUQ_DRIVERS_SDCZ(gemm_batch_strided, , gemm_batch_strided)
NUQ_DRIVERS_CZ(gemm3m_batch, , gemm3m_batch)
NUQ_DRIVERS_SDCZ(trsm_batch, , trsm_batch)
NUQ_DRIVERS_SD(symv, , symv)
NUQ_DRIVERS_SD(syr, , syr)
NUQ_DRIVERS_SD(syr2, , syr2)

}  // namespace nuq::driver
