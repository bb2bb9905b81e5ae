#pragma once

#include "direct_solver/chosen_rows/drivers.hpp"

extern "C" {
#define NUQ_DECLARE_BLOCK_VALUES(prefix, kind, T, I)                                       \
  /* The matrix's values into the blocks that the record's parallel analysis has found. */ \
  NUQ_VISIBLE std::int32_t prefix##pds_copy_a2l_value_omp_##kind(nuq::solver::phase_call<I>* call);
NUQ_FOR_EACH_PHASE_DRIVER(NUQ_DECLARE_BLOCK_VALUES)
#undef NUQ_DECLARE_BLOCK_VALUES
}
