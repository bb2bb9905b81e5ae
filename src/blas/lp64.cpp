/*
 * Gives each listed driver a second exported name, bound to call_widened for that driver; the
 * macros write one line out for two or four element types.
 */
#include "blas/exports.hpp"
#include "blas/kernels/stubs.hpp"
#include "blas/widened.hpp"

// Twins of the drivers for callers with 32-bit integers.
#define NUQ_EXPORT_LP64(name) NUQ_EXPORT_AS(nuq_blas_lp64_##name, ::nuq::call_widened<nuq_blas_##name>)
// The type letter goes between a and b: (i, amax) gives isamax and idamax, and an empty a gives
// names such as saxpy.
#define NUQ_EXPORT_LP64_SD(a, b) NUQ_EXPORT_LP64(a##s##b) NUQ_EXPORT_LP64(a##d##b)
#define NUQ_EXPORT_LP64_CZ(a, b) NUQ_EXPORT_LP64(a##c##b) NUQ_EXPORT_LP64(a##z##b)
#define NUQ_EXPORT_LP64_SDCZ(a, b) NUQ_EXPORT_LP64_SD(a, b) NUQ_EXPORT_LP64_CZ(a, b)
NUQ_EXPORT_LP64_SDCZ(, axpy)
NUQ_EXPORT_LP64_SDCZ(, copy)
NUQ_EXPORT_LP64_SDCZ(, swap)
NUQ_EXPORT_LP64_SDCZ(, scal)
NUQ_EXPORT_LP64(csscal)
NUQ_EXPORT_LP64(zdscal)
NUQ_EXPORT_LP64_CZ(, rot)
NUQ_EXPORT_LP64_SD(, dot)
NUQ_EXPORT_LP64_CZ(, dotu)
NUQ_EXPORT_LP64_SDCZ(i, amax)
NUQ_EXPORT_LP64_SD(, ger)
NUQ_EXPORT_LP64_CZ(, geru)
NUQ_EXPORT_LP64_SDCZ(, gemv)
NUQ_EXPORT_LP64_SD(, syr)
NUQ_EXPORT_LP64_CZ(, her)
NUQ_EXPORT_LP64_SDCZ(, gemm)
NUQ_EXPORT_LP64_SDCZ(, trsm)
