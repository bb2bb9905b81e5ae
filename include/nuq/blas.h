/* The threaded BLAS: 64-bit integers, column-major matrices, everything by address. */
#ifndef NUQ_BLAS_H
#define NUQ_BLAS_H

#include <nuq/blas_arguments.h>
#include <nuq/export.h>
#include <nuq/types.h>

/* One routine for the element types that have it; `a` and `b` stand around the type's letter. */
#define NUQ_BLAS_DECLARE(result, name, T, R, routine) NUQ_VISIBLE result nuq_blas_##name(NUQ_ARGS_##routine(T, R, int64_t));
#define NUQ_BLAS_SD(result, a, b, routine)                 \
  NUQ_BLAS_DECLARE(result, a##s##b, float, float, routine) \
  NUQ_BLAS_DECLARE(result, a##d##b, double, double, routine)
#define NUQ_BLAS_CZ(result, a, b, routine)                      \
  NUQ_BLAS_DECLARE(result, a##c##b, nuq_cfloat, float, routine) \
  NUQ_BLAS_DECLARE(result, a##z##b, nuq_cdouble, double, routine)
#define NUQ_BLAS_SDCZ(result, a, b, routine) NUQ_BLAS_SD(result, a, b, routine) NUQ_BLAS_CZ(result, a, b, routine)

NUQ_EXTERN_C_BEGIN

NUQ_BLAS_SDCZ(void, , gemm, gemm)
/* A real, B and C complex. */
NUQ_BLAS_DECLARE(void, scgemm, nuq_cfloat, float, mixed_gemm)
NUQ_BLAS_DECLARE(void, dzgemm, nuq_cdouble, double, mixed_gemm)

NUQ_EXTERN_C_END

#endif
