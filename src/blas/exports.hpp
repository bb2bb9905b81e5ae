#pragma once

#include <nuq/blas.h>

#include "blas/scalar.hpp"

// Exported names from one template: NUQ_EXPORT_SDCZ(void, , axpy, axpy) defines nuq_blas_saxpy to nuq_blas_zaxpy, which call
// nuq::axpy<T>. The argument lists stand in nuq/blas_arguments.h; here is how each is passed on.
#define NUQ_PASS_asum n, x, incx
#define NUQ_PASS_nrm2 n, x, incx
#define NUQ_PASS_iamax n, x, incx
#define NUQ_PASS_iamin n, x, incx
#define NUQ_PASS_scal n, alpha, x, incx
#define NUQ_PASS_real_scal n, alpha, x, incx
#define NUQ_PASS_dot n, x, incx, y, incy
#define NUQ_PASS_sdsdot n, sb, x, incx, y, incy
#define NUQ_PASS_dotc result, n, x, incx, y, incy
#define NUQ_PASS_dotu result, n, x, incx, y, incy
#define NUQ_PASS_copy n, x, incx, y, incy
#define NUQ_PASS_swap n, x, incx, y, incy
#define NUQ_PASS_axpy n, alpha, x, incx, y, incy
#define NUQ_PASS_axpby n, alpha, x, incx, beta, y, incy
#define NUQ_PASS_rot n, x, incx, y, incy, c, s
#define NUQ_PASS_real_rot n, x, incx, y, incy, c, s
#define NUQ_PASS_rotm n, x, incx, y, incy, param
#define NUQ_PASS_axpy_batch \
  n_array, alpha_array, x_array, incx_array, y_array, incy_array, group_count, group_size_array, narrow
#define NUQ_PASS_axpy_batch_strided n, alpha, x, incx, stridex, y, incy, stridey, batch_size
#define NUQ_PASS_ger m, n, alpha, x, incx, y, incy, a, lda
#define NUQ_PASS_gemmger transa, transb, m, n, alpha, x, incx, y, incy, beta, c, ldc
#define NUQ_PASS_gemv trans, m, n, alpha, a, lda, x, incx, beta, y, incy
#define NUQ_PASS_symv uplo, n, alpha, a, lda, x, incx, beta, y, incy
#define NUQ_PASS_syr uplo, n, alpha, x, incx, a, lda
#define NUQ_PASS_her uplo, n, alpha, x, incx, a, lda
#define NUQ_PASS_syr2 uplo, n, alpha, x, incx, y, incy, a, lda
#define NUQ_PASS_trmv uplo, trans, diag, n, a, lda, x, incx
#define NUQ_PASS_trsv uplo, trans, diag, n, a, lda, x, incx
#define NUQ_PASS_gemm transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc
#define NUQ_PASS_gemm3m NUQ_PASS_gemm
#define NUQ_PASS_mixed_gemm NUQ_PASS_gemm
#define NUQ_PASS_gemmt uplo, transa, transb, n, k, alpha, a, lda, b, ldb, beta, c, ldc
#define NUQ_PASS_symm side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc
#define NUQ_PASS_hemm NUQ_PASS_symm
#define NUQ_PASS_syrk uplo, trans, n, k, alpha, a, lda, beta, c, ldc
#define NUQ_PASS_herk NUQ_PASS_syrk
#define NUQ_PASS_syr2k uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc
#define NUQ_PASS_her2k NUQ_PASS_syr2k
#define NUQ_PASS_trmm side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb
#define NUQ_PASS_trsm NUQ_PASS_trmm
#define NUQ_PASS_ptrmm side, uplo, transa, diag, m, n, alpha, ap, b, ldb
#define NUQ_PASS_gemv_and_length NUQ_PASS_gemv
#define NUQ_PASS_syr_and_length NUQ_PASS_syr
#define NUQ_PASS_her_and_length NUQ_PASS_her
#define NUQ_PASS_gemm_batch                                                                                               \
  transa_array, transb_array, m_array, n_array, k_array, alpha_array, a_array, lda_array, b_array, ldb_array, beta_array, \
      c_array, ldc_array, group_count, group_size_array, narrow
