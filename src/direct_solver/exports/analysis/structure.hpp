#pragma once

#include "direct_solver/analysis/routines.hpp"

// The matrix and its factor as arrays that callers keep themselves. Everything goes by address, numbers in arrays count from 1.
extern "C" {
#define NUQ_SOLVER_STRUCTURE(prefix, I)                                                                                      \
  /* Where each entry of a symmetric matrix goes in the factor's values. Every row has its diagonal first, every pair stands \
     in one of its two rows. */                                                                                              \
  NUQ_VISIBLE void prefix##invs_perm_mod_zarelo(                                                                             \
      const I* n, const I* start, const I* columns, const I* permutation, const I* inverse, const I* count,                  \
      const I* first_column, const void*, const std::int64_t* row_start, const I* rows, const std::int64_t* column_start,    \
      I* map_source, I* adjacency_start, I* adjacency, I* adjacency_entry, I* work_a, I* work_b, I* work_c, I* map_start,    \
      std::int64_t* map_target, I* map_row, const I* wants_rows);                                                            \
  /* The neighbours of every node, without itself. kind 1: the pattern has the upper triangle, diagonal first; else both. */ \
  NUQ_VISIBLE void prefix##ladj_mod_zarelo(const I* n, const void*, const void*, const I* threads, const I* on_one_thread,   \
                                           const I* start, const I* columns, const void*, I* adjacency_start, I* adjacency,  \
                                           I* work, const I* kind);
NUQ_FOR_EACH_SOLVER_WIDTH(NUQ_SOLVER_STRUCTURE)
#undef NUQ_SOLVER_STRUCTURE

/* A matrix in dense blocks of different sizes, each stored by columns: rows whose pattern is alike by `percent` join the one
   before them, and columns are cut in the same places. Arrays that are null on entry are allocated; nuq_serv_free releases
   them. A value is `scalars` numbers: 2 for complex matrices. blocks = 0: no memory, or columns that don't increase; nothing
   else is written then but the arrays that the caller passed in. */
#define NUQ_VARIABLE_BLOCKS(name, I, S)                                                                                 \
  NUQ_VISIBLE void name(const I* n, const S* a, const I* start, const I* columns, I* blocks, S** values, I** row_start, \
                        I** block_columns, I** block_start, I* largest, I percent, I* value_count, I scalars);
NUQ_VARIABLE_BLOCKS(nuq_pds_convert_to_vbsr, std::int64_t, double)
NUQ_VARIABLE_BLOCKS(nuq_pds_sp_convert_to_vbsr, std::int64_t, float)
NUQ_VARIABLE_BLOCKS(nuq_pds_lp64_convert_to_vbsr, std::int32_t, double)
NUQ_VARIABLE_BLOCKS(nuq_pds_lp64_sp_convert_to_vbsr, std::int32_t, float)
#undef NUQ_VARIABLE_BLOCKS
}
