/*
 * Groups the kernels of the BLAS under one name per operation, so that templated code can pick the
 * one for its element type at compile time. Most entries come from the family macros, while the
 * engine's services are reached through engine_stubs<T>.
 */
#pragma once

#include "blas/kernels/stubs.hpp"
#include "blas/shared_kernels.hpp"

// All BLAS kernels by element type, for the BLAS itself.
namespace nuq {

NUQ_KERNELS_SDCZ(xgemmger, x, gemmger)
NUQ_KERNELS_SD(xsymv_kernel, x, symv_kernel)
NUQ_KERNELS_SD(xsyr_in_thread, x, syr_in_thread)
NUQ_KERNELS_SD(xsyr2_in_thread, x, syr2_in_thread)
NUQ_KERNELS_SDCZ(xtrmv_in_thread, x, trmv_in_thread)

inline constexpr detail::kernel_family<nuq_blas_xscgemm, nuq_blas_xdzgemm> xmixed_gemm;
NUQ_KERNELS_SDCZ(xsyrk_pst, , syrk_pst)
NUQ_KERNELS_SD(xsyrk_4k, , syrk_4k)
NUQ_KERNELS_CZ(xherk_pst, , herk_pst)
NUQ_KERNELS_SD(xptrmm, x, ptrmm)
NUQ_KERNELS_SDCZ(xgemm_compact, x, gemm_compact)
NUQ_KERNELS_SDCZ(xtrsm_compact, x, trsm_compact)

// Services of the engine that no argument tells apart by type.
template <class T>
struct engine_stubs;
// The name is pasted into the middle of the symbol: sgemm gives
// nuq_blas_sgemm_map_thread_to_kernel. The primary template has no definition, so a type without a
// line below fails to compile instead of reaching a wrong kernel.
#define NUQ_ENGINE_STUBS(T, name)                                                             \
  template <>                                                                                 \
  struct engine_stubs<T> {                                                                    \
    static constexpr auto* map_thread = nuq_blas_##name##_map_thread_to_kernel;               \
    static constexpr auto* initialize_kernel_info = nuq_blas_##name##_initialize_kernel_info; \
    static constexpr auto* initialize_buffers = nuq_blas_##name##_initialize_buffers;         \
  };
NUQ_ENGINE_STUBS(float, sgemm)
NUQ_ENGINE_STUBS(double, dgemm)
NUQ_ENGINE_STUBS(cfloat, cgemm)
NUQ_ENGINE_STUBS(cdouble, zgemm)
NUQ_ENGINE_STUBS(bf16bf16f32, gemm_bf16bf16f32)
NUQ_ENGINE_STUBS(s16s16s32, gemm_s16s16s32)
NUQ_ENGINE_STUBS(s8u8s32, gemm_s8u8s32)

}  // namespace nuq
