/* Solves sparse systems with factors of the matrix:
 *
 *   void* handle[64];
 *   int64_t parameters[64], one = 1, kind = NUQ_PDS_REAL_UNSYMMETRIC, phase = NUQ_PDS_ALL, silent = 0, error;
 *   nuq_pds_zareloinit(handle, &kind, parameters);       // the defaults
 *   parameters[NUQ_PDS_ZERO_BASED] = 1;                  // and what differs from them
 *   nuq_pds_zarelo(handle, &one, &one, &kind, &phase, &n, values, starts, columns, NULL, &one, parameters, &silent, b, x,
 *                  &error);
 *   phase = NUQ_PDS_RELEASE;
 *   nuq_pds_zarelo(handle, NULL, NULL, NULL, &phase, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, &error);
 *
 * Row starts and columns count from 1 unless a parameter says otherwise. A matrix by columns goes as if it stood by rows, with
 * parameters[NUQ_PDS_TRANSPOSED] = 2. nuq_pds_ names take 64-bit integers, nuq_pds_lp64_ names 32-bit ones. */
#ifndef NUQ_DIRECT_SOLVER_H
#define NUQ_DIRECT_SOLVER_H

#include <nuq/export.h>

#include <stdint.h>

/* What nuq_pds_zarelo does with the system behind `handle`, which is 64 pointers, all null before the first call. */
enum {
  NUQ_PDS_ANALYSE = 11, /* order, structure of the factor; scaling, where the values are given */
  NUQ_PDS_ANALYSE_AND_FACTOR = 12,
  NUQ_PDS_ALL = 13,
  NUQ_PDS_FACTOR = 22,
  NUQ_PDS_FACTOR_AND_SOLVE = 23,
  NUQ_PDS_SOLVE = 33,
  NUQ_PDS_SOLVE_FORWARD = 331, /* these three in turn, each with the last one's x as b, are a solve without refinement */
  NUQ_PDS_SOLVE_DIAGONAL = 332,
  NUQ_PDS_SOLVE_BACKWARD = 333,
  NUQ_PDS_RELEASE = -1 /* needs only the handle and the phase */
};

/* Kinds of matrices. Of symmetric and Hermitian ones the caller gives the upper triangle by rows. */
enum {
  NUQ_PDS_REAL_POSITIVE = 2,
  NUQ_PDS_REAL_INDEFINITE = -2,
  NUQ_PDS_HERMITIAN_POSITIVE = 4,
  NUQ_PDS_HERMITIAN_INDEFINITE = -4,
  NUQ_PDS_COMPLEX_SYMMETRIC = 6,
  NUQ_PDS_REAL_UNSYMMETRIC = 11,
  NUQ_PDS_COMPLEX_UNSYMMETRIC = 13
};

/* Places in the 64 `parameters`, counted from 0. A null pointer, or 0 in the first one, stands for the defaults. Otherwise each
 * counts as it is, and a 0 is no default: nuq_pds_zareloinit writes the defaults out, for callers who change a few. */
