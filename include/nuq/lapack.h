/* The threaded LAPACK: 64-bit integers, column-major matrices, everything by address. Routines that LAPACK has do what they do
 * there. The others:
 *   getrfnpi          the first nelim columns of an LU factorization without row interchanges; all other columns are updated
 *   dttrsb            solves with a tridiagonal LU factorization without row interchanges
 *   geqrf_pf          a panel of a QR factorization, with the triangular factor T of its reflectors; geqrf_pfnr: without T
 *   gelqf_pf          the same for LQ, geqlf_pf for QL
 *   getsqr, gemtsqr   QR factorization of a matrix with far more rows than columns, and products with its Q
 * nuq/lapack_arguments.h describes the rest. Instead of drivers such as gels or syev, call their steps: examples/dense.cpp. */
#ifndef NUQ_LAPACK_H
#define NUQ_LAPACK_H

#include <nuq/blas.h>
#include <nuq/lapack_arguments.h>

/* X(real, complex): the routine's name behind the type's letter, for real and for complex elements. */
#define NUQ_LAPACK_ROUTINES(X) \
  X(getrf, getrf)              \
  X(getrfnpi, getrfnpi)        \
  X(gbtrf, gbtrf)              \
  X(potrf, potrf)              \
  X(pptrf, pptrf)              \
  X(lasyf, lasyf)              \
  X(laspf, laspf)              \
  X(pptrs, pptrs)              \
  X(trtri, trtri)              \
  X(tppack, tppack)            \
  X(tpunpack, tpunpack)        \
  X(gelqf, gelqf)              \
  X(geqrf, geqrf)              \
  X(geqrf_pf, geqrf_pf)        \
  X(geqrf_pfnr, geqrf_pfnr)    \
  X(orgqr, ungqr)              \
  X(orgql, ungql)              \
  X(orgrq, ungrq)              \
  X(orglq, unglq)              \
  X(ormqr, unmqr)              \
  X(ormql, unmql)              \
  X(ormrq, unmrq)              \
  X(ormlq, unmlq)              \
  X(getsqr, getsqr)            \
  X(gemtsqr, gemtsqr)          \
  X(gelqf_pf, gelqf_pf)        \
  X(geqlf_pf, geqlf_pf)        \
  X(laswp, laswp)              \
  X(lacpy, lacpy)              \
  X(laset, laset)              \
  X(gttrs, gttrs)              \
  X(gbtrs, gbtrs)              \
  X(pbtrs, pbtrs)              \
  X(sptrs, sptrs)              \
  X(sytrs, sytrs)              \
  X(tbtrs, tbtrs)              \
  X(tptrs, tptrs)              \
  X(dttrsb, dttrsb)            \
  X(sytrd, hetrd)              \
  X(sytd3, hetd3)              \
  X(latrd, latrd)              \
  X(sptrd, hptrd)              \
  X(labrd, labrd)              \
  X(sbrdbn, hbrdbn)            \
  X(sbrdbm, hbrdbm)            \
  X(laeh2, laeh2)              \
  X(gbbrdm, gbbrdm)
/* X(routine): for complex elements alone. */
#define NUQ_LAPACK_COMPLEX_ROUTINES(X) \
  X(hptrs)                             \
  X(hetrs)                             \
  X(lahef)                             \
  X(lahpf)                             \
  X(latrsm_uxny)                       \
  X(gghrd)                             \
  X(gghrd_applycr)                     \
  X(hgeqz)                             \
  X(hgeqz_applycr)

/* X(routine): for real elements alone. */
#define NUQ_LAPACK_REAL_ROUTINES(X) \
  X(laed2)                          \
  X(laed3)                          \
  X(lasinc)                         \
  X(stein)

#define NUQ_LAPACK_DECLARE(result, name, T, R, routine) NUQ_VISIBLE result nuq_lapack_##name(NUQ_ARGS_##routine(T, R, int64_t));
#define NUQ_LAPACK_DECLARE_ALL(real, complex)                 \
  NUQ_BLAS_EACH_SD(NUQ_LAPACK_DECLARE, void, , real, complex) \
  NUQ_BLAS_EACH_CZ(NUQ_LAPACK_DECLARE, void, , complex, complex)

#define NUQ_LAPACK_DECLARE_REAL(routine) NUQ_BLAS_EACH_SD(NUQ_LAPACK_DECLARE, void, , routine, routine)
#define NUQ_LAPACK_DECLARE_COMPLEX(routine) NUQ_BLAS_EACH_CZ(NUQ_LAPACK_DECLARE, void, , routine, routine)

/* Twins for 32-bit integers, nuq_lapack_lp64_... Those with an x, and the last four, run on the calling thread. */
#define NUQ_LAPACK_LP64(X)                   \
  NUQ_BLAS_EACH_SD(X, void, , potrf, potrf)  \
  NUQ_BLAS_EACH_SD(X, void, x, potrf, potrf) \
  NUQ_BLAS_EACH_CZ(X, void, , potf2, potrf)  \
  NUQ_BLAS_EACH_CZ(X, void, , lacgv, lacgv)  \
  NUQ_BLAS_EACH_CZ(X, void, , laev2, laev2)  \
  NUQ_BLAS_EACH_CZ(X, void, , syr, syr_and_length)