#define NUQ_PASS_gemm_batch_strided \
  transa, transb, m, n, k, alpha, a, lda, stridea, b, ldb, strideb, beta, c, ldc, stridec, batch_size
#define NUQ_PASS_trsm_batch                                                                                                \
  side_array, uplo_array, transa_array, diag_array, m_array, n_array, alpha_array, a_array, lda_array, b_array, ldb_array, \
      group_count, group_size_array, narrow
#define NUQ_PASS_gemm_and_lengths NUQ_PASS_gemm, transa_length, transb_length
#define NUQ_PASS_trsm_and_lengths NUQ_PASS_trsm, side_length, uplo_length, transa_length, diag_length
#define NUQ_PASS_gepack_compact layout, rows, columns, a, lda, packed, ld_packed, format, count
#define NUQ_PASS_geunpack_compact NUQ_PASS_gepack_compact
#define NUQ_PASS_gemm_compact layout, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, format, count
#define NUQ_PASS_complex_gemm_compact layout, transa, transb, m, n, k, *alpha, a, lda, b, ldb, *beta, c, ldc, format, count
#define NUQ_PASS_trsm_compact layout, side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb, format, count
#define NUQ_PASS_complex_trsm_compact layout, side, uplo, transa, diag, m, n, *alpha, a, lda, b, ldb, format, count

// `arguments` names the list, `routine` the template.
#define NUQ_EXPORT(result_type, name, T, arguments, routine)                                                       \
  extern "C" NUQ_VISIBLE result_type nuq_blas_##name(NUQ_ARGS_##arguments(T, ::nuq::real_of<T>, ::nuq::index_t)) { \
    return ::nuq::routine<T>(NUQ_PASS_##arguments);                                                                \
  }
#define NUQ_EXPORT_SD(result_type, a, b, arguments, routine)  \
  NUQ_EXPORT(result_type, a##s##b, float, arguments, routine) \
  NUQ_EXPORT(result_type, a##d##b, double, arguments, routine)
#define NUQ_EXPORT_CZ(result_type, a, b, arguments, routine)          \
  NUQ_EXPORT(result_type, a##c##b, ::nuq::cfloat, arguments, routine) \
  NUQ_EXPORT(result_type, a##z##b, ::nuq::cdouble, arguments, routine)
#define NUQ_EXPORT_SDCZ(result_type, a, b, arguments, routine) \
  NUQ_EXPORT_SD(result_type, a, b, arguments, routine)         \
  NUQ_EXPORT_CZ(result_type, a, b, arguments, routine)

// Two names a routine: nuq_blas_dger calls nuq::ger<double>, and nuq_blas_dger_omp, which takes a thread count in front of
// the arguments, calls nuq::ger_omp<double>.
#define NUQ_EXPORT_OMP(name, T, arguments, routine)                                                               \
  NUQ_EXPORT(void, name, T, arguments, routine)                                                                   \
  extern "C" NUQ_VISIBLE void nuq_blas_##name##_omp(::nuq::index_t threads,                                       \
                                                    NUQ_ARGS_##arguments(T, ::nuq::real_of<T>, ::nuq::index_t)) { \
    ::nuq::routine##_omp<T>(threads, NUQ_PASS_##arguments);                                                       \
  }
#define NUQ_EXPORT_OMP_SD(a, b, arguments, routine)  \
  NUQ_EXPORT_OMP(a##s##b, float, arguments, routine) \
  NUQ_EXPORT_OMP(a##d##b, double, arguments, routine)
#define NUQ_EXPORT_OMP_CZ(a, b, arguments, routine)          \
  NUQ_EXPORT_OMP(a##c##b, ::nuq::cfloat, arguments, routine) \
  NUQ_EXPORT_OMP(a##z##b, ::nuq::cdouble, arguments, routine)
#define NUQ_EXPORT_OMP_SDCZ(a, b, arguments, routine) \
  NUQ_EXPORT_OMP_SD(a, b, arguments, routine)         \
  NUQ_EXPORT_OMP_CZ(a, b, arguments, routine)
