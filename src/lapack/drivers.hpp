/*
 * Binds the exported functions of each routine, at compile time, into one constant that generic
 * code can call without spelling out a type letter. Three macros build these constants: for
 * routines with all four element types, for real ones and for complex ones. The lists below them
 * decide what nuq::driver offers.
 */
#pragma once

#include <nuq/lapack.h>

#include "blas/drivers.hpp"

// The exported LAPACK drivers by element type, beside the BLAS ones: driver::laswp(&n, a, ...) calls nuq_lapack_dlaswp when the
// elements are double. Where the real and the complex routine have different names, the complex one names both.
namespace nuq::driver {

// The second name becomes the constant, and the first serves only to form the s and d functions.
// NUQ_LAPACK_DRIVERS(orgqr, ungqr) declares driver::ungqr from nuq_lapack_sorgqr,
// nuq_lapack_dorgqr, nuq_lapack_cungqr and nuq_lapack_zungqr; there is no driver::orgqr. Being
// inline, the constant can be defined in a header that many sources include.
#define NUQ_LAPACK_DRIVERS(real, complex) \
  inline constexpr family<nuq_lapack_s##real, nuq_lapack_d##real, nuq_lapack_c##complex, nuq_lapack_z##complex> complex;
// For routines listed with s and d functions only, so the constant has no complex function to
// offer.
#define NUQ_LAPACK_REAL_DRIVERS(routine) inline constexpr family<nuq_lapack_s##routine, nuq_lapack_d##routine> routine;
// The counterpart with c and z functions only. It also serves Hermitian routines that stand beside
// a symmetric one: driver::sytrs covers all four types, and driver::hetrs is a constant of its
// own. The reductions sytrd and hetrd, in contrast, share driver::hetrd.
#define NUQ_LAPACK_COMPLEX_DRIVERS(routine) inline constexpr family<nuq_lapack_c##routine, nuq_lapack_z##routine> routine;

// Every function that an entry forms must be declared in nuq/lapack.h, or this header won't
// compile. A constant may be listed only once, whichever macro declares it.
NUQ_LAPACK_DRIVERS(getrf, getrf)
NUQ_LAPACK_DRIVERS(getrfnpi, getrfnpi)
NUQ_LAPACK_DRIVERS(gbtrf, gbtrf)
NUQ_LAPACK_DRIVERS(potrf, potrf)
NUQ_LAPACK_DRIVERS(pptrf, pptrf)
NUQ_LAPACK_DRIVERS(lasyf, lasyf)
NUQ_LAPACK_DRIVERS(laspf, laspf)
NUQ_LAPACK_DRIVERS(pptrs, pptrs)
NUQ_LAPACK_DRIVERS(trtri, trtri)
NUQ_LAPACK_DRIVERS(tppack, tppack)
NUQ_LAPACK_DRIVERS(tpunpack, tpunpack)
NUQ_LAPACK_DRIVERS(gelqf, gelqf)
NUQ_LAPACK_DRIVERS(geqrf, geqrf)
NUQ_LAPACK_DRIVERS(geqrf_pf, geqrf_pf)
NUQ_LAPACK_DRIVERS(geqrf_pfnr, geqrf_pfnr)
NUQ_LAPACK_DRIVERS(orgqr, ungqr)
NUQ_LAPACK_DRIVERS(orgql, ungql)
NUQ_LAPACK_DRIVERS(orgrq, ungrq)
NUQ_LAPACK_DRIVERS(orglq, unglq)
NUQ_LAPACK_DRIVERS(ormqr, unmqr)
NUQ_LAPACK_DRIVERS(ormql, unmql)
NUQ_LAPACK_DRIVERS(ormrq, unmrq)
NUQ_LAPACK_DRIVERS(ormlq, unmlq)
NUQ_LAPACK_DRIVERS(getsqr, getsqr)
NUQ_LAPACK_DRIVERS(gemtsqr, gemtsqr)
NUQ_LAPACK_DRIVERS(gelqf_pf, gelqf_pf)
NUQ_LAPACK_DRIVERS(geqlf_pf, geqlf_pf)
NUQ_LAPACK_DRIVERS(laswp, laswp)
NUQ_LAPACK_DRIVERS(lacpy, lacpy)
NUQ_LAPACK_DRIVERS(laset, laset)
NUQ_LAPACK_DRIVERS(gttrs, gttrs)
NUQ_LAPACK_DRIVERS(gbtrs, gbtrs)
NUQ_LAPACK_DRIVERS(pbtrs, pbtrs)
NUQ_LAPACK_DRIVERS(sptrs, sptrs)
NUQ_LAPACK_DRIVERS(sytrs, sytrs)
NUQ_LAPACK_DRIVERS(tbtrs, tbtrs)
NUQ_LAPACK_DRIVERS(tptrs, tptrs)
NUQ_LAPACK_DRIVERS(dttrsb, dttrsb)
NUQ_LAPACK_DRIVERS(sytrd, hetrd)
NUQ_LAPACK_DRIVERS(sytd3, hetd3)
NUQ_LAPACK_DRIVERS(latrd, latrd)
NUQ_LAPACK_DRIVERS(sptrd, hptrd)
NUQ_LAPACK_DRIVERS(labrd, labrd)
NUQ_LAPACK_DRIVERS(sbrdbn, hbrdbn)
NUQ_LAPACK_DRIVERS(sbrdbm, hbrdbm)
NUQ_LAPACK_DRIVERS(laeh2, laeh2)
NUQ_LAPACK_DRIVERS(gbbrdm, gbbrdm)
NUQ_LAPACK_DRIVERS(pttrs, pttrs)
NUQ_LAPACK_DRIVERS(laed0, laed0)
NUQ_LAPACK_DRIVERS(getrf_ib, getrf_ib)
NUQ_LAPACK_DRIVERS(lange, lange)
NUQ_LAPACK_DRIVERS(lansy, lansy)

NUQ_LAPACK_REAL_DRIVERS(laed2)
NUQ_LAPACK_REAL_DRIVERS(laed3)
NUQ_LAPACK_REAL_DRIVERS(lasinc)
NUQ_LAPACK_REAL_DRIVERS(stein)
NUQ_LAPACK_REAL_DRIVERS(lasr3)

NUQ_LAPACK_COMPLEX_DRIVERS(hptrs)
NUQ_LAPACK_COMPLEX_DRIVERS(hetrs)
NUQ_LAPACK_COMPLEX_DRIVERS(lahef)
NUQ_LAPACK_COMPLEX_DRIVERS(lahpf)
NUQ_LAPACK_COMPLEX_DRIVERS(latrsm_uxny)
NUQ_LAPACK_COMPLEX_DRIVERS(gghrd)
NUQ_LAPACK_COMPLEX_DRIVERS(gghrd_applycr)
NUQ_LAPACK_COMPLEX_DRIVERS(hgeqz)
NUQ_LAPACK_COMPLEX_DRIVERS(hgeqz_applycr)
NUQ_LAPACK_COMPLEX_DRIVERS(lanhe)

}  // namespace nuq::driver