/* These pass row numbers too. */
#define NUQ_LAPACK_LP64_PIVOTS(X)             \
  NUQ_BLAS_EACH_SDCZ(X, void, , getrf, getrf) \
  NUQ_BLAS_EACH_SDCZ(X, void, , laswp, laswp)
#define NUQ_LAPACK_DECLARE_LP64(result, name, T, R, routine) \
  NUQ_VISIBLE result nuq_lapack_lp64_##name(NUQ_ARGS_##routine(T, R, int32_t));

NUQ_EXTERN_C_BEGIN

NUQ_LAPACK_ROUTINES(NUQ_LAPACK_DECLARE_ALL)
NUQ_LAPACK_COMPLEX_ROUTINES(NUQ_LAPACK_DECLARE_COMPLEX)
NUQ_LAPACK_REAL_ROUTINES(NUQ_LAPACK_DECLARE_REAL)
NUQ_BLAS_EACH_SD(NUQ_LAPACK_DECLARE, void, , pttrs, pttrs)
NUQ_BLAS_EACH_CZ(NUQ_LAPACK_DECLARE, void, , pttrs, complex_pttrs)
NUQ_BLAS_EACH_SD(NUQ_LAPACK_DECLARE, void, , laed0, laed0)
NUQ_BLAS_EACH_CZ(NUQ_LAPACK_DECLARE, void, , laed0, complex_laed0)

/* LU factorizations that the user may stop: 1 when that happened. `thread` and `offset`, the number of columns on the left of
 * the matrix, only serve the progress report. Those with _omp check no arguments. */
#define NUQ_LAPACK_GETRF_IB(X)                      \
  X(int, sgetrf_ib, float, float, getrf_ib)         \
  X(int64_t, dgetrf_ib, double, double, getrf_ib)   \
  NUQ_BLAS_EACH_CZ(X, int, , getrf_ib, getrf_ib)    \
  X(int, sgetrf_ib_omp, float, float, getrf_ib_omp) \
  NUQ_BLAS_EACH_CZ(X, int, , getrf_ib_omp, getrf_ib_omp)
NUQ_LAPACK_GETRF_IB(NUQ_LAPACK_DECLARE)

/* Many small matrices at once: LU without pivots, the inverse from it, Cholesky, QR. A positive info is the first column that
 * can't be factored, in the first matrix that has one. */
#define NUQ_LAPACK_COMPACT(X)                                     \
  NUQ_BLAS_EACH_SDCZ(X, void, , getrfnp_compact, getrfnp_compact) \
  NUQ_BLAS_EACH_SDCZ(X, void, , getrinp_compact, getrinp_compact) \
  NUQ_BLAS_EACH_SDCZ(X, void, , potrf_compact, potrf_compact)     \
  NUQ_BLAS_EACH_SDCZ(X, void, , geqrf_compact, geqrf_compact)
NUQ_LAPACK_COMPACT(NUQ_LAPACK_DECLARE)

/* A = L D L^T without pivots for the first nfact columns of a packed lower triangle; the rest is updated. The first leaves 1/D
 * (0 for 0, infinite for a denormal D) and L D, the second D and L. Work arrays aren't used. The answer is 0. */
#define NUQ_LAPACK_FRONTS(X)                         \
  NUQ_BLAS_EACH_SDCZ(X, int64_t, , spffrt2, spffrt2) \
  NUQ_BLAS_EACH_SDCZ(X, int64_t, , spffrtx, spffrtx)
NUQ_LAPACK_FRONTS(NUQ_LAPACK_DECLARE)

/* Both names of a type do the same. work, lwork and info aren't used. */
#define NUQ_LAPACK_LASR3(X)                 \
  NUQ_BLAS_EACH_SD(X, void, , lasr3, lasr3) \
  X(void, slasr3_csd, float, float, lasr3)  \
  X(void, dlasr3_csd, double, double, lasr3)
NUQ_LAPACK_LASR3(NUQ_LAPACK_DECLARE)

/* Norms: "M" largest element, "O" or "1" largest column, "I" largest row, "F" or "E" all elements. */
#define NUQ_LAPACK_NORMS(X)                     \
  X(float, slange, float, float, lange)         \
  X(double, dlange, double, double, lange)      \
  X(float, clange, nuq_cfloat, float, lange)    \
  X(double, zlange, nuq_cdouble, double, lange) \
  X(float, slansy, float, float, lansy)         \
  X(double, dlansy, double, double, lansy)      \
  X(float, clansy, nuq_cfloat, float, lansy)    \
  X(double, zlansy, nuq_cdouble, double, lansy) \
  X(float, clanhe, nuq_cfloat, float, lanhe)    \
  X(double, zlanhe, nuq_cdouble, double, lanhe)
NUQ_LAPACK_NORMS(NUQ_LAPACK_DECLARE)

NUQ_LAPACK_LP64(NUQ_LAPACK_DECLARE_LP64)
NUQ_LAPACK_LP64_PIVOTS(NUQ_LAPACK_DECLARE_LP64)

NUQ_EXTERN_C_END

#endif
