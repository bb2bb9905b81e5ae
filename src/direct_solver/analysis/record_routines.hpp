#pragma once

#include <nuq/export.h>

#include "platform/core/solver/records.hpp"

// Steps of the parallel analysis, in this order, on the record's `rows_to_order`. Each answers with a status; after a failure
// the record is as it was.
#define NUQ_FOR_EACH_SOLVER_BUILD(X) \
  X(nuq_pds_, std::int64_t)          \
  X(nuq_pds_sp_, std::int64_t)       \
  X(nuq_pds_lp64_, std::int32_t)     \
  X(nuq_pds_lp64_sp_, std::int32_t)

extern "C" {
#define NUQ_ANALYSIS_STEPS(prefix, I)                                                                       \
  /* The graph of the caller's pattern. */                                                                  \
  NUQ_VISIBLE std::int32_t prefix##pds_create_pattern_for_metis_omp(nuq::solver::solver_record<I>* record); \
  /* Gathers similar neighbouring rows in blocks, and replaces the graph by that of the blocks. */          \
  NUQ_VISIBLE std::int32_t prefix##pds_create_vbsr_omp(nuq::solver::solver_record<I>* record);              \
  /* Once the rows are ordered: the whole pattern in their order. */                                        \
  NUQ_VISIBLE std::int32_t prefix##pds_create_full_ja_omp(nuq::solver::solver_record<I>* record);           \
  /* Once the elimination tree is known: the nonzeros of each column of the factor. */                      \
  NUQ_VISIBLE std::int32_t prefix##pds_nnz_count_omp(nuq::solver::solver_record<I>* record);
NUQ_FOR_EACH_SOLVER_BUILD(NUQ_ANALYSIS_STEPS)
#undef NUQ_ANALYSIS_STEPS
}
