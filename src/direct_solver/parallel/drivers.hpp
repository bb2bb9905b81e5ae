#pragma once

#include <nuq/export.h>

#include "direct_solver/parallel/phase_call.hpp"

// What the core layer calls for factors with a Schur complement, with inverted blocks or on disk, and for solves with parts of
// a factor. Each driver gets its phase's call and answers with a status or an error of `transfer`.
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
#define NUQ_DECLARE_PHASE_DRIVERS(prefix, kind, T, I)                                               \
  NUQ_VISIBLE std::int32_t prefix##pds_fct_omp_driver_##kind(nuq::solver::phase_call<I>* call);     \
  /* The matrix's values into the blocks that the record's parallel analysis has found. */          \
  NUQ_VISIBLE std::int32_t prefix##pds_copy_a2l_value_omp_##kind(nuq::solver::phase_call<I>* call); \
  /* The caller's right-hand sides into the factor's order, and solutions back. */                  \
  NUQ_VISIBLE std::int32_t prefix##pds_fwd_perm_sol_##kind(nuq::solver::phase_call<I>* call);       \
  NUQ_VISIBLE std::int32_t prefix##pds_bwd_perm_sol_##kind(nuq::solver::phase_call<I>* call);       \
  /* In between: one vector, or all. */                                                             \
  NUQ_VISIBLE std::int32_t prefix##pds_slv_omp_driver_##kind(nuq::solver::phase_call<I>* call);     \
  NUQ_VISIBLE std::int32_t prefix##pds_slv_omp_driver_nrhs_##kind(nuq::solver::phase_call<I>* call);
NUQ_FOR_EACH_PHASE_DRIVER(NUQ_DECLARE_PHASE_DRIVERS)
#undef NUQ_DECLARE_PHASE_DRIVERS

/* The next panel from a counter that threads share, upwards or downwards. `selector` is 0 or 1; others do nothing. */
#define NUQ_DECLARE_PANEL_COUNTERS(prefix)                                                               \
  NUQ_VISIBLE void prefix##get_panel(std::int64_t* panel, std::int64_t* counter, std::int32_t selector); \
  NUQ_VISIBLE void prefix##get_inv_panel(std::int64_t* panel, std::int64_t* counter, std::int32_t selector);
NUQ_DECLARE_PANEL_COUNTERS(nuq_pds_)
NUQ_DECLARE_PANEL_COUNTERS(nuq_pds_sp_)
NUQ_DECLARE_PANEL_COUNTERS(nuq_pds_lp64_)
NUQ_DECLARE_PANEL_COUNTERS(nuq_pds_lp64_sp_)
#undef NUQ_DECLARE_PANEL_COUNTERS
}
