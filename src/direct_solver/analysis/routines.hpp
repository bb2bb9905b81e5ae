#pragma once

#include <nuq/export.h>

#include <cstdint>

// Counts of the factor's nonzeros, thread counts, and the panel that a thread works on next. Everything goes by address,
// numbers in arrays count from 1.
#define NUQ_FOR_EACH_SOLVER_WIDTH(X) X(nuq_pds_, std::int64_t) X(nuq_pds_lp64_, std::int32_t)

extern "C" {
#define NUQ_SOLVER_ANALYSIS(prefix, I)                                                                                         \
  NUQ_VISIBLE void prefix##pds_get_num_threads(I* count);                                                                      \
  NUQ_VISIBLE void prefix##pds_get_omp_num_threads(I* count);                                                                  \
  NUQ_VISIBLE I prefix##get_dynamic_zarelo(void);                                                                              \
  NUQ_VISIBLE std::int32_t prefix##zarelo_max_threads(void);                                                                   \
  NUQ_VISIBLE void prefix##get_jpanel(I group, std::int64_t* panel, std::int64_t* counters);                                   \
  /* Nonzeros of L by row, without the diagonal, and by column, with it, where they are added. `start` and `columns` hold both \
     triangles in the old numbering. status 1: no memory. */                                                                   \
  NUQ_VISIBLE void prefix##lnnt_zarelo(const I* n, const I* start, const I* columns, const I* permutation, const I* inverse,   \
                                       const I* parent, std::int64_t* factor_nonzeros, I* row_counts, I* column_counts,        \
                                       const void*, I* status);
NUQ_FOR_EACH_SOLVER_WIDTH(NUQ_SOLVER_ANALYSIS)
#undef NUQ_SOLVER_ANALYSIS

NUQ_VISIBLE void nuq_cpds_cpds_get_num_threads(std::int64_t* count);
NUQ_VISIBLE void nuq_cpds_lp64_cpds_get_num_threads(std::int32_t* count);
NUQ_VISIBLE void nuq_pds_sp_get_jpanel(std::int64_t group, std::int64_t* panel, std::int64_t* counters);
NUQ_VISIBLE void nuq_pds_lp64_sp_get_jpanel(std::int32_t group, std::int64_t* panel, std::int64_t* counters);
}
