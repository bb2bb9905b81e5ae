#pragma once

#include <nuq/export.h>

#include "direct_solver/chosen_rows/phase_call.hpp"

// Factors with a Schur complement, with inverted blocks or on disk, and solves with parts of a factor. Each driver gets its
// phase's call and answers with a status or an error of `transfer`.
//
// X(prefix of the names, kind of numbers, their type, type of the integers)
#define NUQ_FOR_EACH_PHASE_DRIVER(X)                  \
  X(nuq_pds_, real, double, std::int64_t)             \
  X(nuq_pds_, cmplx, nuq::cdouble, std::int64_t)      \
  X(nuq_pds_sp_, real, float, std::int64_t)           \
  X(nuq_pds_sp_, cmplx, nuq::cfloat, std::int64_t)    \
  X(nuq_pds_lp64_, real, double, std::int32_t)        \
  X(nuq_pds_lp64_, cmplx, nuq::cdouble, std::int32_t) \
  X(nuq_pds_lp64_sp_, real, float, std::int32_t)      \
  X(nuq_pds_lp64_sp_, cmplx, nuq::cfloat, std::int32_t)

extern "C" {
#define NUQ_DECLARE_PHASE_DRIVERS(prefix, kind, T, I)                                           \
  NUQ_VISIBLE std::int32_t prefix##pds_fct_omp_driver_##kind(nuq::solver::phase_call<I>* call); \
  /* The caller's right-hand sides into the factor's order, and solutions back. */              \
  NUQ_VISIBLE std::int32_t prefix##pds_fwd_perm_sol_##kind(nuq::solver::phase_call<I>* call);   \
  NUQ_VISIBLE std::int32_t prefix##pds_bwd_perm_sol_##kind(nuq::solver::phase_call<I>* call);   \
  /* In between: one vector, or all. */                                                         \
  NUQ_VISIBLE std::int32_t prefix##pds_slv_omp_driver_##kind(nuq::solver::phase_call<I>* call); \
  NUQ_VISIBLE std::int32_t prefix##pds_slv_omp_driver_nrhs_##kind(nuq::solver::phase_call<I>* call);
NUQ_FOR_EACH_PHASE_DRIVER(NUQ_DECLARE_PHASE_DRIVERS)
#undef NUQ_DECLARE_PHASE_DRIVERS
}
