/* The threaded BLAS: 64-bit integers, column-major matrices, everything by address.
 *
 * Check your arguments before you call: wrong letters, sizes and leading dimensions are reported for some problems, for others
 * the result is rubbish.
 *
 * scal multiplies by 0 as by any other number: NaN and infinity become NaN, they don't become 0. */
#ifndef NUQ_BLAS_H
#define NUQ_BLAS_H

#include <nuq/blas_arguments.h>
#include <nuq/export.h>
#include <nuq/types.h>

/* X(result, name, T, R, routine) for the element types that have the routine; `a` and `b` stand around the type's letter. */
#define NUQ_BLAS_EACH_SD(X, result, a, b, routine) \
  X(result, a##s##b, float, float, routine)        \
  X(result, a##d##b, double, double, routine)
#define NUQ_BLAS_EACH_CZ(X, result, a, b, routine) \
  X(result, a##c##b, nuq_cfloat, float, routine)   \
  X(result, a##z##b, nuq_cdouble, double, routine)
#define NUQ_BLAS_EACH_SDCZ(X, result, a, b, routine) \
  NUQ_BLAS_EACH_SD(X, result, a, b, routine)         \
  NUQ_BLAS_EACH_CZ(X, result, a, b, routine)

#define NUQ_BLAS_DECLARE(result, name, T, R, routine) NUQ_VISIBLE result nuq_blas_##name(NUQ_ARGS_##routine(T, R, int64_t));
#define NUQ_BLAS_SD(result, a, b, routine) NUQ_BLAS_EACH_SD(NUQ_BLAS_DECLARE, result, a, b, routine)
#define NUQ_BLAS_CZ(result, a, b, routine) NUQ_BLAS_EACH_CZ(NUQ_BLAS_DECLARE, result, a, b, routine)
#define NUQ_BLAS_SDCZ(result, a, b, routine) NUQ_BLAS_EACH_SDCZ(NUQ_BLAS_DECLARE, result, a, b, routine)

/* Routines with a second function, nuq_blas_..._omp, that leaves the choice of the thread count to the caller. */
#define NUQ_BLAS_DECLARE_OMP(result, name, T, R, routine) \
  NUQ_BLAS_DECLARE(result, name, T, R, routine)           \
  NUQ_VISIBLE result nuq_blas_##name##_omp(int64_t threads, NUQ_ARGS_##routine(T, R, int64_t));
#define NUQ_BLAS_OMP_SD(a, b, routine) NUQ_BLAS_EACH_SD(NUQ_BLAS_DECLARE_OMP, void, a, b, routine)
#define NUQ_BLAS_OMP_CZ(a, b, routine) NUQ_BLAS_EACH_CZ(NUQ_BLAS_DECLARE_OMP, void, a, b, routine)
#define NUQ_BLAS_OMP_SDCZ(a, b, routine) NUQ_BLAS_EACH_SDCZ(NUQ_BLAS_DECLARE_OMP, void, a, b, routine)

/* Routines with a twin for 32-bit integers, nuq_blas_lp64_... */
#define NUQ_BLAS_LP64(X)                               \
  NUQ_BLAS_EACH_SDCZ(X, void, , axpy, axpy)            \
  NUQ_BLAS_EACH_SDCZ(X, void, , copy, copy)            \
  NUQ_BLAS_EACH_SDCZ(X, void, , swap, swap)            \
  NUQ_BLAS_EACH_SDCZ(X, void, , scal, scal)            \
  X(void, csscal, nuq_cfloat, float, real_scal)        \
  X(void, zdscal, nuq_cdouble, double, real_scal)      \
  NUQ_BLAS_EACH_CZ(X, void, , rot, rot)                \
  X(float, sdot, float, float, dot)                    \
  X(double, ddot, double, double, dot)                 \
  NUQ_BLAS_EACH_CZ(X, void, , dotu, dotu)              \
  NUQ_BLAS_EACH_SDCZ(X, int32_t, i, amax, iamax)       \
  NUQ_BLAS_EACH_SD(X, void, , ger, ger)                \
  NUQ_BLAS_EACH_CZ(X, void, , geru, ger)               \
  NUQ_BLAS_EACH_SDCZ(X, void, , gemv, gemv_and_length) \
  NUQ_BLAS_EACH_SD(X, void, , syr, syr_and_length)     \
  NUQ_BLAS_EACH_CZ(X, void, , her, her_and_length)     \
  NUQ_BLAS_EACH_SDCZ(X, void, , gemm, gemm)            \
  NUQ_BLAS_EACH_SDCZ(X, void, , trsm, trsm)
#define NUQ_BLAS_DECLARE_LP64(result, name, T, R, routine) \
  NUQ_VISIBLE result nuq_blas_lp64_##name(NUQ_ARGS_##routine(T, R, int32_t));

NUQ_EXTERN_C_BEGIN

/* Vectors, such as
 *   void nuq_blas_daxpy(const int64_t* n, const double* alpha, const double* x, const int64_t* incx, double* y,
 *                       const int64_t* incy); */
NUQ_BLAS_SDCZ(void, , axpy, axpy)
NUQ_BLAS_SDCZ(void, , axpby, axpby)
NUQ_BLAS_SDCZ(void, , copy, copy)
NUQ_BLAS_SDCZ(void, , swap, swap)
NUQ_BLAS_SDCZ(void, , scal, scal)
NUQ_BLAS_DECLARE(void, csscal, nuq_cfloat, float, real_scal)
NUQ_BLAS_DECLARE(void, zdscal, nuq_cdouble, double, real_scal)
NUQ_BLAS_SDCZ(void, , rot, rot)
NUQ_BLAS_DECLARE(void, csrot, nuq_cfloat, float, real_rot)
NUQ_BLAS_DECLARE(void, zdrot, nuq_cdouble, double, real_rot)
NUQ_BLAS_SD(void, , rotm, rotm)

NUQ_BLAS_DECLARE(float, sdot, float, float, dot)
NUQ_BLAS_DECLARE(double, ddot, double, double, dot)
NUQ_BLAS_DECLARE(double, dsdot, float, float, dot)
NUQ_BLAS_DECLARE(float, sdsdot, float, float, sdsdot)
NUQ_BLAS_CZ(void, , dotc, dotc)
NUQ_BLAS_CZ(void, , dotu, dotu)
NUQ_BLAS_DECLARE(float, sasum, float, float, asum)
NUQ_BLAS_DECLARE(double, dasum, double, double, asum)
NUQ_BLAS_DECLARE(float, scasum, nuq_cfloat, float, asum)
NUQ_BLAS_DECLARE(double, dzasum, nuq_cdouble, double, asum)
NUQ_BLAS_DECLARE(float, snrm2, float, float, nrm2)
NUQ_BLAS_DECLARE(double, dnrm2, double, double, nrm2)
NUQ_BLAS_DECLARE(float, scnrm2, nuq_cfloat, float, nrm2)
NUQ_BLAS_DECLARE(double, dznrm2, nuq_cdouble, double, nrm2)
NUQ_BLAS_SDCZ(int64_t, i, amax, iamax)
NUQ_BLAS_SDCZ(int64_t, i, amin, iamin)

NUQ_BLAS_SDCZ(void, , axpy_batch, axpy_batch)
NUQ_BLAS_SDCZ(void, , axpy_batch_strided, axpy_batch_strided)

/* Always on the calling thread. */
NUQ_BLAS_SDCZ(void, , axpy_direct, axpy)
NUQ_BLAS_DECLARE(float, sdot_direct, float, float, dot)
NUQ_BLAS_DECLARE(double, ddot_direct, double, double, dot)

/* Matrix and vectors, such as
 *   void nuq_blas_dgemv(const char* trans, const int64_t* m, const int64_t* n, const double* alpha, const double* a,
 *                       const int64_t* lda, const double* x, const int64_t* incx, const double* beta, double* y,
 *                       const int64_t* incy); */
NUQ_BLAS_OMP_SD(, ger, ger)
NUQ_BLAS_OMP_CZ(, gerc, ger)
NUQ_BLAS_OMP_CZ(, geru, ger)
NUQ_BLAS_OMP_SDCZ(, gemmger, gemmger) /* gemm for k = 1 */
NUQ_BLAS_OMP_SDCZ(, gemv, gemv)
NUQ_BLAS_OMP_SD(, symv, symv)
NUQ_BLAS_OMP_SD(, syr, syr)
NUQ_BLAS_OMP_SD(, syr2, syr2)
NUQ_BLAS_OMP_SDCZ(, trmv, trmv)
NUQ_BLAS_SDCZ(void, , trsv, trsv)

/* Matrices, such as
 *   void nuq_blas_dgemm(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
 *                       const double* alpha, const double* a, const int64_t* lda, const double* b, const int64_t* ldb,
 *                       const double* beta, double* c, const int64_t* ldc); */
NUQ_BLAS_SDCZ(void, , gemm, gemm)
/* Complex products from three real ones, with rounding errors that mix real and imaginary parts. */
NUQ_BLAS_CZ(void, , gemm3m, gemm3m)
/* A real, B and C complex. */
NUQ_BLAS_DECLARE(void, scgemm, nuq_cfloat, float, mixed_gemm)
NUQ_BLAS_DECLARE(void, dzgemm, nuq_cdouble, double, mixed_gemm)

/* Only one triangle of C is read and written. */
NUQ_BLAS_SDCZ(void, , syrk, syrk)
NUQ_BLAS_CZ(void, , herk, herk)
NUQ_BLAS_SDCZ(void, , syr2k, syr2k)
NUQ_BLAS_CZ(void, , her2k, her2k)
NUQ_BLAS_SDCZ(void, , gemmt, gemmt) /* any product whose other triangle isn't wanted */

/* Only one triangle of A is read. */
NUQ_BLAS_SDCZ(void, , symm, symm)
NUQ_BLAS_CZ(void, , hemm, hemm)
/* The result takes the place of B. */
NUQ_BLAS_SDCZ(void, , trmm, trmm)
NUQ_BLAS_SDCZ(void, , trsm, trsm)

NUQ_BLAS_SD(void, , ptrmm, ptrmm) /* a product with a triangle in packed storage */

/* Many independent products or solves, which must not write the same elements. */
NUQ_BLAS_SDCZ(void, , gemm_batch, gemm_batch)
NUQ_BLAS_SDCZ(void, , gemm_batch_strided, gemm_batch_strided)
NUQ_BLAS_CZ(void, , gemm3m_batch, gemm_batch) /* complex products of three real ones */

/* The same for triangular systems. */
NUQ_BLAS_SDCZ(void, , trsm_batch, trsm_batch)

/* Always on the calling thread. The last arguments are the lengths of the letters: 1 for each. */
NUQ_BLAS_SDCZ(void, , gemm_direct, gemm_and_lengths)
NUQ_BLAS_CZ(void, , gemm3m_direct, gemm_and_lengths)
NUQ_BLAS_SDCZ(void, , trsm_direct, trsm_and_lengths)
NUQ_BLAS_SDCZ(void, , syrk_direct, syrk)
/* By code generated for the shape if this is small, otherwise on several threads. */
NUQ_BLAS_SDCZ(void, nuq_, gemm_direct_jit, gemm_and_lengths)

/* Many small matrices of one shape, element by element side by side. `format` says how many: as many real numbers as fill 16
 * (181), 32 (182) or 64 bytes (183). A compact array holds whole packs of so many matrices. The codes are those of CBLAS. */
NUQ_VISIBLE int nuq_blas_get_format_compact(void); /* the one that suits the processor */
NUQ_BLAS_SDCZ(void, , gepack_compact, gepack_compact)
NUQ_BLAS_SDCZ(void, , geunpack_compact, geunpack_compact)
NUQ_BLAS_SD(void, , gemm_compact, gemm_compact)
NUQ_BLAS_CZ(void, , gemm_compact, complex_gemm_compact)
NUQ_BLAS_SD(void, , trsm_compact, trsm_compact)
NUQ_BLAS_CZ(void, , trsm_compact, complex_trsm_compact)

/* Low precision: (op(A) + ao) * (op(B) + bo) of 8-bit or 16-bit integers, rounded to 32 bits, or op(A) * op(B) of bfloat16. The
 * second function of each keeps to the older kernels' way. */
NUQ_BLAS_DECLARE(void, gemm_s8u8s32, int8_t, uint8_t, integer_gemm)
NUQ_BLAS_DECLARE(void, gemm_s16s16s32, int16_t, int16_t, integer_gemm)
NUQ_BLAS_DECLARE(void, gemm_bf16bf16f32, uint16_t, uint16_t, bfloat16_gemm)
NUQ_BLAS_DECLARE(void, gemm_s8u8s32_v1, int8_t, uint8_t, integer_gemm)
NUQ_BLAS_DECLARE(void, gemm_s16s16s32_v1, int16_t, int16_t, integer_gemm)
NUQ_BLAS_DECLARE(void, gemm_bf16bf16f32_v1, uint16_t, uint16_t, bfloat16_gemm)
NUQ_BLAS_DECLARE(void, gemv_s8u8s32, int8_t, uint8_t, integer_gemv)
NUQ_BLAS_DECLARE(void, gemv_bf16bf16f32, uint16_t, uint16_t, bfloat16_gemv)

/* For an operand of many products. Ask for the size of a buffer, pack the operand into it, then hand the buffer to `compute` as
 * the operand's matrix, with the letter P for its transposition, as often as you like. The sizes m, n and k belong to the
 * buffer; beta, the offsets and the alpha of low precision may change from call to call. A buffer takes 2 MB at least. */
#define NUQ_BLAS_DECLARE_PACKED(name, T, A, B, pack, gemm)                 \
  NUQ_BLAS_DECLARE(int64_t, name##_pack_get_size, T, T, pack_get_size)     \
  NUQ_BLAS_DECLARE(void, name##_pack, T, T, pack)                          \
  NUQ_BLAS_DECLARE(void, name##_compute, A, B, gemm)                       \
  NUQ_BLAS_DECLARE(void, name##_pack_v1, T, T, pack) /* as a plain matrix */ \
  NUQ_BLAS_DECLARE(void, name##_compute_v1, A, B, gemm)
NUQ_BLAS_DECLARE_PACKED(sgemm, float, float, float, gemm_pack, gemm_compute)
NUQ_BLAS_DECLARE_PACKED(dgemm, double, double, double, gemm_pack, gemm_compute)
NUQ_BLAS_DECLARE_PACKED(gemm_s8u8s32, int8_t, int8_t, uint8_t, low_precision_pack, integer_gemm)
NUQ_BLAS_DECLARE_PACKED(gemm_s16s16s32, int16_t, int16_t, int16_t, low_precision_pack, integer_gemm)
NUQ_BLAS_DECLARE_PACKED(gemm_bf16bf16f32, uint16_t, uint16_t, uint16_t, low_precision_pack, bfloat16_gemm)

NUQ_BLAS_LP64(NUQ_BLAS_DECLARE_LP64)

NUQ_EXTERN_C_END

#endif
