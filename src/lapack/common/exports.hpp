#pragma once

#include <nuq/lapack.h>

#include "blas/exports.hpp"

// Exported names from one template: NUQ_LAPACK_EXPORT(laswp, laswp) defines nuq_lapack_slaswp to nuq_lapack_zlaswp, which call
// nuq::laswp<T>. Where the complex routine has a name of its own, the template has it too: NUQ_LAPACK_EXPORT(orgqr, ungqr).
// Routines for real or for complex elements alone take NUQ_BLAS_EACH_SD or NUQ_BLAS_EACH_CZ with NUQ_LAPACK_DEFINE.
// The argument lists stand in nuq/lapack_arguments.h; here is how each is passed on.
#define NUQ_PASS_getrf m, n, a, lda, ipiv, info
#define NUQ_PASS_getrfnpi m, n, nelim, a, lda, info
#define NUQ_PASS_gbtrf m, n, kl, ku, ab, ldab, ipiv, info
#define NUQ_PASS_getrf_ib NUQ_PASS_getrf, thread, offset
#define NUQ_PASS_getrf_ib_omp threads, NUQ_PASS_getrf_ib
#define NUQ_PASS_geqrf m, n, a, lda, tau, work, lwork, info
#define NUQ_PASS_gelqf NUQ_PASS_geqrf
#define NUQ_PASS_geqrf_pf m, n, a, lda, tau, t, ldt, work, threshold, info
#define NUQ_PASS_geqrf_pfnr m, n, a, lda, tau, work, lwork
#define NUQ_PASS_gelqf_pf m, n, a, lda, tau, t, ldt, work, lwork, info
#define NUQ_PASS_geqlf_pf NUQ_PASS_gelqf_pf
#define NUQ_PASS_ungqr m, n, k, a, lda, tau, work, lwork, info
#define NUQ_PASS_ungql NUQ_PASS_ungqr
#define NUQ_PASS_ungrq NUQ_PASS_ungqr
#define NUQ_PASS_unglq NUQ_PASS_ungqr
#define NUQ_PASS_unmqr side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info
#define NUQ_PASS_unmql NUQ_PASS_unmqr
#define NUQ_PASS_unmrq NUQ_PASS_unmqr
#define NUQ_PASS_unmlq NUQ_PASS_unmqr
#define NUQ_PASS_getsqr m, n, a, lda, t, tsize, work, lwork, info
#define NUQ_PASS_gemtsqr side, trans, m, n, k, a, lda, t, tsize, c, ldc, work, lwork, info
#define NUQ_PASS_potrf uplo, n, a, lda, info
#define NUQ_PASS_pptrf uplo, n, ap, info
#define NUQ_PASS_pptrs uplo, n, nrhs, ap, b, ldb, info
#define NUQ_PASS_trtri uplo, diag, n, a, lda, info
#define NUQ_PASS_tppack uplo, trans, n, ap, i, j, rows, columns, a, lda, info
#define NUQ_PASS_tpunpack NUQ_PASS_tppack
#define NUQ_PASS_laswp n, a, lda, k1, k2, ipiv, incx
#define NUQ_PASS_lacpy uplo, m, n, a, lda, b, ldb
#define NUQ_PASS_laset uplo, m, n, alpha, beta, a, lda
#define NUQ_PASS_lacgv n, x, incx
#define NUQ_PASS_laev2 a, b, c, rt1, rt2, cs1, sn1
#define NUQ_PASS_gttrs trans, n, nrhs, dl, d, du, du2, ipiv, b, ldb, info
#define NUQ_PASS_gbtrs trans, n, kl, ku, nrhs, ab, ldab, ipiv, b, ldb, info
#define NUQ_PASS_pbtrs uplo, n, kd, nrhs, ab, ldab, b, ldb, info
#define NUQ_PASS_pttrs n, nrhs, d, e, b, ldb, info
#define NUQ_PASS_complex_pttrs uplo, n, nrhs, d, e, b, ldb, info
#define NUQ_PASS_sptrs uplo, n, nrhs, ap, ipiv, b, ldb, info
#define NUQ_PASS_hptrs NUQ_PASS_sptrs
#define NUQ_PASS_sytrs uplo, n, nrhs, a, lda, ipiv, b, ldb, info
#define NUQ_PASS_hetrs NUQ_PASS_sytrs
#define NUQ_PASS_tbtrs uplo, trans, diag, n, kd, nrhs, ab, ldab, b, ldb, info
#define NUQ_PASS_tptrs uplo, trans, diag, n, nrhs, ap, b, ldb, info
#define NUQ_PASS_dttrsb trans, n, nrhs, dl, d, du, b, ldb, info
#define NUQ_PASS_latrsm_uxny trans, n, k, a, lda, x, ldx, scale, cnorm, w, smin, tscal
#define NUQ_PASS_hetrd uplo, n, a, lda, d, e, tau, work, lwork, info
#define NUQ_PASS_hetd3 uplo, n, a, lda, d, e, tau, info
#define NUQ_PASS_latrd uplo, n, nb, a, lda, e, tau, w, ldw
#define NUQ_PASS_hptrd uplo, n, ap, d, e, tau, info
#define NUQ_PASS_labrd m, n, nb, a, lda, d, e, tauq, taup, x, ldx, y, ldy
#define NUQ_PASS_hbrdbn uplo, n, kd, ab, ldab, d, e, work, lwork, info
#define NUQ_PASS_hbrdbm vect, uplo, n, kd, ab, ldab, d, e, q, ldq, work, lwork, info
#define NUQ_PASS_laeh2 m, n, nb, tau, v, ldv, a, lda, work
#define NUQ_PASS_gbbrdm vect, layout, m, n, ncc, kl, ku, a, lda, q, ldq, pt, ldpt, c, ldc, work, lwork, info
#define NUQ_PASS_lasinc job, layout, nv, kg, l1, lb, a, lda, tau, nx, x, ldx, nslot, t, ldt, w, ldw
#define NUQ_PASS_gghrd compq, compz, n, ilo, ihi, a, lda, b, ldb, q, ldq, z, ldz, info
#define NUQ_PASS_hgeqz \
  job, compq, compz, n, ilo, ihi, h, ldh, t, ldt, alpha, beta, q, ldq, z, ldz, work, lwork, rwork, info
