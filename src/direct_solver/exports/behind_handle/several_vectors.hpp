#pragma once

#include "direct_solver/chosen_rows/drivers.hpp"
#include "direct_solver/exports/behind_handle/factor_and_solve.hpp"

extern "C" {
/* Only solve, with a factor of any kind of matrix: x and b have as many columns as the record says. The caller's parameters
 * choose the pivoting and the system. */
#define NUQ_DECLARE_SOLVES(prefix, kind, T, I)                                    \
  NUQ_VISIBLE nuq::solver::fused::function<T, I> prefix##pds_slv_nrhs_par_##kind; \
  NUQ_VISIBLE nuq::solver::fused::function<T, I> prefix##pds_slv_nrhs_seq_##kind;
NUQ_FOR_EACH_PHASE_DRIVER(NUQ_DECLARE_SOLVES)
#undef NUQ_DECLARE_SOLVES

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
