#pragma once

#include <nuq/export.h>

#include <cstdint>

// Every process calls these together, to bring a spread system to process 0 and its solution back. Numbers and arrays go by
// address. `communicator` is the caller's, of 32 bits. `parameters` say which rows of blocks a process holds, how large the
// blocks are, and from where its arrays count. Values are complex for the matrix types -4, 3, 4, 6 and 13. `error` becomes the
// same on all processes: 0, -1 for rows that don't exist, -2 where one of them had no memory.
#define NUQ_FOR_EACH_SPREAD_BUILD(X)     \
  X(nuq_pds_, double, std::int64_t)      \
  X(nuq_pds_sp_, float, std::int64_t)    \
  X(nuq_pds_lp64_, double, std::int32_t) \
  X(nuq_pds_lp64_sp_, float, std::int32_t)

extern "C" {
#define NUQ_SPREAD_SYSTEM(prefix, R, I)                                                                                 \
  /* Process 0 gets the whole matrix, counted from 1, in arrays of its own: nuq_serv_free releases them. What several   \
     processes give for one place is added up. Where rows overlap, values come only for phases above 11. */             \
  NUQ_VISIBLE void prefix##assemble_csr_full(const void*, const I* n, const I* matrix_type, const I* parameters,        \
                                             const I* starts, const I* columns, const void* values, I** all_starts,     \
                                             I** all_columns, void** all_values, const void*, const void*, const void*, \
                                             const I* phase, const std::int32_t* communicator, I* error);               \
  /* Process 0 gets the sum of all right-hand sides, zero where nobody has a row, in an array of its own. */            \
  NUQ_VISIBLE void prefix##assemble_rhs_full(const void*, const I* n, const I* nrhs, const I* matrix_type,              \
                                             const I* parameters, const void*, const void* b, void** all_b,             \
                                             const std::int32_t* communicator, I* error);                               \
  /* Each process gets its rows of the solution, of which process 0 has all. */                                         \
  NUQ_VISIBLE void prefix##distr_sol(const void*, const I* n, const I* nrhs, const I* matrix_type, const I* parameters, \
                                     const void* all_x, void* x, const std::int32_t* communicator, I* error);
NUQ_FOR_EACH_SPREAD_BUILD(NUQ_SPREAD_SYSTEM)
#undef NUQ_SPREAD_SYSTEM
}
