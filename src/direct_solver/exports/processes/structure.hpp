#pragma once

#include "direct_solver/analysis/routines.hpp"
#include "direct_solver/processes/input_output/routines.hpp"

// Rows, products and counts by several processes. Everything goes by address.
extern "C" {
#define NUQ_SPREAD_STRUCTURE(prefix, R, I)                                                                                     \
  /* One row that comes in parts from several processes, as columns and sums of blocks: for each process where its entries     \
     start, and a table of where its rows do. `length` is written; the strips have room for all columns of the row. */         \
  NUQ_VISIBLE I prefix##consrt_string(const I* row, const void*, I* strip_columns, void* strip_values, I* length,              \
                                      const I* part_starts, const I* row_starts, const I* columns, const void* values,         \
                                      const I* parts, const I* table_stride, const I* matrix_type, I block_size);              \
  /* y = A x on process 0; every process has all of A, counted from 1, of symmetric ones the upper triangle, each row with     \
     its diagonal first. The others lend x and y as work space. */                                                             \
  NUQ_VISIBLE void prefix##amuxy_czarelo(I* status, const I* n, const I* vectors, const I* matrix_type, const I* processes,    \
                                         const void*, const I* starts, const I* columns, const void* values, void* x, void* y, \
                                         void*, const std::int32_t* communicator);                                             \
  NUQ_VISIBLE void prefix##c_amuxy_czarelo(I* status, const I* n, const I* vectors, const I* matrix_type, const I* processes,  \
                                           const void*, const I* starts, const I* columns, const void* values, void* x,        \
                                           void* y, void*, const std::int32_t* communicator);
NUQ_FOR_EACH_SPREAD_BUILD(NUQ_SPREAD_STRUCTURE)
#undef NUQ_SPREAD_STRUCTURE

/* Nonzeros of the factor L, as lnnt_zarelo counts them, by all processes: the first one on process 0, which has the pattern and
   gets the counts, the second one on all others. */
#define NUQ_SPREAD_COUNTS(prefix, I)                                                                                          \
  NUQ_VISIBLE void prefix##lnnt_czarelo(const I* n, const I* start, const I* columns, const I* permutation, const I* inverse, \
                                        const I* parent, std::int64_t* factor_nonzeros, I* row_counts, I* column_counts,      \
                                        const void*, I* error, const std::int32_t* communicator);                             \
  NUQ_VISIBLE void prefix##lnnt_czarelo_slave(const I* n, const std::int32_t* communicator);
NUQ_SPREAD_COUNTS(nuq_pds_, std::int64_t)
NUQ_SPREAD_COUNTS(nuq_pds_lp64_, std::int32_t)
#undef NUQ_SPREAD_COUNTS
}