#define NUQ_PASS_gghrd_applycr nbat, n, wantq, q, ldq, wantz, z, ldz, jfirst, jlast, cq, cz, sq, sz, zscale
#define NUQ_PASS_hgeqz_applycr NUQ_PASS_gghrd_applycr
#define NUQ_PASS_lange norm, m, n, a, lda, work
#define NUQ_PASS_lansy norm, uplo, n, a, lda, work
#define NUQ_PASS_lanhe NUQ_PASS_lansy
#define NUQ_PASS_lasyf uplo, n, nb, kb, a, lda, ipiv, w, ldw, info
#define NUQ_PASS_lahef NUQ_PASS_lasyf
#define NUQ_PASS_laspf uplo, n, nb, kb, ap, ipiv, w, ldw, info
#define NUQ_PASS_lahpf NUQ_PASS_laspf
#define NUQ_PASS_laed0 icompq, qsiz, n, d, e, q, ldq, qstore, ldqs, work, iwork, info
#define NUQ_PASS_complex_laed0 qsiz, n, d, e, q, ldq, qstore, ldqs, rwork, iwork, info
#define NUQ_PASS_laed2 k, n, n1, d, q, ldq, indxq, rho, z, dlamda, w, q2, indx, indxc, indxp, coltyp, info
#define NUQ_PASS_laed3 k, n, n1, d, q, ldq, rho, dlamda, q2, indx, ctot, w, s, info
#define NUQ_PASS_lasr3 side, pivot, direct, m, n, k, cs, ldcs, a, lda, work, lwork, info
#define NUQ_PASS_stein n, d, e, m, w, iblock, isplit, z, ldz, work, iwork, ifail, info
#define NUQ_PASS_spffrt2 ap, n, nfact, work, work2
#define NUQ_PASS_spffrtx NUQ_PASS_spffrt2
#define NUQ_PASS_getrfnp_compact layout, m, n, a, lda, info, format, count
#define NUQ_PASS_getrinp_compact layout, n, a, lda, work, lwork, info, format, count
#define NUQ_PASS_potrf_compact layout, uplo, n, a, lda, info, format, count
#define NUQ_PASS_geqrf_compact layout, m, n, a, lda, tau, work, lwork, info, format, count

#define NUQ_LAPACK_DEFINE(result, name, T, R, routine)                                        \
  extern "C" NUQ_VISIBLE result nuq_lapack_##name(NUQ_ARGS_##routine(T, R, ::nuq::index_t)) { \
    return ::nuq::routine<T>(NUQ_PASS_##routine);                                             \
  }
#define NUQ_LAPACK_EXPORT_REAL(routine) NUQ_BLAS_EACH_SD(NUQ_LAPACK_DEFINE, void, , routine, routine)
#define NUQ_LAPACK_EXPORT_COMPLEX(routine) NUQ_BLAS_EACH_CZ(NUQ_LAPACK_DEFINE, void, , routine, routine)
#define NUQ_LAPACK_EXPORT(real, complex)                     \
  NUQ_BLAS_EACH_SD(NUQ_LAPACK_DEFINE, void, , real, complex) \
  NUQ_BLAS_EACH_CZ(NUQ_LAPACK_DEFINE, void, , complex, complex)
