#pragma once

#include "direct_solver/fused/members.hpp"
#include "direct_solver/parallel/drivers.hpp"

extern "C" {
/* Only solve, with a factor of any kind of matrix: x and b have as many columns as the record says. The caller's parameters
 * choose the pivoting and the system. */
#define NUQ_DECLARE_SOLVES(prefix, kind, T, I)                                    \
  NUQ_VISIBLE nuq::solver::fused::function<T, I> prefix##pds_slv_nrhs_par_##kind; \
  NUQ_VISIBLE nuq::solver::fused::function<T, I> prefix##pds_slv_nrhs_seq_##kind;
NUQ_FOR_EACH_PHASE_DRIVER(NUQ_DECLARE_SOLVES)
#undef NUQ_DECLARE_SOLVES
}