enum {
  NUQ_PDS_ARE_SET = 0,
  NUQ_PDS_SOLUTION_REPLACES_B = 5,
  NUQ_PDS_REFINEMENT_DONE = 6,    /* written */
  NUQ_PDS_REFINEMENT_ALLOWED = 7, /* steps, where they help; default 2; none below 1. More where pivots were replaced, or
                                     rows of the solution still show a poor factor */
  NUQ_PDS_PIVOT_DIGITS = 9,       /* pivots up to 10^-this of the largest values in their row and column are replaced;
                                     default 0: up to 2 * 10^-14, single: 10^-5 */
  NUQ_PDS_TRANSPOSED = 11,        /* 1: conjugate-transposed, 2: transposed */
  NUQ_PDS_SCALING = 12,           /* above 0: scales, and matches large entries to the diagonal; default 1. 0: first
                                     exchanges only rows of unsymmetric matrices, where diagonal entries are missing, and does
                                     the rest where pivots would have to be replaced; beside chosen rows all waits for that */
  NUQ_PDS_REPLACED_PIVOTS = 13,   /* written; above 0 the matrix may be singular */
  NUQ_PDS_PIVOTING = 20, /* 0 or 2: on the diagonal; else of order 1 and 2; unsymmetric: by rows, by rows and columns */
  NUQ_PDS_POSITIVE_EIGENVALUES = 21, /* written, for symmetric and Hermitian matrices */
  NUQ_PDS_NEGATIVE_EIGENVALUES = 22,
  NUQ_PDS_CHECK_VALUES = 26,     /* 1: a value that isn't a number is an error */
  NUQ_PDS_SINGLE_PRECISION = 27, /* 1: of values, b and x */
  NUQ_PDS_PARTIAL_SOLVE = 30,    /* of the chosen rows: 1 reads b and writes x, 2 reads b, 3 writes x; 0: of all rows */
  NUQ_PDS_ZERO_BASED = 34,       /* 1: row starts and columns count from 0 */
  NUQ_PDS_SCHUR_COMPLEMENT = 35, /* 1: of the chosen rows, which aren't factored; 2: they are factored too */
  NUQ_PDS_CHANGED_ROWS = 38, /* 1: only the rows that `permutation` names may have new values since the last factorisation */
  NUQ_PDS_SPREAD = 39,       /* which process has what, for nuq_cpds_zarelo */
  NUQ_PDS_FIRST_ROW = 40, /* the rows that this process holds, counted from 1, both included; none where the last is smaller */
  NUQ_PDS_LAST_ROW = 41,
  NUQ_PDS_INVERTED_BLOCKS = 42, /* 1: keeps inverted diagonal blocks, for functions that read them */
  NUQ_PDS_OUT_OF_CORE = 59      /* not 0: the factor goes to disk */
};

/* A factor on disk stands in files without names, in the folder that the environment variable NUQ_SOLVER_FOLDER names, or else
 * where temporary files go. NUQ_SOLVER_MEMORY is how many megabytes of it may be in memory; without it, as many as save reading
 * anything back while it is made, which is a small part. Processes that hold the matrix in pieces have a share of the factor
 * each, and this much of it or a quarter in memory. A handle whose only factor has gone to disk needs a new analysis before one
 * with chosen rows or inverted blocks. */

/* Matrix and b stand whole on process 0, or each process has its rows: in any order, and what several give for one place is
 * added up. The solution comes whole to process 0, or by the same rows, or whole to everyone. */
enum { NUQ_PDS_ON_FIRST = 0, NUQ_PDS_ROWS_TO_FIRST = 1, NUQ_PDS_ROWS_TO_ROWS = 2, NUQ_PDS_ROWS_TO_ALL = 3 };

enum {
  NUQ_PDS_DONE = 0,
  NUQ_PDS_INVALID = -1, /* an argument, or the order of the phases */
  NUQ_PDS_NO_MEMORY = -2,
  NUQ_PDS_NOT_POSITIVE = -4, /* or a pivot that is zero or no number, even after its replacement; or x is of no use */
  NUQ_PDS_DISK_FAILED = -11, /* full, or no such folder; the next factorisation tries again */
  NUQ_PDS_STOPPED = -13      /* by the progress handler, or a value isn't a number */
};

NUQ_FUNCTIONS_BEGIN

/* One handle keeps the factors of up to `factors` matrices of one pattern; `factor`, from 1, says which one is meant. The row
 * starts and columns are read in the analysis only; a row has its columns in any order, each once. `values` are read by every
 * phase. A solve corrects its solution towards those that it gets, also with a factor of older ones: whoever wants that factor
 * as it is passes null. b and x have n rows and nrhs columns, and may be the same. message_level 1 prints how far a
 * factorisation is, and how long it took; others than 0 only the first.
 *
 * An analysis may have no values, or others than the factorisations. Where it leaves some of these pivots to replace, the
 * factorisation makes it again for its own values, unless the handle has further factors, which need it as it is.
 *
 * After few changes in the values a factorisation takes less time when `permutation` lists the rows that may have changed:
 * their number, then two words for each, of which the first is the row, counted from 0. See NUQ_PDS_CHANGED_ROWS.
 *
 * An analysis with parameter 30 or 35 reads `permutation`, which marks the chosen rows with 1. The factorisation (phases 12 and
 * 22) then writes their Schur complement, dense and by rows, to x. With parameter 35 = 1 the caller solves that system
 * between the steps of a solve: phase 331 leaves its right-hand side in the chosen rows, 332 has to run too but doesn't touch
 * them, and 333 takes the solution from there.
 *
 * `error` and the result are the same. After an error the handle can be used again. Several threads may solve with one factor
 * at the same time, each with parameters, b, x and `error` of its own; all other phases need the handle for themselves. */
