/* Pieces of the direct solver's analysis. nuq_pds_ names take 64-bit integers, nuq_pds_lp64_ names 32-bit ones. */
#ifndef NUQ_DIRECT_SOLVER_H
#define NUQ_DIRECT_SOLVER_H

#include <nuq/export.h>

#include <stdint.h>

/* An order of the vertices with little fill, by nested dissection: the same for every number of threads.
 *
 * The graph is a symmetric pattern by rows, without diagonal entries; it is only read. `numbering` 1: its arrays and all
 * results count from 1, otherwise from 0. perm[k] is the vertex at place k, iperm[v] the place of vertex v.
 *
 * `tree` gets 2N (first, last) ranges of places for N leaf domains, N being `parts` rounded up to a power of two, which is
 * written back. Ranges 0 to N - 1 are the leaves in increasing order, N + 1 to 2N - 1 the separators, each before those of its
 * left half, and these before those of its right half; a separator's places follow its two halves. Range N isn't set. An empty
 * range ends one below its start. A part too small to be cut further stands where its separator would, its leaves are empty and
 * the separators below it stay unset: both words one below the first number.
 *
 * options[0] = 0 takes the defaults. Otherwise options[4] & 1 reports the time, options[5] & 1 orders vertices with equal
 * neighbours as one, options[5] & 2 records no separators but one leaf for all, options[6] > 0 puts vertices with more than a
 * tenth of that many times the average neighbours last, and options[7] is the number of cuts tried for each separator.
 *
 * error: 0, or -1 when memory ran out; the results are of no use then. */
#define NUQ_DECLARE_NODE_ORDERING(name, I)                                                                             \
  NUQ_VISIBLE void name(const I* count, const I* row_start, const I* neighbours, const I* numbering, const I* options, \
                        I* perm, I* iperm, const I* threads, I* tree, I* parts, I* error);

NUQ_EXTERN_C_BEGIN

NUQ_DECLARE_NODE_ORDERING(nuq_pds_metis_nodend_zarelo_hcx, int64_t)
NUQ_DECLARE_NODE_ORDERING(nuq_pds_lp64_metis_nodend_zarelo_hcx, int32_t)

NUQ_EXTERN_C_END

#endif
