#pragma once

#include <nuq/export.h>

#include "direct_solver/processes/record.hpp"

// The analysis of a matrix whose rows are spread over processes, and the way of its values into the factor. All processes call
// each step, in this order, and get the same status. After a failure the record can be analysed again from the first step on.
#define NUQ_FOR_EACH_SPREAD_ANALYSIS(X)   \
  X(nuq_cpds_, double, std::int64_t)      \
  X(nuq_cpds_sp_, float, std::int64_t)    \
  X(nuq_cpds_lp64_, double, std::int32_t) \
  X(nuq_cpds_lp64_sp_, float, std::int32_t)

extern "C" {
#define NUQ_SPREAD_STEP(name, I) NUQ_VISIBLE std::int32_t name(nuq::solver::distributed_record<I>* record)
#define NUQ_SPREAD_STEPS(prefix, R, I)                                                                            \
  /* Everyone gets the pattern of the whole matrix, and the graph of its rows. */                                 \
  NUQ_SPREAD_STEP(prefix##create_pattern_for_metis_omp, I);                                                       \
  /* Optional: gathers similar neighbouring rows in blocks, if parameter 36 is negative. -1: there is no memory   \
     for the graph of the blocks. */                                                                              \
  NUQ_SPREAD_STEP(prefix##create_vbsr_omp, I);                                                                    \
  /* The order of elimination, by all processes together. */                                                      \
  NUQ_VISIBLE std::int32_t prefix##my_metis_omp(nuq::solver::distributed_record<I>* record, I* sizes);            \
  /* The elimination tree, and the nonzeros of each column of the factor. */                                      \
  NUQ_SPREAD_STEP(prefix##parent_omp, I);                                                                         \
  NUQ_SPREAD_STEP(prefix##nnz_count_omp, I);                                                                      \
  /* The panels, their rows, and which process has them. */                                                       \
  NUQ_SPREAD_STEP(prefix##symfct_omp, I);                                                                         \
  /* How many panels change each one, then which. */                                                              \
  NUQ_SPREAD_STEP(prefix##nmod_omp, I);                                                                           \
  NUQ_SPREAD_STEP(prefix##for_parallel_fct_omp, I);                                                               \
  /* The columns of the rows that the process factors. */                                                         \
  NUQ_SPREAD_STEP(prefix##create_full_ja_omp, I);                                                                 \
  /* Where each value of the matrix goes: the first one for symmetric matrices, the second one for the others. */ \
  NUQ_SPREAD_STEP(prefix##matrix2factor_omp, I);                                                                  \
  NUQ_SPREAD_STEP(prefix##matrix2factor_nonsym_omp, I);                                                           \
  /* Once for each factorisation: the values go there, and the factor is ready for it. */                         \
  NUQ_SPREAD_STEP(prefix##copy_a2l_value_real, I);                                                                \
  NUQ_SPREAD_STEP(prefix##copy_a2l_value_cmplx, I);
NUQ_FOR_EACH_SPREAD_ANALYSIS(NUQ_SPREAD_STEPS)
#undef NUQ_SPREAD_STEPS
#undef NUQ_SPREAD_STEP
}