int64_t nuq_pds_zarelo(void* handle, const int64_t* factors, const int64_t* factor, const int64_t* matrix_kind,
                       const int64_t* phase, const int64_t* n, const void* values, const int64_t* row_starts,
                       const int64_t* columns, int64_t* permutation, const int64_t* nrhs, int64_t* parameters,
                       const int64_t* message_level, void* b, void* x, int64_t* error);
int64_t nuq_pds_lp64_zarelo(void* handle, const int32_t* factors, const int32_t* factor, const int32_t* matrix_kind,
                            const int32_t* phase, const int32_t* n, const void* values, const int32_t* row_starts,
                            const int32_t* columns, int32_t* permutation, const int32_t* nrhs, int32_t* parameters,
                            const int32_t* message_level, void* b, void* x, int32_t* error);

/* Empties a handle that no system stands behind, and writes out the default parameters, for callers who change a few. */
int64_t nuq_pds_zareloinit(void** handle, const int64_t* matrix_kind, int64_t* parameters);
int64_t nuq_pds_lp64_zareloinit(void** handle, const int32_t* matrix_kind, int32_t* parameters);

/* The same on several processes, which all call it with a handle of their own. Numbers and parameters count as process 0 has
 * them, except for the rows that each process holds. Those, with b and x, have as many columns as process 0 says, and as many
 * rows as they stand for. Spread row starts and columns are read in factorisations too. Solves read nothing of a spread matrix:
 * they correct towards the values of their factor. Only a b that is as long as x can be replaced by the solution. Every process
 * gets the same error, and the same written parameters.
 *
 * All processes share the factor. Its matrix stays spread too where the rows follow each other by rank, each with increasing
 * columns. Otherwise process 0 puts it together, and later each matrix whose factor lacks good pivots, or digits beside chosen
 * rows. For a moment of the analysis it also has the whole of a matrix that is to be scaled, or of an unsymmetric one with gaps
 * in its diagonal.
 * Where process 0 has the whole matrix, factors on disk and chosen rows are its own work, and inverted blocks always are. Of a
 * spread matrix each process has its share of the factor on disk; the system keeps in memory what there is room for.
 *
 * `communicator`: an MPI_Comm of MPICH, with which the caller's program is linked; -1 for this process alone, which needs no
 * such library. Only the calling thread sends messages. */
int64_t nuq_cpds_zarelo(void* handle, const int64_t* factors, const int64_t* factor, const int64_t* matrix_kind,
                        const int64_t* phase, const int64_t* n, const void* values, const int64_t* row_starts,
                        const int64_t* columns, int64_t* permutation, const int64_t* nrhs, int64_t* parameters,
                        const int64_t* message_level, void* b, void* x, int64_t* error, const int32_t* communicator);
int64_t nuq_cpds_lp64_zarelo(void* handle, const int32_t* factors, const int32_t* factor, const int32_t* matrix_kind,
                             const int32_t* phase, const int32_t* n, const void* values, const int32_t* row_starts,
                             const int32_t* columns, int32_t* permutation, const int32_t* nrhs, int32_t* parameters,
                             const int32_t* message_level, void* b, void* x, int32_t* error, const int32_t* communicator);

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
void nuq_pds_metis_nodend_zarelo_hcx(const int64_t* count, const int64_t* row_start, const int64_t* neighbours,
                                     const int64_t* numbering, const int64_t* options, int64_t* perm, int64_t* iperm,
                                     const int64_t* threads, int64_t* tree, int64_t* parts, int64_t* error);
void nuq_pds_lp64_metis_nodend_zarelo_hcx(const int32_t* count, const int32_t* row_start, const int32_t* neighbours,
                                          const int32_t* numbering, const int32_t* options, int32_t* perm, int32_t* iperm,
                                          const int32_t* threads, int32_t* tree, int32_t* parts, int32_t* error);

NUQ_FUNCTIONS_END

#endif
