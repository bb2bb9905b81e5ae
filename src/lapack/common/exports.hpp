#pragma once

#include <nuq/lapack.h>

#include "blas/exports.hpp"

// Exported names from one template: NUQ_LAPACK_EXPORT(laswp, laswp) defines nuq_lapack_slaswp to nuq_lapack_zlaswp, which call
// nuq::laswp<T>. Where the complex routine has a name of its own, the template has it too: NUQ_LAPACK_EXPORT(orgqr, ungqr).
// Routines for real or for complex elements alone take NUQ_BLAS_EACH_SD or NUQ_BLAS_EACH_CZ with NUQ_LAPACK_DEFINE.
// The argument lists stand in nuq/lapack_arguments.h; here is how each is passed on.
#define NUQ_PASS_getrf m, n, a, lda, ipiv, info
#define NUQ_PASS_geqrf m, n, a, lda, tau, work, lwork, info
#define NUQ_PASS_gelqf NUQ_PASS_geqrf
#define NUQ_PASS_geqrf_pf m, n, a, lda, tau, t, ldt, work, threshold, info
#define NUQ_PASS_geqrf_pfnr m, n, a, lda, tau, work, lwork
#define NUQ_PASS_gelqf_pf m, n, a, lda, tau, t, ldt, work, lwork, info
#define NUQ_PASS_geqlf_pf NUQ_PASS_gelqf_pf
#define NUQ_PASS_potrf uplo, n, a, lda, info
#define NUQ_PASS_laswp n, a, lda, k1, k2, ipiv, incx
#define NUQ_PASS_lacpy uplo, m, n, a, lda, b, ldb
#define NUQ_PASS_laset uplo, m, n, alpha, beta, a, lda
#define NUQ_PASS_lacgv n, x, incx
#define NUQ_PASS_laev2 a, b, c, rt1, rt2, cs1, sn1

#define NUQ_LAPACK_DEFINE(result, name, T, R, routine)                                        \
  extern "C" NUQ_VISIBLE result nuq_lapack_##name(NUQ_ARGS_##routine(T, R, ::nuq::index_t)) { \
    return ::nuq::routine<T>(NUQ_PASS_##routine);                                             \
  }
#define NUQ_LAPACK_EXPORT(real, complex)                     \
  NUQ_BLAS_EACH_SD(NUQ_LAPACK_DEFINE, void, , real, complex) \
  NUQ_BLAS_EACH_CZ(NUQ_LAPACK_DEFINE, void, , complex, complex)
