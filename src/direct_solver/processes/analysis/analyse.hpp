#pragma once

#include "direct_solver/processes/analysis/steps.hpp"

namespace nuq::solver {

// All steps before the values. The caller has set the record's processes, threads, settings, order and own rows, and the kind
// and parameters of `whole`. Answers with the same status on all processes.

#define NUQ_ANALYSE_SPREAD(prefix, I)                                                                      \
  inline int analyse_spread(distributed_record<I>& record) {                                               \
    const decltype(&prefix##parent_omp) after[] = {                                                        \
        prefix##parent_omp,                                                                                \
        prefix##nnz_count_omp,                                                                             \
        prefix##symfct_omp,                                                                                \
        prefix##nmod_omp,                                                                                  \
        prefix##for_parallel_fct_omp,                                                                      \
        is_unsymmetric(record.whole.kind) ? prefix##matrix2factor_nonsym_omp : prefix##matrix2factor_omp}; \
    int error = prefix##create_pattern_for_metis_omp(&record);                                             \
    if (error != status::done) return error;                                                               \
    /* the rows are sound, so that only memory can be missing */                                           \
    if (prefix##create_vbsr_omp(&record) != status::done) return status::out_of_memory;                    \
    record.pattern_start.release(); /* the graph is enough, and the next step takes most memory */         \
    record.pattern_columns.release();                                                                      \
    if ((error = prefix##my_metis_omp(&record, nullptr)) != status::done) return error;                    \
    for (const auto step : after)                                                                          \
      if ((error = step(&record)) != status::done) return error;                                           \
    return error;                                                                                          \
  }
NUQ_ANALYSE_SPREAD(nuq_cpds_, std::int64_t)
NUQ_ANALYSE_SPREAD(nuq_cpds_lp64_, std::int32_t)
#undef NUQ_ANALYSE_SPREAD

}  // namespace nuq::solver
