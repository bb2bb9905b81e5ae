/* Products and triangular solves with one sparse matrix in the caller's own arrays, by address like the BLAS:
 *
 *   nuq_spblas_nuq_dcsrmv("N", &rows, &columns, &alpha, "GLNC", values, indices, starts, starts + 1, x, &beta, y);
 *
 * names the element type (s, d, c, z), the storage (csr, csc, coo, dia, bsr, sky) and the routine:
 *   mv, mm   y := alpha * op(A) * x + beta * y, with a vector or with a matrix of n columns; beta 0 doesn't read y
 *   sv, sm   op(A) * y = alpha * x
 * A has m rows and k columns, also where it is transposed. `operation` is N (A as it is), T (transposed) or C (transposed and
 * conjugated). `descriptor` has four letters:
 *   [0] G general, S symmetric, H Hermitian, A antisymmetric, T triangular, D diagonal; solves know T and D only
 *   [1] L or U: the triangle that counts         [2] N or U: the diagonal as stored, or ones
 *   [3] C: indices count from 0, and dense matrices stand by rows; F: from 1, and by columns. DIA and skyline have only F.
 * The simplified gemv, symv and trsv take a square matrix, no factors, and one pointer of m + 1 entries where the others take
 * starts and ends. Their indices count from 1, or from 0 under the names with cspblas_.
 *
 * Complex matrices aren't conjugated everywhere. C means T in all routines of skyline matrices, where also H means S, and for
 * block matrices (bsr) in solves, in simplified routines and in products of the kinds T, A and D.
 *
 * Letters may be small. Nothing is checked and no error reported: letters that aren't listed take defaults.
 *
 * Converters between the storages stand at the end. All functions have a twin for 32-bit integers: sparse_blas_lp64.h. */
#ifndef NUQ_SPARSE_BLAS_H
#define NUQ_SPARSE_BLAS_H

#include <nuq/export.h>
#include <nuq/sparse_blas_lp64.h>
#include <nuq/types.h>

/* Sizes, counts and factors come by address throughout, so a constant needs a variable of its own:
   an int64_t for sizes here, and one of the element type for alpha and beta. The products and
   solves return nothing and have no status argument, so a caller has to make sure of sizes, bases
   and letters before the call. The converters at the end do report through `status`. */
NUQ_FUNCTIONS_BEGIN

/* ---- Rows (csr) ----
 * Row i has the entries from starts[i] up to, but without, ends[i]: their values, and their columns in `indices`. */

void nuq_spblas_nuq_scsrmv(const char* operation, const int64_t* m, const int64_t* k, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const float* x, const float* beta, float* y);
/* The rows (10 0 20) and (0 30 0) have m = 2 and k = 3. With C as fourth letter their values are
   10 20 30, indices 0 2 1 and starts 0 2 3, so starts + 1 gives the ends 2 3. For x = (1 2 3),
   alpha 1 and beta 0, y becomes 10 * 1 + 20 * 3 = 70 and 30 * 2 = 60. With F the same matrix has
   indices 1 3 2 and starts 1 3 4. */
void nuq_spblas_nuq_dcsrmv(const char* operation, const int64_t* m, const int64_t* k, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const double* x, const double* beta, double* y);
/* For a general matrix the three operations differ as soon as a value has an imaginary part. A
   single entry 1 + 2i with x = 1 and alpha 1 gives 1 + 2i for N and for T, but 1 - 2i for C. alpha
   and beta are complex too, so a factor of one is passed as 1 + 0i. */
void nuq_spblas_nuq_ccsrmv(const char* operation, const int64_t* m, const int64_t* k, const nuq_cfloat* alpha,
                           const char* descriptor, const nuq_cfloat* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const nuq_cfloat* x, const nuq_cfloat* beta, nuq_cfloat* y);
/* The lengths of x and y change with the operation, while m and k go on describing the stored
   matrix. For m = 2 and k = 3, N reads 3 elements of x and writes 2 of y; T and C read 2 and write
   3. As starts and ends are separate arrays, rows needn't follow each other: starts 0 5 with ends
   2 6 skip the elements 2 to 4. */
void nuq_spblas_nuq_zcsrmv(const char* operation, const int64_t* m, const int64_t* k, const nuq_cdouble* alpha,
                           const char* descriptor, const nuq_cdouble* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const nuq_cdouble* x, const nuq_cdouble* beta, nuq_cdouble* y);

/* n, the number of columns of b and c, stands between m and k. All three have the same type, so
   the compiler doesn't notice if they are exchanged. */
void nuq_spblas_nuq_scsrmm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const float* b, const int64_t* ldb, const float* beta, float* c,
                           const int64_t* ldc);
/* ldb and ldc are the distances between neighbouring rows or columns of the dense matrices,
   depending on the fourth letter. For b with 3 rows and 2 columns and no padding, ldb is 2 by rows
   (C), and the element in row 1, column 0 is b[2]. By columns (F) ldb is 3, and the same element
   is b[1]. The letter thus changes the dense layout together with the base of the indices. */
void nuq_spblas_nuq_dcsrmm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const double* b, const int64_t* ldb, const double* beta, double* c,
                           const int64_t* ldc);
/* With N, b has k rows and c has m; with T or C it is the other way round, and both have n columns
   in any case. Where beta is 0, c may come uninitialized; with another beta it has to hold numbers
   already. */
void nuq_spblas_nuq_ccsrmm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const nuq_cfloat* alpha,
                           const char* descriptor, const nuq_cfloat* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const nuq_cfloat* b, const int64_t* ldb, const nuq_cfloat* beta, nuq_cfloat* c,
                           const int64_t* ldc);
/* Kind H needs one triangle and takes the other as its conjugated mirror image. With "HLNC" and
   the entries 2 at (0,0), 1 + i at (1,0) and 3 at (1,1), the element at (0,1) counts as 1 - i. A
   column (1 1) of b then gives 2 + 1 - i = 3 - i and 1 + i + 3 = 4 + i. Kind S would mirror
   without conjugating, and the first result would be 3 + i. */
void nuq_spblas_nuq_zcsrmm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k,
                           const nuq_cdouble* alpha, const char* descriptor, const nuq_cdouble* values, const int64_t* indices,
                           const int64_t* starts, const int64_t* ends, const nuq_cdouble* b, const int64_t* ldb,
                           const nuq_cdouble* beta, nuq_cdouble* c, const int64_t* ldc);

/* Solves have no k, since the matrix is square, and no beta, since y is only a result. For the
   lower triangle with rows (2 0) and (1 4), alpha 1 and x = (2 9), the first row gives y0 = 2 / 2
   = 1 and the second (9 - 1 * 1) / 4 = 2. With ones as diagonal, letter U in third place, it is y0
   = 2 and y1 = 9 - 2 = 7. */
void nuq_spblas_nuq_scsrsv(const char* operation, const int64_t* m, const float* alpha, const char* descriptor,
                           const float* values, const int64_t* indices, const int64_t* starts, const int64_t* ends,
                           const float* x, float* y);
/* A transposed lower triangle is an upper one, so the unknowns follow from the last to the first.
   For the stored rows (2 0) and (1 4) with T and x = (2 8), the equations are 2 * y0 + y1 = 2 and
   4 * y1 = 8, hence y1 = 2 and then y0 = 0. The second letter of the descriptor stays L, as it
   speaks of the matrix as stored. */
void nuq_spblas_nuq_dcsrsv(const char* operation, const int64_t* m, const double* alpha, const char* descriptor,
                           const double* values, const int64_t* indices, const int64_t* starts, const int64_t* ends,
                           const double* x, double* y);
/* Kind D divides by the diagonal, and entries beside it don't count. C conjugates the divisor:
   with a diagonal element 2i and alpha * x = 2, N gives 2 / 2i = -i, and C gives 2 / -2i = i. */
void nuq_spblas_nuq_ccsrsv(const char* operation, const int64_t* m, const nuq_cfloat* alpha, const char* descriptor,
                           const nuq_cfloat* values, const int64_t* indices, const int64_t* starts, const int64_t* ends,
                           const nuq_cfloat* x, nuq_cfloat* y);
/* alpha belongs to the right side, so it scales the solution: with alpha 3 the result is three
   times that for alpha 1. Where the diagonal counts as stored, none of its elements may be zero,
   because the system then has no unique solution and there is no argument that could tell the
   caller. */
void nuq_spblas_nuq_zcsrsv(const char* operation, const int64_t* m, const nuq_cdouble* alpha, const char* descriptor,
                           const nuq_cdouble* values, const int64_t* indices, const int64_t* starts, const int64_t* ends,
                           const nuq_cdouble* x, nuq_cdouble* y);

/* One matrix is used for n right sides, the columns of b; each column of c is the solution for the
   same column of b. The order of arguments is m, n and then alpha, without the k of the products. */
void nuq_spblas_nuq_scsrsm(const char* operation, const int64_t* m, const int64_t* n, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const float* b, const int64_t* ldb, float* c, const int64_t* ldc);
/* With the rows (2 0) and (1 4), alpha 1 and the right sides (2 9) and (4 10), the solutions are
   (1 2) and (2 2). By rows, with ldb and ldc 2, b is 2 4 9 10 and c becomes 1 2 2 2. By columns b
   is 2 9 4 10 and c becomes 1 2 2 2 as well, here read column by column. */
void nuq_spblas_nuq_dcsrsm(const char* operation, const int64_t* m, const int64_t* n, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const double* b, const int64_t* ldb, double* c, const int64_t* ldc);
/* The right sides are const and the solutions go to an array with its own leading dimension,
   whereas trsm of the BLAS overwrites its right sides. Code that moves over from there has to
   provide c and read the result from it. */
void nuq_spblas_nuq_ccsrsm(const char* operation, const int64_t* m, const int64_t* n, const nuq_cfloat* alpha,
                           const char* descriptor, const nuq_cfloat* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const nuq_cfloat* b, const int64_t* ldb, nuq_cfloat* c, const int64_t* ldc);
/* b and c have m rows for each of the operations, because the matrix is square. Their leading
   dimensions are therefore at least n where they stand by rows, and at least m where they stand by
   columns. */
void nuq_spblas_nuq_zcsrsm(const char* operation, const int64_t* m, const int64_t* n, const nuq_cdouble* alpha,
                           const char* descriptor, const nuq_cdouble* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const nuq_cdouble* b, const int64_t* ldb, nuq_cdouble* c, const int64_t* ldc);

/* The order here is values, pointers, indices, while the routines with a descriptor take values,
   indices, starts, ends. Both arrays are const int64_t*, so a call with the wrong order compiles
   all the same. */
void nuq_spblas_nuq_scsrgemv(const char* operation, const int64_t* m, const float* values, const int64_t* pointers,
                             const int64_t* indices, const float* x, float* y);
/* Counting from 1, the rows (4 1) and (0 3) are the values 4 1 3, pointers 1 3 4 and indices 1 2
   2. For x = (1 2), N gives 4 + 2 = 6 and 3 * 2 = 6; T gives 4 * 1 = 4 and 1 * 1 + 3 * 2 = 7. */
void nuq_spblas_nuq_dcsrgemv(const char* operation, const int64_t* m, const double* values, const int64_t* pointers,
                             const int64_t* indices, const double* x, double* y);
/* The result is that of nuq_spblas_nuq_ccsrmv with m also for k, alpha 1, beta 0, kind G, the
   letter F, and pointers and pointers + 1 for starts and ends. As in a product with beta 0, y is a
   plain result and nothing is added to it. */
void nuq_spblas_nuq_ccsrgemv(const char* operation, const int64_t* m, const nuq_cfloat* values, const int64_t* pointers,
                             const int64_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
/* Row i has pointers[i + 1] - pointers[i] entries, so an empty row repeats a pointer: 1 1 3 is an
   empty row and then one with two entries. The last pointer is the number of entries plus one,
   which is also how long values and indices are when there is no gap before the first entry. */
void nuq_spblas_nuq_zcsrgemv(const char* operation, const int64_t* m, const nuq_cdouble* values, const int64_t* pointers,
                             const int64_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

/* There is a triangle in place of the operation, since a symmetric matrix is its own transpose.
   Entries of the other triangle may be in the arrays but don't count, so a fully stored matrix can
   be passed with L or with U. */
void nuq_spblas_nuq_scsrsymv(const char* triangle, const int64_t* m, const float* values, const int64_t* pointers,
                             const int64_t* indices, const float* x, float* y);
/* The rows (2 1) and (1 3) as upper triangle are the values 2 1 3, pointers 1 3 4 and indices 1 2
   2. For x = (1 2) the entry 1 is used twice, once where it stands and once mirrored: y = (2 * 1 +
   1 * 2, 1 * 1 + 3 * 2) = (4 7). Entries of the diagonal are used once. */
void nuq_spblas_nuq_dcsrsymv(const char* triangle, const int64_t* m, const double* values, const int64_t* pointers,
                             const int64_t* indices, const double* x, double* y);
/* No letter asks for conjugation here. A Hermitian matrix goes through nuq_spblas_nuq_ccsrmv with
   kind H, which also lets the caller choose the base of the indices. */
void nuq_spblas_nuq_ccsrsymv(const char* triangle, const int64_t* m, const nuq_cfloat* values, const int64_t* pointers,
                             const int64_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_zcsrsymv(const char* triangle, const int64_t* m, const nuq_cdouble* values, const int64_t* pointers,
                             const int64_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

/* The three letters come in the order triangle, operation, diagonal, and all are const char*. "U"
   is a valid letter for the triangle and for the diagonal, so a call with the two exchanged still
   looks sensible but solves another system. */
void nuq_spblas_nuq_scsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const float* values, const int64_t* pointers, const int64_t* indices, const float* x, float* y);
/* With "L", "N", "N", values 2 1 4, pointers 1 2 4 and indices 1 1 2, the right side x = (2 9)
   gives y = (1 2). With "U" for the diagonal the stored 2 and 4 don't count, and y is (2 7). */
void nuq_spblas_nuq_dcsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const double* values, const int64_t* pointers, const int64_t* indices, const double* x, double* y);
/* C solves with the conjugated and transposed matrix. For a single entry 1 + i and x = 2, N gives
   2 / (1 + i) = 1 - i, and C gives 2 / (1 - i) = 1 + i. */
void nuq_spblas_nuq_ccsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const nuq_cfloat* values, const int64_t* pointers, const int64_t* indices, const nuq_cfloat* x,
                             nuq_cfloat* y);
/* Since one triangle counts and the diagonal can be ones, both factors of an LU decomposition fit
   into one matrix. For the stored rows (2 1) and (2 3) and x = (3 9), a call with "L", "N", "U"
   gives (3 3), and a second one on that result with "U", "N", "N" gives (1 1). This solves the
   system with the rows (2 1) and (4 5). */
void nuq_spblas_nuq_zcsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const nuq_cdouble* values, const int64_t* pointers, const int64_t* indices, const nuq_cdouble* x,
                             nuq_cdouble* y);

/* The base 0 holds for pointers and indices alike. The rows (4 1) and (0 3) have pointers 0 2 3
   and indices 0 1 1 here, but 1 3 4 and 1 2 2 for the name without cspblas_. The types are the
   same, so the name is the one place where a call shows its base. */
void nuq_spblas_nuq_cspblas_scsrgemv(const char* operation, const int64_t* m, const float* values, const int64_t* pointers,
                                     const int64_t* indices, const float* x, float* y);
void nuq_spblas_nuq_cspblas_dcsrgemv(const char* operation, const int64_t* m, const double* values, const int64_t* pointers,
                                     const int64_t* indices, const double* x, double* y);
/* The same arrays fit nuq_spblas_nuq_ccsrmv with the letter C in fourth place, when pointers and
   pointers + 1 are given for starts and ends. That is the way to get factors or a matrix that
   isn't square without changing the indices. */
void nuq_spblas_nuq_cspblas_ccsrgemv(const char* operation, const int64_t* m, const nuq_cfloat* values, const int64_t* pointers,
                                     const int64_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_cspblas_zcsrgemv(const char* operation, const int64_t* m, const nuq_cdouble* values,
                                     const int64_t* pointers, const int64_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

/* The lower triangle of the rows (2 1) and (1 3) is, counted from 0, values 2 1 3, pointers 0 1 3
   and indices 0 0 1. With "L" and x = (1 2) the result is (4 7), the same as for the upper
   triangle, because either one describes the whole matrix. */
void nuq_spblas_nuq_cspblas_scsrsymv(const char* triangle, const int64_t* m, const float* values, const int64_t* pointers,
                                     const int64_t* indices, const float* x, float* y);
void nuq_spblas_nuq_cspblas_dcsrsymv(const char* triangle, const int64_t* m, const double* values, const int64_t* pointers,
                                     const int64_t* indices, const double* x, double* y);
void nuq_spblas_nuq_cspblas_ccsrsymv(const char* triangle, const int64_t* m, const nuq_cfloat* values, const int64_t* pointers,
                                     const int64_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_cspblas_zcsrsymv(const char* triangle, const int64_t* m, const nuq_cdouble* values, const int64_t* pointers,
                                     const int64_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

/* An entry belongs to the lower triangle if its column is at most its row, and to the upper one if
   it is at least its row. This test gives the same answer for either base, but the place in x and
   y that an index means doesn't, so arrays counted from 1 don't fit here. */
void nuq_spblas_nuq_cspblas_scsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                                     const float* values, const int64_t* pointers, const int64_t* indices, const float* x,
                                     float* y);
/* The lower triangle with rows (2 0) and (1 4) has values 2 1 4, pointers 0 1 3 and indices 0 0 1.
   With "L", "N", "N" and x = (2 9) the solution is (1 2); with "L", "T", "N" and x = (2 8) it is
   (0 2). */
void nuq_spblas_nuq_cspblas_dcsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                                     const double* values, const int64_t* pointers, const int64_t* indices, const double* x,
                                     double* y);
void nuq_spblas_nuq_cspblas_ccsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                                     const nuq_cfloat* values, const int64_t* pointers, const int64_t* indices,
                                     const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_cspblas_zcsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                                     const nuq_cdouble* values, const int64_t* pointers, const int64_t* indices,
                                     const nuq_cdouble* x, nuq_cdouble* y);

/* ---- Columns (csc) ----
 * The same for columns, with rows in `indices`. */

void nuq_spblas_nuq_scscmv(const char* operation, const int64_t* m, const int64_t* k, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const float* x, const float* beta, float* y);
/* starts and ends have an element for each of the k columns, not for the m rows. The rows (10 0
   20) and (0 30 0) are, from 0, the values 10 30 20, indices 0 1 0 and starts 0 1 2 3. Column 2
   holds 20 in row 0, so for x = (1 2 3) it adds 60 to the first element of y, which becomes 70;
   the second is 60. */
void nuq_spblas_nuq_dcscmv(const char* operation, const int64_t* m, const int64_t* k, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const double* x, const double* beta, double* y);
/* The csc arrays of a matrix are at the same time the csr arrays of its transpose. N here
   therefore gives what T gives in nuq_spblas_nuq_ccsrmv for the same arrays with m and k
   exchanged. C still conjugates the values, so it can't be replaced by N of the other storage
   unless they are real. */
void nuq_spblas_nuq_ccscmv(const char* operation, const int64_t* m, const int64_t* k, const nuq_cfloat* alpha,
                           const char* descriptor, const nuq_cfloat* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const nuq_cfloat* x, const nuq_cfloat* beta, nuq_cfloat* y);
/* The triangle is that of the matrix, not that of the arrays: in column j, L means the entries
   whose row is at least j. Whoever hands the same arrays to a routine for rows has to exchange L
   and U too, since the transpose of a lower triangle is an upper one. */
void nuq_spblas_nuq_zcscmv(const char* operation, const int64_t* m, const int64_t* k, const nuq_cdouble* alpha,
                           const char* descriptor, const nuq_cdouble* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const nuq_cdouble* x, const nuq_cdouble* beta, nuq_cdouble* y);

/* Kind T can be used in products as well, and the third letter then replaces the diagonal. For the
   rows (2 0) and (1 4) and a column (1 1) of b, "TLNC" gives (2 5), and "TLUC" gives (1 2), with
   ones in place of 2 and 4. */
void nuq_spblas_nuq_scscmm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const float* b, const int64_t* ldb, const float* beta, float* c,
                           const int64_t* ldc);
/* Kind D multiplies by the diagonal alone. For the rows (4 1) and (0 3) and a column (1 2) of b it
   gives 4 * 1 = 4 and 3 * 2 = 6; the entry 1 doesn't count, though it is stored. */
void nuq_spblas_nuq_dcscmm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const double* b, const int64_t* ldb, const double* beta, double* c,
                           const int64_t* ldc);
/* Although the matrix is stored by columns, b and c follow the fourth letter: by rows with C and
   by columns with F. The storage of the sparse matrix and that of the dense ones are independent
   of each other. */
void nuq_spblas_nuq_ccscmm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const nuq_cfloat* alpha,
                           const char* descriptor, const nuq_cfloat* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const nuq_cfloat* b, const int64_t* ldb, const nuq_cfloat* beta, nuq_cfloat* c,
                           const int64_t* ldc);
void nuq_spblas_nuq_zcscmm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k,
                           const nuq_cdouble* alpha, const char* descriptor, const nuq_cdouble* values, const int64_t* indices,
                           const int64_t* starts, const int64_t* ends, const nuq_cdouble* b, const int64_t* ldb,
                           const nuq_cdouble* beta, nuq_cdouble* c, const int64_t* ldc);

/* The lower triangle with rows (2 0) and (1 4) is stored by columns as values 2 1 4, indices 0 1 1
   and starts 0 2 3. Once y0 = 1 is known, column 0 tells what to take from the right side below, 9
   - 1 = 8, and the last unknown is 8 / 4 = 2. */
void nuq_spblas_nuq_scscsv(const char* operation, const int64_t* m, const float* alpha, const char* descriptor,
                           const float* values, const int64_t* indices, const int64_t* starts, const int64_t* ends,
                           const float* x, float* y);
void nuq_spblas_nuq_dcscsv(const char* operation, const int64_t* m, const double* alpha, const char* descriptor,
                           const double* values, const int64_t* indices, const int64_t* starts, const int64_t* ends,
                           const double* x, double* y);
/* For the same arrays, N here is the system that T solves in nuq_spblas_nuq_ccsrsv, with L and U
   exchanged. The matrix is square, so one m is enough, and starts and ends have m elements. */
void nuq_spblas_nuq_ccscsv(const char* operation, const int64_t* m, const nuq_cfloat* alpha, const char* descriptor,
                           const nuq_cfloat* values, const int64_t* indices, const int64_t* starts, const int64_t* ends,
                           const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_zcscsv(const char* operation, const int64_t* m, const nuq_cdouble* alpha, const char* descriptor,
                           const nuq_cdouble* values, const int64_t* indices, const int64_t* starts, const int64_t* ends,
                           const nuq_cdouble* x, nuq_cdouble* y);

/* The arguments are those of the solve for rows, so a call differs in its name and in the meaning
   of `indices`, which are rows here. Nothing in the types shows which of the two storages the
   arrays have. */
void nuq_spblas_nuq_scscsm(const char* operation, const int64_t* m, const int64_t* n, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const float* b, const int64_t* ldb, float* c, const int64_t* ldc);
/* With the csc arrays values 2 1 4, indices 0 1 1, starts 0 2 3 and the right sides (2 9) and (4
   10), c has the columns (1 2) and (2 2) for alpha 1. With alpha 2 both are doubled, as alpha
   multiplies b and not the matrix. */
void nuq_spblas_nuq_dcscsm(const char* operation, const int64_t* m, const int64_t* n, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const double* b, const int64_t* ldb, double* c, const int64_t* ldc);
void nuq_spblas_nuq_ccscsm(const char* operation, const int64_t* m, const int64_t* n, const nuq_cfloat* alpha,
                           const char* descriptor, const nuq_cfloat* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const nuq_cfloat* b, const int64_t* ldb, nuq_cfloat* c, const int64_t* ldc);
void nuq_spblas_nuq_zcscsm(const char* operation, const int64_t* m, const int64_t* n, const nuq_cdouble* alpha,
                           const char* descriptor, const nuq_cdouble* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const nuq_cdouble* b, const int64_t* ldb, nuq_cdouble* c, const int64_t* ldc);

/* The one pointer of column j + 1 ends column j, so there are m + 1 pointers; rows and columns are
   equal in number here. A matrix with k unlike m needs nuq_spblas_nuq_scscmv. */
void nuq_spblas_nuq_scscgemv(const char* operation, const int64_t* m, const float* values, const int64_t* pointers,
                             const int64_t* indices, const float* x, float* y);
/* From 1, the rows (4 1) and (0 3) are the values 4 1 3, pointers 1 2 4 and indices 1 1 2. N with
   x = (1 2) gives (6 6) and T gives (4 7), as for the same matrix stored by rows. */
void nuq_spblas_nuq_dcscgemv(const char* operation, const int64_t* m, const double* values, const int64_t* pointers,
                             const int64_t* indices, const double* x, double* y);
void nuq_spblas_nuq_ccscgemv(const char* operation, const int64_t* m, const nuq_cfloat* values, const int64_t* pointers,
                             const int64_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_zcscgemv(const char* operation, const int64_t* m, const nuq_cdouble* values, const int64_t* pointers,
                             const int64_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

/* The lower triangle by columns and the upper one by rows of a symmetric matrix are the same three
   arrays. What nuq_spblas_nuq_scsrsymv takes with "U" therefore fits here with "L", and the other
   way round. */
void nuq_spblas_nuq_scscsymv(const char* triangle, const int64_t* m, const float* values, const int64_t* pointers,
                             const int64_t* indices, const float* x, float* y);
/* Values 2 1 3, pointers 1 3 4 and indices 1 2 2 are the lower triangle of the rows (2 1) and (1
   3) here: column 1 holds rows 1 and 2. With "L" and x = (1 2), y is (4 7); with "U" the entry 1
   wouldn't count, and y would be (2 6). */
void nuq_spblas_nuq_dcscsymv(const char* triangle, const int64_t* m, const double* values, const int64_t* pointers,
                             const int64_t* indices, const double* x, double* y);
void nuq_spblas_nuq_ccscsymv(const char* triangle, const int64_t* m, const nuq_cfloat* values, const int64_t* pointers,
                             const int64_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_zcscsymv(const char* triangle, const int64_t* m, const nuq_cdouble* values, const int64_t* pointers,
                             const int64_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_scsctrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const float* values, const int64_t* pointers, const int64_t* indices, const float* x, float* y);
/* With values 2 1 4, pointers 1 3 4 and indices 1 2 2, column 1 holds 2 and 1, and column 2 holds
   4. "L", "N", "N" with x = (2 9) gives (1 2). With the letter "T" the same arrays stand for the
   rows (2 1) and (0 4), and x = (2 8) gives (0 2). */
void nuq_spblas_nuq_dcsctrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const double* values, const int64_t* pointers, const int64_t* indices, const double* x, double* y);
void nuq_spblas_nuq_ccsctrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const nuq_cfloat* values, const int64_t* pointers, const int64_t* indices, const nuq_cfloat* x,
                             nuq_cfloat* y);
void nuq_spblas_nuq_zcsctrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const nuq_cdouble* values, const int64_t* pointers, const int64_t* indices, const nuq_cdouble* x,
                             nuq_cdouble* y);

/* Counted from 0, the columns of the rows (4 1) and (0 3) have pointers 0 1 3 and indices 0 0 1.
   pointers[m] is the number of entries here, 3, without the additional one that base 1 brings. */
void nuq_spblas_nuq_cspblas_scscgemv(const char* operation, const int64_t* m, const float* values, const int64_t* pointers,
                                     const int64_t* indices, const float* x, float* y);
void nuq_spblas_nuq_cspblas_dcscgemv(const char* operation, const int64_t* m, const double* values, const int64_t* pointers,
                                     const int64_t* indices, const double* x, double* y);
void nuq_spblas_nuq_cspblas_ccscgemv(const char* operation, const int64_t* m, const nuq_cfloat* values, const int64_t* pointers,
                                     const int64_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_cspblas_zcscgemv(const char* operation, const int64_t* m, const nuq_cdouble* values,
                                     const int64_t* pointers, const int64_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

/* Rows in `indices` and the pointers both count from 0. For the rows (2 1) and (1 3), the lower
   triangle by columns is values 2 1 3, pointers 0 2 3 and indices 0 1 1, to be passed with "L". */
void nuq_spblas_nuq_cspblas_scscsymv(const char* triangle, const int64_t* m, const float* values, const int64_t* pointers,
                                     const int64_t* indices, const float* x, float* y);
void nuq_spblas_nuq_cspblas_dcscsymv(const char* triangle, const int64_t* m, const double* values, const int64_t* pointers,
                                     const int64_t* indices, const double* x, double* y);
void nuq_spblas_nuq_cspblas_ccscsymv(const char* triangle, const int64_t* m, const nuq_cfloat* values, const int64_t* pointers,
                                     const int64_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_cspblas_zcscsymv(const char* triangle, const int64_t* m, const nuq_cdouble* values, const int64_t* pointers,
                                     const int64_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_cspblas_scsctrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                                     const float* values, const int64_t* pointers, const int64_t* indices, const float* x,
                                     float* y);
/* The lower triangle with rows (2 0) and (1 4) has pointers 0 2 3 and indices 0 1 1 by columns.
   Read as rows, the same arrays would be the upper triangle (2 1) and (0 4), so the storage in the
   name and the letter of the triangle have to be chosen together. */
void nuq_spblas_nuq_cspblas_dcsctrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                                     const double* values, const int64_t* pointers, const int64_t* indices, const double* x,
                                     double* y);
void nuq_spblas_nuq_cspblas_ccsctrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                                     const nuq_cfloat* values, const int64_t* pointers, const int64_t* indices,
                                     const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_cspblas_zcsctrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                                     const nuq_cdouble* values, const int64_t* pointers, const int64_t* indices,
                                     const nuq_cdouble* x, nuq_cdouble* y);

/* ---- Entries in any order (coo) ----
 * Entry i is values[i], in row rows[i] and column columns[i]. */

void nuq_spblas_nuq_scoomv(const char* operation, const int64_t* m, const int64_t* k, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* rows, const int64_t* columns,
                           const int64_t* nonzeros, const float* x, const float* beta, float* y);
/* The rows (10 0 20) and (0 30 0) can be stored as values 30 10 20, rows 1 0 0 and columns 1 0 2,
   or in another order with the three arrays rearranged alike. For x = (1 2 3), y is (70 60) in
   either case. The fourth letter sets the base of rows and columns together. */
void nuq_spblas_nuq_dcoomv(const char* operation, const int64_t* m, const int64_t* k, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* rows, const int64_t* columns,
                           const int64_t* nonzeros, const double* x, const double* beta, double* y);
/* There are no pointers, so `nonzeros` tells how long the three arrays are. It is read by address
   as m and k are; where it is 0 the matrix is zero, and y is left with beta * y, which is 0 for
   beta 0. */
void nuq_spblas_nuq_ccoomv(const char* operation, const int64_t* m, const int64_t* k, const nuq_cfloat* alpha,
                           const char* descriptor, const nuq_cfloat* values, const int64_t* rows, const int64_t* columns,
                           const int64_t* nonzeros, const nuq_cfloat* x, const nuq_cfloat* beta, nuq_cfloat* y);
void nuq_spblas_nuq_zcoomv(const char* operation, const int64_t* m, const int64_t* k, const nuq_cdouble* alpha,
                           const char* descriptor, const nuq_cdouble* values, const int64_t* rows, const int64_t* columns,
                           const int64_t* nonzeros, const nuq_cdouble* x, const nuq_cdouble* beta, nuq_cdouble* y);

/* Kind A needs one triangle and takes the other with the opposite sign. An entry 5 at (1,0) with
   "ALNC" also counts as -5 at (0,1), so a column (1 1) of b gives -5 and 5. */
void nuq_spblas_nuq_scoomm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* rows, const int64_t* columns,
                           const int64_t* nonzeros, const float* b, const int64_t* ldb, const float* beta, float* c,
                           const int64_t* ldc);
/* For the entries 10 at (0,0), 20 at (0,2) and 30 at (1,1), b has 3 rows with N. Its columns (1 2
   3) and (1 0 0) give the columns (70 60) and (10 0) of c. With T it would need 2 rows, and c
   would have 3. */
void nuq_spblas_nuq_dcoomm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* rows, const int64_t* columns,
                           const int64_t* nonzeros, const double* b, const int64_t* ldb, const double* beta, double* c,
                           const int64_t* ldc);
void nuq_spblas_nuq_ccoomm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const nuq_cfloat* alpha,
                           const char* descriptor, const nuq_cfloat* values, const int64_t* rows, const int64_t* columns,
                           const int64_t* nonzeros, const nuq_cfloat* b, const int64_t* ldb, const nuq_cfloat* beta,
                           nuq_cfloat* c, const int64_t* ldc);
void nuq_spblas_nuq_zcoomm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k,
                           const nuq_cdouble* alpha, const char* descriptor, const nuq_cdouble* values, const int64_t* rows,
                           const int64_t* columns, const int64_t* nonzeros, const nuq_cdouble* b, const int64_t* ldb,
                           const nuq_cdouble* beta, nuq_cdouble* c, const int64_t* ldc);

void nuq_spblas_nuq_scoosv(const char* operation, const int64_t* m, const float* alpha, const char* descriptor,
                           const float* values, const int64_t* rows, const int64_t* columns, const int64_t* nonzeros,
                           const float* x, float* y);
/* The entries needn't be sorted for a solve either. Values 4 2 1, rows 1 0 1 and columns 1 0 0 are
   the lower triangle with rows (2 0) and (1 4), and x = (2 9) gives (1 2), though the last row
   comes first in the arrays. */
void nuq_spblas_nuq_dcoosv(const char* operation, const int64_t* m, const double* alpha, const char* descriptor,
                           const double* values, const int64_t* rows, const int64_t* columns, const int64_t* nonzeros,
                           const double* x, double* y);
void nuq_spblas_nuq_ccoosv(const char* operation, const int64_t* m, const nuq_cfloat* alpha, const char* descriptor,
                           const nuq_cfloat* values, const int64_t* rows, const int64_t* columns, const int64_t* nonzeros,
                           const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_zcoosv(const char* operation, const int64_t* m, const nuq_cdouble* alpha, const char* descriptor,
                           const nuq_cdouble* values, const int64_t* rows, const int64_t* columns, const int64_t* nonzeros,
                           const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_scoosm(const char* operation, const int64_t* m, const int64_t* n, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* rows, const int64_t* columns,
                           const int64_t* nonzeros, const float* b, const int64_t* ldb, float* c, const int64_t* ldc);
/* ldb and ldc stand directly after their matrices, as in the other storages, and `nonzeros` takes
   the place that `ends` has there. A call for rows can't be turned into one for entries by its
   name alone, since rows[] has an element for each entry and starts[] one for each row. */
void nuq_spblas_nuq_dcoosm(const char* operation, const int64_t* m, const int64_t* n, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* rows, const int64_t* columns,
                           const int64_t* nonzeros, const double* b, const int64_t* ldb, double* c, const int64_t* ldc);
void nuq_spblas_nuq_ccoosm(const char* operation, const int64_t* m, const int64_t* n, const nuq_cfloat* alpha,
                           const char* descriptor, const nuq_cfloat* values, const int64_t* rows, const int64_t* columns,
                           const int64_t* nonzeros, const nuq_cfloat* b, const int64_t* ldb, nuq_cfloat* c, const int64_t* ldc);
void nuq_spblas_nuq_zcoosm(const char* operation, const int64_t* m, const int64_t* n, const nuq_cdouble* alpha,
                           const char* descriptor, const nuq_cdouble* values, const int64_t* rows, const int64_t* columns,
                           const int64_t* nonzeros, const nuq_cdouble* b, const int64_t* ldb, nuq_cdouble* c,
                           const int64_t* ldc);

/* `nonzeros` replaces what the last pointer tells in csr. rows and columns both count from 1, and
   the matrix is square, so their elements lie from 1 to m. */
void nuq_spblas_nuq_scoogemv(const char* operation, const int64_t* m, const float* values, const int64_t* rows,
                             const int64_t* columns, const int64_t* nonzeros, const float* x, float* y);
/* The rows (4 1) and (0 3) are the values 4 1 3, rows 1 1 2 and columns 1 2 2. N with x = (1 2)
   gives (6 6). Exchanging the arrays of rows and columns transposes the matrix and gives (4 7),
   the result of T. */
void nuq_spblas_nuq_dcoogemv(const char* operation, const int64_t* m, const double* values, const int64_t* rows,
                             const int64_t* columns, const int64_t* nonzeros, const double* x, double* y);
void nuq_spblas_nuq_ccoogemv(const char* operation, const int64_t* m, const nuq_cfloat* values, const int64_t* rows,
                             const int64_t* columns, const int64_t* nonzeros, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_zcoogemv(const char* operation, const int64_t* m, const nuq_cdouble* values, const int64_t* rows,
                             const int64_t* columns, const int64_t* nonzeros, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_scoosymv(const char* triangle, const int64_t* m, const float* values, const int64_t* rows,
                             const int64_t* columns, const int64_t* nonzeros, const float* x, float* y);
/* The lower triangle of the rows (2 1) and (1 3) is the values 2 1 3, rows 1 2 2 and columns 1 1
   2. With "L" and x = (1 2), y is (4 7). `nonzeros` is 3, the number of stored entries, not the 4
   elements that the matrix has with the mirrored one. */
void nuq_spblas_nuq_dcoosymv(const char* triangle, const int64_t* m, const double* values, const int64_t* rows,
                             const int64_t* columns, const int64_t* nonzeros, const double* x, double* y);
void nuq_spblas_nuq_ccoosymv(const char* triangle, const int64_t* m, const nuq_cfloat* values, const int64_t* rows,
                             const int64_t* columns, const int64_t* nonzeros, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_zcoosymv(const char* triangle, const int64_t* m, const nuq_cdouble* values, const int64_t* rows,
                             const int64_t* columns, const int64_t* nonzeros, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_scootrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const float* values, const int64_t* rows, const int64_t* columns, const int64_t* nonzeros,
                             const float* x, float* y);
/* `nonzeros` counts what is stored, also entries that don't take part, such as those of the other
   triangle or the diagonal where it counts as ones. Values 2 1 4 with rows 1 2 2 and columns 1 1 2
   are solved by (1 2) for x = (2 9), and by (2 7) with "U" for the diagonal. */
void nuq_spblas_nuq_dcootrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const double* values, const int64_t* rows, const int64_t* columns, const int64_t* nonzeros,
                             const double* x, double* y);
void nuq_spblas_nuq_ccootrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const nuq_cfloat* values, const int64_t* rows, const int64_t* columns, const int64_t* nonzeros,
                             const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_zcootrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const nuq_cdouble* values, const int64_t* rows, const int64_t* columns, const int64_t* nonzeros,
                             const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_cspblas_scoogemv(const char* operation, const int64_t* m, const float* values, const int64_t* rows,
                                     const int64_t* columns, const int64_t* nonzeros, const float* x, float* y);
/* From 0, the rows (4 1) and (0 3) have rows 0 0 1 and columns 0 1 1. Arrays counted from 1 mean
   places one too far in x and y here, and the last of them would lie behind their end. */
void nuq_spblas_nuq_cspblas_dcoogemv(const char* operation, const int64_t* m, const double* values, const int64_t* rows,
                                     const int64_t* columns, const int64_t* nonzeros, const double* x, double* y);
void nuq_spblas_nuq_cspblas_ccoogemv(const char* operation, const int64_t* m, const nuq_cfloat* values, const int64_t* rows,
                                     const int64_t* columns, const int64_t* nonzeros, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_cspblas_zcoogemv(const char* operation, const int64_t* m, const nuq_cdouble* values, const int64_t* rows,
                                     const int64_t* columns, const int64_t* nonzeros, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_cspblas_scoosymv(const char* triangle, const int64_t* m, const float* values, const int64_t* rows,
                                     const int64_t* columns, const int64_t* nonzeros, const float* x, float* y);
/* With rows 0 1 1, columns 0 0 1 and values 2 1 3, the letter "L" takes all entries. With "U" just
   the diagonal would remain, and x = (1 2) would give (2 6) in place of (4 7). */
void nuq_spblas_nuq_cspblas_dcoosymv(const char* triangle, const int64_t* m, const double* values, const int64_t* rows,
                                     const int64_t* columns, const int64_t* nonzeros, const double* x, double* y);
void nuq_spblas_nuq_cspblas_ccoosymv(const char* triangle, const int64_t* m, const nuq_cfloat* values, const int64_t* rows,
                                     const int64_t* columns, const int64_t* nonzeros, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_cspblas_zcoosymv(const char* triangle, const int64_t* m, const nuq_cdouble* values, const int64_t* rows,
                                     const int64_t* columns, const int64_t* nonzeros, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_cspblas_scootrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                                     const float* values, const int64_t* rows, const int64_t* columns, const int64_t* nonzeros,
                                     const float* x, float* y);
/* The three letters come before m and are followed by values, rows and columns, so rows stand
   where the routines for csr have pointers. For rows 0 1 1, columns 0 0 1, values 2 1 4 and x = (2
   9), "L", "N", "N" gives (1 2). */
void nuq_spblas_nuq_cspblas_dcootrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                                     const double* values, const int64_t* rows, const int64_t* columns, const int64_t* nonzeros,
                                     const double* x, double* y);
void nuq_spblas_nuq_cspblas_ccootrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                                     const nuq_cfloat* values, const int64_t* rows, const int64_t* columns,
                                     const int64_t* nonzeros, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_cspblas_zcootrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                                     const nuq_cdouble* values, const int64_t* rows, const int64_t* columns,
                                     const int64_t* nonzeros, const nuq_cdouble* x, nuq_cdouble* y);

/* ---- Blocks (bsr) ----
 * As csr, with square blocks of order lb in place of entries; m and k count blocks. A block lies by rows with the letter C, by
 * columns with F. */

void nuq_spblas_nuq_sbsrmv(const char* operation, const int64_t* m, const int64_t* k, const int64_t* lb, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const float* x, const float* beta, float* y);
/* starts, ends and indices count blocks, and each block has lb * lb elements in `values`; for lb =
   2 and base 0, block 1 begins at values[4]. x and y are counted in elements: with N they have k *
   lb and m * lb. The one block with rows (1 2) and (3 4) is 1 2 3 4 with C and 1 3 2 4 with F, and
   x = (1 1) gives (3 7). */
void nuq_spblas_nuq_dbsrmv(const char* operation, const int64_t* m, const int64_t* k, const int64_t* lb, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const double* x, const double* beta, double* y);
/* Whether C conjugates depends on the first letter here. With lb = 1, one block i and x = 1, kind
   G gives -i, while kind D gives i, the same as T. Code that needs the conjugated product of a
   triangle can't rely on the letter C alone. */
void nuq_spblas_nuq_cbsrmv(const char* operation, const int64_t* m, const int64_t* k, const int64_t* lb,
                           const nuq_cfloat* alpha, const char* descriptor, const nuq_cfloat* values, const int64_t* indices,
                           const int64_t* starts, const int64_t* ends, const nuq_cfloat* x, const nuq_cfloat* beta,
                           nuq_cfloat* y);
void nuq_spblas_nuq_zbsrmv(const char* operation, const int64_t* m, const int64_t* k, const int64_t* lb,
                           const nuq_cdouble* alpha, const char* descriptor, const nuq_cdouble* values, const int64_t* indices,
                           const int64_t* starts, const int64_t* ends, const nuq_cdouble* x, const nuq_cdouble* beta,
                           nuq_cdouble* y);

/* n counts plain columns of b and c, while m and k count blocks. lb follows k, so four sizes of
   the same type stand in a row: m, n, k, lb. */
void nuq_spblas_nuq_sbsrmm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const int64_t* lb,
                           const float* alpha, const char* descriptor, const float* values, const int64_t* indices,
                           const int64_t* starts, const int64_t* ends, const float* b, const int64_t* ldb, const float* beta,
                           float* c, const int64_t* ldc);
/* For m = 2, k = 3, lb = 2 and n = 5 with N, b has 6 rows and c has 4, both with 5 columns. By
   rows ldb and ldc are at least 5; by columns ldb is at least 6 and ldc at least 4. */
void nuq_spblas_nuq_dbsrmm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const int64_t* lb,
                           const double* alpha, const char* descriptor, const double* values, const int64_t* indices,
                           const int64_t* starts, const int64_t* ends, const double* b, const int64_t* ldb, const double* beta,
                           double* c, const int64_t* ldc);
void nuq_spblas_nuq_cbsrmm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const int64_t* lb,
                           const nuq_cfloat* alpha, const char* descriptor, const nuq_cfloat* values, const int64_t* indices,
                           const int64_t* starts, const int64_t* ends, const nuq_cfloat* b, const int64_t* ldb,
                           const nuq_cfloat* beta, nuq_cfloat* c, const int64_t* ldc);
void nuq_spblas_nuq_zbsrmm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const int64_t* lb,
                           const nuq_cdouble* alpha, const char* descriptor, const nuq_cdouble* values, const int64_t* indices,
                           const int64_t* starts, const int64_t* ends, const nuq_cdouble* b, const int64_t* ldb,
                           const nuq_cdouble* beta, nuq_cdouble* c, const int64_t* ldc);

void nuq_spblas_nuq_sbsrsv(const char* operation, const int64_t* m, const int64_t* lb, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const float* x, float* y);
/* The system has m * lb unknowns. For m = 1 and lb = 2, the block with rows (2 0) and (1 4) is 2 0
   1 4 with the letter C and 2 1 0 4 with F; x = (2 9) gives (1 2). The zero above the diagonal is
   stored, since blocks are always whole. */
void nuq_spblas_nuq_dbsrsv(const char* operation, const int64_t* m, const int64_t* lb, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const double* x, double* y);
/* For lb = 1, one block i and x = 1, T and C both give 1 / i = -i. A solve with the conjugated
   matrix would give i, so a caller who needs it has to conjugate the values, or x and the result. */
void nuq_spblas_nuq_cbsrsv(const char* operation, const int64_t* m, const int64_t* lb, const nuq_cfloat* alpha,
                           const char* descriptor, const nuq_cfloat* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_zbsrsv(const char* operation, const int64_t* m, const int64_t* lb, const nuq_cdouble* alpha,
                           const char* descriptor, const nuq_cdouble* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_sbsrsm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* lb, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const float* b, const int64_t* ldb, float* c, const int64_t* ldc);
/* b and c have m * lb rows and n columns, which sets the least leading dimension by columns: for m
   = 3 and lb = 2 it is 6. lb stands after n here, but directly after m in the solve with a vector. */
void nuq_spblas_nuq_dbsrsm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* lb, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* indices, const int64_t* starts,
                           const int64_t* ends, const double* b, const int64_t* ldb, double* c, const int64_t* ldc);
void nuq_spblas_nuq_cbsrsm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* lb,
                           const nuq_cfloat* alpha, const char* descriptor, const nuq_cfloat* values, const int64_t* indices,
                           const int64_t* starts, const int64_t* ends, const nuq_cfloat* b, const int64_t* ldb, nuq_cfloat* c,
                           const int64_t* ldc);
void nuq_spblas_nuq_zbsrsm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* lb,
                           const nuq_cdouble* alpha, const char* descriptor, const nuq_cdouble* values, const int64_t* indices,
                           const int64_t* starts, const int64_t* ends, const nuq_cdouble* b, const int64_t* ldb, nuq_cdouble* c,
                           const int64_t* ldc);

void nuq_spblas_nuq_sbsrgemv(const char* operation, const int64_t* m, const int64_t* lb, const float* values,
                             const int64_t* pointers, const int64_t* indices, const float* x, float* y);
/* For m = 2 and lb = 3, pointers has 3 elements and x and y have 6. Pointers 1 3 4 mean two blocks
   in the first row of blocks and one in the second, so indices has 3 elements and values 3 * 9 =
   27. The indices are numbers of block columns from 1 to 2. */
void nuq_spblas_nuq_dbsrgemv(const char* operation, const int64_t* m, const int64_t* lb, const double* values,
                             const int64_t* pointers, const int64_t* indices, const double* x, double* y);
void nuq_spblas_nuq_cbsrgemv(const char* operation, const int64_t* m, const int64_t* lb, const nuq_cfloat* values,
                             const int64_t* pointers, const int64_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_zbsrgemv(const char* operation, const int64_t* m, const int64_t* lb, const nuq_cdouble* values,
                             const int64_t* pointers, const int64_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_sbsrsymv(const char* triangle, const int64_t* m, const int64_t* lb, const float* values,
                             const int64_t* pointers, const int64_t* indices, const float* x, float* y);
/* Mirroring applies to the whole matrix, so a block beside the diagonal also counts transposed at
   its mirrored place. For lb = 2, a block with rows (1 2) and (3 4) at block row 2, column 1
   counts as (1 3) and (2 4) at block row 1, column 2. */
void nuq_spblas_nuq_dbsrsymv(const char* triangle, const int64_t* m, const int64_t* lb, const double* values,
                             const int64_t* pointers, const int64_t* indices, const double* x, double* y);
void nuq_spblas_nuq_cbsrsymv(const char* triangle, const int64_t* m, const int64_t* lb, const nuq_cfloat* values,
                             const int64_t* pointers, const int64_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_zbsrsymv(const char* triangle, const int64_t* m, const int64_t* lb, const nuq_cdouble* values,
                             const int64_t* pointers, const int64_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_sbsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const int64_t* lb, const float* values, const int64_t* pointers, const int64_t* indices,
                             const float* x, float* y);
/* m counts rows of blocks, so with lb = 2 and m = 3 the vectors have 6 elements. lb comes after m
   and before values, behind the three letters. */
void nuq_spblas_nuq_dbsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const int64_t* lb, const double* values, const int64_t* pointers, const int64_t* indices,
                             const double* x, double* y);
void nuq_spblas_nuq_cbsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const int64_t* lb, const nuq_cfloat* values, const int64_t* pointers, const int64_t* indices,
                             const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_zbsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const int64_t* lb, const nuq_cdouble* values, const int64_t* pointers, const int64_t* indices,
                             const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_cspblas_sbsrgemv(const char* operation, const int64_t* m, const int64_t* lb, const float* values,
                                     const int64_t* pointers, const int64_t* indices, const float* x, float* y);
/* For m = 2 and lb = 3 with two blocks in the first row and one in the second, pointers are 0 2 3,
   where base 1 has 1 3 4. Pointers count blocks in both bases; the place in `values` is the number
   of the block from 0 times 9. */
void nuq_spblas_nuq_cspblas_dbsrgemv(const char* operation, const int64_t* m, const int64_t* lb, const double* values,
                                     const int64_t* pointers, const int64_t* indices, const double* x, double* y);
void nuq_spblas_nuq_cspblas_cbsrgemv(const char* operation, const int64_t* m, const int64_t* lb, const nuq_cfloat* values,
                                     const int64_t* pointers, const int64_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_cspblas_zbsrgemv(const char* operation, const int64_t* m, const int64_t* lb, const nuq_cdouble* values,
                                     const int64_t* pointers, const int64_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_cspblas_sbsrsymv(const char* triangle, const int64_t* m, const int64_t* lb, const float* values,
                                     const int64_t* pointers, const int64_t* indices, const float* x, float* y);
/* Indices from 0 are numbers of block columns. With lb = 2, index 1 stands for the columns 2 and 3
   of the matrix, so the triangle can't be read off by comparing an index with a row of elements. */
void nuq_spblas_nuq_cspblas_dbsrsymv(const char* triangle, const int64_t* m, const int64_t* lb, const double* values,
                                     const int64_t* pointers, const int64_t* indices, const double* x, double* y);
void nuq_spblas_nuq_cspblas_cbsrsymv(const char* triangle, const int64_t* m, const int64_t* lb, const nuq_cfloat* values,
                                     const int64_t* pointers, const int64_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_cspblas_zbsrsymv(const char* triangle, const int64_t* m, const int64_t* lb, const nuq_cdouble* values,
                                     const int64_t* pointers, const int64_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_cspblas_sbsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                                     const int64_t* lb, const float* values, const int64_t* pointers, const int64_t* indices,
                                     const float* x, float* y);
/* Row i of blocks stands for the rows i * lb to i * lb + lb - 1 of the system. With lb = 2, the
   second row of blocks gives the unknowns 2 and 3, and in a lower triangle these depend on the
   unknowns 0 and 1 from the first. */
void nuq_spblas_nuq_cspblas_dbsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                                     const int64_t* lb, const double* values, const int64_t* pointers, const int64_t* indices,
                                     const double* x, double* y);
void nuq_spblas_nuq_cspblas_cbsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                                     const int64_t* lb, const nuq_cfloat* values, const int64_t* pointers,
                                     const int64_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_cspblas_zbsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                                     const int64_t* lb, const nuq_cdouble* values, const int64_t* pointers,
                                     const int64_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

/* ---- Diagonals (dia) ----
 * Diagonal i lies distances[i] above the main one, or below it if that is negative. It is column i of `values`, which has ld
 * rows, and its element of the matrix' row r stands in row r. */

void nuq_spblas_nuq_sdiamv(const char* operation, const int64_t* m, const int64_t* k, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* ld, const int64_t* distances,
                           const int64_t* diagonals, const float* x, const float* beta, float* y);
/* The rows (1 5 0), (0 2 6) and (4 0 3) have the distances 0 1 -2. With ld 3, `values` holds 1 2
   3, then 5 6 and an unused place, then two unused places and 4. Counted from 0, row r of diagonal
   i is values[r + i * ld], and it stands in column r + distances[i]. For x = (1 1 1), y is (6 8
   7). */
void nuq_spblas_nuq_ddiamv(const char* operation, const int64_t* m, const int64_t* k, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* ld, const int64_t* distances,
                           const int64_t* diagonals, const double* x, const double* beta, double* y);
/* A distance is column minus row, so it is the same whether rows and columns count from 0 or from
   1. `diagonals` is the number of distances and of columns of `values`, not the order of the
   matrix. */
void nuq_spblas_nuq_cdiamv(const char* operation, const int64_t* m, const int64_t* k, const nuq_cfloat* alpha,
                           const char* descriptor, const nuq_cfloat* values, const int64_t* ld, const int64_t* distances,
                           const int64_t* diagonals, const nuq_cfloat* x, const nuq_cfloat* beta, nuq_cfloat* y);
/* ld is at least m, as an element stands in the place of its row. A diagonal above the main one
   leaves places unused at the end of its column, one below it at the start: for distance -2 the
   first two. */
void nuq_spblas_nuq_zdiamv(const char* operation, const int64_t* m, const int64_t* k, const nuq_cdouble* alpha,
                           const char* descriptor, const nuq_cdouble* values, const int64_t* ld, const int64_t* distances,
                           const int64_t* diagonals, const nuq_cdouble* x, const nuq_cdouble* beta, nuq_cdouble* y);

void nuq_spblas_nuq_sdiamm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* ld, const int64_t* distances,
                           const int64_t* diagonals, const float* b, const int64_t* ldb, const float* beta, float* c,
                           const int64_t* ldc);
/* b and c stand by columns here, since this storage has no other layout. For m = 3, k = 4 and N,
   ldb is at least 4 and ldc at least 3. n still stands between m and k, and ld belongs to
   `values`, not to b or c. */
void nuq_spblas_nuq_ddiamm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* ld, const int64_t* distances,
                           const int64_t* diagonals, const double* b, const int64_t* ldb, const double* beta, double* c,
                           const int64_t* ldc);
void nuq_spblas_nuq_cdiamm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const nuq_cfloat* alpha,
                           const char* descriptor, const nuq_cfloat* values, const int64_t* ld, const int64_t* distances,
                           const int64_t* diagonals, const nuq_cfloat* b, const int64_t* ldb, const nuq_cfloat* beta,
                           nuq_cfloat* c, const int64_t* ldc);
void nuq_spblas_nuq_zdiamm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k,
                           const nuq_cdouble* alpha, const char* descriptor, const nuq_cdouble* values, const int64_t* ld,
                           const int64_t* distances, const int64_t* diagonals, const nuq_cdouble* b, const int64_t* ldb,
                           const nuq_cdouble* beta, nuq_cdouble* c, const int64_t* ldc);

void nuq_spblas_nuq_sdiasv(const char* operation, const int64_t* m, const float* alpha, const char* descriptor,
                           const float* values, const int64_t* ld, const int64_t* distances, const int64_t* diagonals,
                           const float* x, float* y);
/* The lower triangle with rows (2 0) and (1 4) has the distances 0 -1 and, with ld 2, the values 2
   4, an unused place and 1. x = (2 9) gives (1 2) for alpha 1. In a lower triangle the distances
   that count are at most 0, in an upper one at least 0. */
void nuq_spblas_nuq_ddiasv(const char* operation, const int64_t* m, const double* alpha, const char* descriptor,
                           const double* values, const int64_t* ld, const int64_t* distances, const int64_t* diagonals,
                           const double* x, double* y);
/* C conjugates the diagonals here: for a main diagonal of one element i and x = 1, N gives -i and
   C gives i. */
void nuq_spblas_nuq_cdiasv(const char* operation, const int64_t* m, const nuq_cfloat* alpha, const char* descriptor,
                           const nuq_cfloat* values, const int64_t* ld, const int64_t* distances, const int64_t* diagonals,
                           const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_zdiasv(const char* operation, const int64_t* m, const nuq_cdouble* alpha, const char* descriptor,
                           const nuq_cdouble* values, const int64_t* ld, const int64_t* distances, const int64_t* diagonals,
                           const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_sdiasm(const char* operation, const int64_t* m, const int64_t* n, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* ld, const int64_t* distances,
                           const int64_t* diagonals, const float* b, const int64_t* ldb, float* c, const int64_t* ldc);
/* With distances 0 -1, values 2 4, an unused place and 1, and b as 2 9 4 10 by columns, c becomes
   1 2 2 2: the solutions (1 2) and (2 2). The three leading dimensions ld, ldb and ldc are
   independent and each belongs to the array before it. */
void nuq_spblas_nuq_ddiasm(const char* operation, const int64_t* m, const int64_t* n, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* ld, const int64_t* distances,
                           const int64_t* diagonals, const double* b, const int64_t* ldb, double* c, const int64_t* ldc);
void nuq_spblas_nuq_cdiasm(const char* operation, const int64_t* m, const int64_t* n, const nuq_cfloat* alpha,
                           const char* descriptor, const nuq_cfloat* values, const int64_t* ld, const int64_t* distances,
                           const int64_t* diagonals, const nuq_cfloat* b, const int64_t* ldb, nuq_cfloat* c,
                           const int64_t* ldc);
void nuq_spblas_nuq_zdiasm(const char* operation, const int64_t* m, const int64_t* n, const nuq_cdouble* alpha,
                           const char* descriptor, const nuq_cdouble* values, const int64_t* ld, const int64_t* distances,
                           const int64_t* diagonals, const nuq_cdouble* b, const int64_t* ldb, nuq_cdouble* c,
                           const int64_t* ldc);

void nuq_spblas_nuq_sdiagemv(const char* operation, const int64_t* m, const float* values, const int64_t* ld,
                             const int64_t* distances, const int64_t* diagonals, const float* x, float* y);
/* There is no twin with cspblas_ for diagonals, as distances have no base. For the rows (4 1) and
   (0 3), distances 0 1 and values 4 3 1 and an unused place, N with x = (1 2) gives (6 6) and T
   gives (4 7). */
void nuq_spblas_nuq_ddiagemv(const char* operation, const int64_t* m, const double* values, const int64_t* ld,
                             const int64_t* distances, const int64_t* diagonals, const double* x, double* y);
void nuq_spblas_nuq_cdiagemv(const char* operation, const int64_t* m, const nuq_cfloat* values, const int64_t* ld,
                             const int64_t* distances, const int64_t* diagonals, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_zdiagemv(const char* operation, const int64_t* m, const nuq_cdouble* values, const int64_t* ld,
                             const int64_t* distances, const int64_t* diagonals, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_sdiasymv(const char* triangle, const int64_t* m, const float* values, const int64_t* ld,
                             const int64_t* distances, const int64_t* diagonals, const float* x, float* y);
/* The rows (2 1) and (1 3) as upper triangle have the distances 0 1 and the values 2 3 1 and an
   unused place. With "U" and x = (1 2), y is (4 7): the diagonal with distance 1 counts a second
   time with distance -1. */
void nuq_spblas_nuq_ddiasymv(const char* triangle, const int64_t* m, const double* values, const int64_t* ld,
                             const int64_t* distances, const int64_t* diagonals, const double* x, double* y);
void nuq_spblas_nuq_cdiasymv(const char* triangle, const int64_t* m, const nuq_cfloat* values, const int64_t* ld,
                             const int64_t* distances, const int64_t* diagonals, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_zdiasymv(const char* triangle, const int64_t* m, const nuq_cdouble* values, const int64_t* ld,
                             const int64_t* distances, const int64_t* diagonals, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_sdiatrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const float* values, const int64_t* ld, const int64_t* distances, const int64_t* diagonals,
                             const float* x, float* y);
/* With the distances 0 -1 and values 2 4, an unused place and 1, "L", "N", "N" solves x = (2 9) to
   (1 2). With "U" for the diagonal the column for distance 0 doesn't count, and y is (2 7). */
void nuq_spblas_nuq_ddiatrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const double* values, const int64_t* ld, const int64_t* distances, const int64_t* diagonals,
                             const double* x, double* y);
void nuq_spblas_nuq_cdiatrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const nuq_cfloat* values, const int64_t* ld, const int64_t* distances, const int64_t* diagonals,
                             const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_zdiatrsv(const char* triangle, const char* operation, const char* diagonal, const int64_t* m,
                             const nuq_cdouble* values, const int64_t* ld, const int64_t* distances, const int64_t* diagonals,
                             const nuq_cdouble* x, nuq_cdouble* y);

/* ---- Skylines (sky) ----
 * A triangle by rows, or by columns if it is the upper one: each line from its first entry to the diagonal, without gaps.
 * pointers has m + 1 elements. */

void nuq_spblas_nuq_sskymv(const char* operation, const int64_t* m, const int64_t* k, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* pointers, const float* x,
                           const float* beta, float* y);
/* The lower triangle with rows (2 0 0), (1 4 0) and (3 0 5) has the values 2 1 4 3 0 5 and
   pointers 1 2 4 7. The third row has 7 - 4 = 3 elements and ends on the diagonal, so it begins in
   column 1, and the zero between 3 and 5 must be stored. With "TLNF" and x = (1 1 1), y is (2 5
   8). */
void nuq_spblas_nuq_dskymv(const char* operation, const int64_t* m, const int64_t* k, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* pointers, const double* x,
                           const double* beta, double* y);
/* H mirrors without conjugating: an element 1 + i below the diagonal counts as 1 + i above it too.
   A truly Hermitian matrix gets its own product in one of the other storages, such as csr with
   kind H. */
void nuq_spblas_nuq_cskymv(const char* operation, const int64_t* m, const int64_t* k, const nuq_cfloat* alpha,
                           const char* descriptor, const nuq_cfloat* values, const int64_t* pointers, const nuq_cfloat* x,
                           const nuq_cfloat* beta, nuq_cfloat* y);
/* There is no array of indices, because each line ends on the diagonal and has no gaps. Its length
   alone, the difference of two pointers, tells where it begins; a line with one element holds the
   diagonal only. */
void nuq_spblas_nuq_zskymv(const char* operation, const int64_t* m, const int64_t* k, const nuq_cdouble* alpha,
                           const char* descriptor, const nuq_cdouble* values, const int64_t* pointers, const nuq_cdouble* x,
                           const nuq_cdouble* beta, nuq_cdouble* y);

void nuq_spblas_nuq_sskymm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* pointers, const float* b,
                           const int64_t* ldb, const float* beta, float* c, const int64_t* ldc);
/* Dense matrices stand by columns here. Of the sparse matrix there is one array of positions, so
   ldb and ldc follow b and c as in the other storages, but the `ends` and `indices` before b are
   absent. */
void nuq_spblas_nuq_dskymm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* pointers, const double* b,
                           const int64_t* ldb, const double* beta, double* c, const int64_t* ldc);
void nuq_spblas_nuq_cskymm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k, const nuq_cfloat* alpha,
                           const char* descriptor, const nuq_cfloat* values, const int64_t* pointers, const nuq_cfloat* b,
                           const int64_t* ldb, const nuq_cfloat* beta, nuq_cfloat* c, const int64_t* ldc);
void nuq_spblas_nuq_zskymm(const char* operation, const int64_t* m, const int64_t* n, const int64_t* k,
                           const nuq_cdouble* alpha, const char* descriptor, const nuq_cdouble* values, const int64_t* pointers,
                           const nuq_cdouble* b, const int64_t* ldb, const nuq_cdouble* beta, nuq_cdouble* c,
                           const int64_t* ldc);

void nuq_spblas_nuq_sskysv(const char* operation, const int64_t* m, const float* alpha, const char* descriptor,
                           const float* values, const int64_t* pointers, const float* x, float* y);
/* For values 2 1 4 and pointers 1 2 4, the lower triangle has the rows (2 0) and (1 4), and x = (2
   9) gives (1 2). As upper triangle the same arrays are lines down the columns: column 2 holds 1
   and 4, and x = (2 8) gives (0 2). */
void nuq_spblas_nuq_dskysv(const char* operation, const int64_t* m, const double* alpha, const char* descriptor,
                           const double* values, const int64_t* pointers, const double* x, double* y);
/* For one element i and x = 1, T and C both give -i. The solves of csr, csc, coo and dia give i
   for C. */
void nuq_spblas_nuq_cskysv(const char* operation, const int64_t* m, const nuq_cfloat* alpha, const char* descriptor,
                           const nuq_cfloat* values, const int64_t* pointers, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_nuq_zskysv(const char* operation, const int64_t* m, const nuq_cdouble* alpha, const char* descriptor,
                           const nuq_cdouble* values, const int64_t* pointers, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_nuq_sskysm(const char* operation, const int64_t* m, const int64_t* n, const float* alpha,
                           const char* descriptor, const float* values, const int64_t* pointers, const float* b,
                           const int64_t* ldb, float* c, const int64_t* ldc);
/* With values 2 1 4, pointers 1 2 4, "TLNF" and b as 2 9 4 10 by columns, c becomes 1 2 2 2 for
   alpha 1. b and c have m rows each, so ldb and ldc are at least m. */
void nuq_spblas_nuq_dskysm(const char* operation, const int64_t* m, const int64_t* n, const double* alpha,
                           const char* descriptor, const double* values, const int64_t* pointers, const double* b,
                           const int64_t* ldb, double* c, const int64_t* ldc);
void nuq_spblas_nuq_cskysm(const char* operation, const int64_t* m, const int64_t* n, const nuq_cfloat* alpha,
                           const char* descriptor, const nuq_cfloat* values, const int64_t* pointers, const nuq_cfloat* b,
                           const int64_t* ldb, nuq_cfloat* c, const int64_t* ldc);
void nuq_spblas_nuq_zskysm(const char* operation, const int64_t* m, const int64_t* n, const nuq_cdouble* alpha,
                           const char* descriptor, const nuq_cdouble* values, const int64_t* pointers, const nuq_cdouble* b,
                           const int64_t* ldb, nuq_cdouble* c, const int64_t* ldc);

/* ---- Converters ----
 * Between CSR, with values a, indices ja and one pointer ia of m + 1 elements, and the storage in their names; the matrix is
 * square, but for dense ones. `job` has six integers:
 *   [0] 0: from the first storage of the name to the second; 1: back
 *   [1] base of CSR's indices    [2] base of the other's indices    [4] how many elements new arrays have room for
 * [3] and [5] are the converter's own.
 * Zeros of diagonals, skylines and dense matrices are left out of CSR. `status` becomes 0; 1: there is no room for the result;
 * 2: entries had no place in it, or [5] isn't listed; -1: no memory. csrbsr has 2 for missing memory and 3 for wrong sizes. */

/* [5] to coo: 3 for all arrays, 2 without values, 1 for the rows alone. [0] 2: back, with sorted rows and repeated entries
 * added up. */
void nuq_spblas_nuq_scsrcoo(const int64_t* job, const int64_t* m, float* a, int64_t* ja, int64_t* ia, int64_t* nonzeros,
                            float* values, int64_t* rows, int64_t* columns, int64_t* status);
/* The rows (10 0 20), (0 30 0) and (0 0 0) have a = 10 20 30, ja = 0 2 1 and ia = 0 2 3 3. With
   base 0 for csr and 1 for coo, the result is values 10 20 30, rows 1 1 2 and columns 1 3 2. Room
   for 3 elements, [4], is enough; with less, status is 1. The empty last row leaves no trace in
   coo, so m is needed to get it back. */
void nuq_spblas_nuq_dcsrcoo(const int64_t* job, const int64_t* m, double* a, int64_t* ja, int64_t* ia, int64_t* nonzeros,
                            double* values, int64_t* rows, int64_t* columns, int64_t* status);
/* Repeated entries can be merged on the way back with [0] 2. For m = 2 and base 0, the entries 5
   at (1,0), 2 at (0,1) and 1 at (1,0) become a = 2 6, ja = 1 0 and ia = 0 1 2. ia[m] then tells
   that two entries remain of three. */
void nuq_spblas_nuq_ccsrcoo(const int64_t* job, const int64_t* m, nuq_cfloat* a, int64_t* ja, int64_t* ia, int64_t* nonzeros,
                            nuq_cfloat* values, int64_t* rows, int64_t* columns, int64_t* status);
/* No argument is const but job and m, since [0] decides which of the storages is read and which is
   written. The status is the one sign of failure, so it should be looked at before the result is
   used. */
void nuq_spblas_nuq_zcsrcoo(const int64_t* job, const int64_t* m, nuq_cdouble* a, int64_t* ja, int64_t* ia, int64_t* nonzeros,
                            nuq_cdouble* values, int64_t* rows, int64_t* columns, int64_t* status);

/* [5] 1: with values. */
void nuq_spblas_nuq_scsrcsc(const int64_t* job, const int64_t* m, float* a, int64_t* ja, int64_t* ia, float* values,
                            int64_t* rows, int64_t* pointers, int64_t* status);
/* For base 0, a = 4 1 3, ja = 0 1 1 and ia = 0 2 3 become values 4 1 3, rows 0 0 1 and pointers 0
   1 3. These are also the csr arrays of the transposed matrix, so the converter can be used to
   transpose one. */
void nuq_spblas_nuq_dcsrcsc(const int64_t* job, const int64_t* m, double* a, int64_t* ja, int64_t* ia, double* values,
                            int64_t* rows, int64_t* pointers, int64_t* status);
/* The converters take a, ja, ia, with the indices before the pointers, and the csc arrays in the
   same order. The simplified products and solves want the pointers first, so the two arrays change
   places between a conversion and a call of these. */
void nuq_spblas_nuq_ccsrcsc(const int64_t* job, const int64_t* m, nuq_cfloat* a, int64_t* ja, int64_t* ia, nuq_cfloat* values,
                            int64_t* rows, int64_t* pointers, int64_t* status);
void nuq_spblas_nuq_zcsrcsc(const int64_t* job, const int64_t* m, nuq_cdouble* a, int64_t* ja, int64_t* ia, nuq_cdouble* values,
                            int64_t* rows, int64_t* pointers, int64_t* status);

/* Blocks of order lb begin `stride` elements apart; both storages have the base [1]; [2] 0: blocks by rows, 1: by columns. To
 * bsr first with [5] -1, for the pointers alone, of which pointers[0] tells the number of blocks; then with 1, for the rest.
 * Back, where m counts rows of blocks, with [5] 1: values too, and [3] 1: without zeros. */
void nuq_spblas_nuq_scsrbsr(const int64_t* job, const int64_t* m, const int64_t* lb, const int64_t* stride, float* a,
                            int64_t* ja, int64_t* ia, float* values, int64_t* columns, int64_t* pointers, int64_t* status);
/* For m = 4, lb = 2 and base 0, the entries 1 at (0,0), 2 at (1,1) and 3 at (2,3) fall into two
   blocks. The first call leaves 2 in pointers[0], so the caller needs 2 columns and 2 * stride
   values. The second gives pointers 0 1 2 and columns 0 1; with stride 4 and blocks by rows,
   values are 1 0 0 2 and 0 3 0 0, and by columns the second block is 0 0 3 0. */
void nuq_spblas_nuq_dcsrbsr(const int64_t* job, const int64_t* m, const int64_t* lb, const int64_t* stride, double* a,
                            int64_t* ja, int64_t* ia, double* values, int64_t* columns, int64_t* pointers, int64_t* status);
/* Back from two blocks of order 2 in two rows of blocks, m is 2 and the csr matrix has 4 rows, so
   ia has 5 elements. Whole blocks give 2 * 4 = 8 entries, zeros among them; with [3] 1 the example
   of three nonzero values gives 3. */
void nuq_spblas_nuq_ccsrbsr(const int64_t* job, const int64_t* m, const int64_t* lb, const int64_t* stride, nuq_cfloat* a,
                            int64_t* ja, int64_t* ia, nuq_cfloat* values, int64_t* columns, int64_t* pointers, int64_t* status);
/* stride is at least lb * lb, and equal to it where blocks follow each other directly, as the
   products and solves expect them. With lb = 2 and stride 5, the second block begins at values[5],
   and one place after each block is unused. Code that reads status for several converters must
   treat 2 apart here, as it means missing memory. */
void nuq_spblas_nuq_zcsrbsr(const int64_t* job, const int64_t* m, const int64_t* lb, const int64_t* stride, nuq_cdouble* a,
                            int64_t* ja, int64_t* ia, nuq_cdouble* values, int64_t* columns, int64_t* pointers,
                            int64_t* status);

/* [5] 1: finds all diagonals that have entries. `diagonals` says for how many there is room, then how many there are. 0: the
 * caller names some, and other entries become the CSR matrix `rest`, unless rest_ia is null. */
void nuq_spblas_nuq_scsrdia(const int64_t* job, const int64_t* m, float* a, int64_t* ja, int64_t* ia, float* values,
                            const int64_t* ld, int64_t* distances, int64_t* diagonals, float* rest_a, int64_t* rest_ja,
                            int64_t* rest_ia, int64_t* status);
/* The rows (1 5 0), (0 2 6) and (4 0 3) have entries on the diagonals 0, 1 and -2. With [5] 1,
   `diagonals` comes back as 3. With [5] 0 and the caller's distances 0 1, the entry 4 has no
   diagonal and goes to the rest: with base 0, rest_a = 4, rest_ja = 0 and rest_ia = 0 0 0 1. */
void nuq_spblas_nuq_dcsrdia(const int64_t* job, const int64_t* m, double* a, int64_t* ja, int64_t* ia, double* values,
                            const int64_t* ld, int64_t* distances, int64_t* diagonals, double* rest_a, int64_t* rest_ja,
                            int64_t* rest_ia, int64_t* status);
/* `diagonals` is read and then overwritten where diagonals are looked for. A caller who uses one
   variable for several matrices has to set it to the room of its arrays before each call, or the
   count of the last matrix is taken for the room. */
void nuq_spblas_nuq_ccsrdia(const int64_t* job, const int64_t* m, nuq_cfloat* a, int64_t* ja, int64_t* ia, nuq_cfloat* values,
                            const int64_t* ld, int64_t* distances, int64_t* diagonals, nuq_cfloat* rest_a, int64_t* rest_ja,
                            int64_t* rest_ia, int64_t* status);
/* distances needs an element and values a column of ld elements for each diagonal that there is
   room for. rest_ia has m + 1 elements like ia where it isn't null. Together the diagonals and the
   rest hold the whole matrix, so the products with both added up are the product with the csr
   matrix. */
void nuq_spblas_nuq_zcsrdia(const int64_t* job, const int64_t* m, nuq_cdouble* a, int64_t* ja, int64_t* ia, nuq_cdouble* values,
                            const int64_t* ld, int64_t* distances, int64_t* diagonals, nuq_cdouble* rest_a, int64_t* rest_ja,
                            int64_t* rest_ia, int64_t* status);

/* [3] 0: lower triangle, 1: upper one. */
void nuq_spblas_nuq_scsrsky(const int64_t* job, const int64_t* m, float* a, int64_t* ja, int64_t* ia, float* values,
                            int64_t* pointers, int64_t* status);
/* The lower triangle with rows (2 0 0), (1 4 0) and (3 0 5) has 5 entries in csr but 6 in a
   skyline, as the gap in the last row is filled with a zero. For base 1 the result is values 2 1 4
   3 0 5 and pointers 1 2 4 7. The room in [4] has to count such zeros: a single entry far from the
   diagonal fills its whole line. */
void nuq_spblas_nuq_dcsrsky(const int64_t* job, const int64_t* m, double* a, int64_t* ja, int64_t* ia, double* values,
                            int64_t* pointers, int64_t* status);
/* With [3] 1 the lines are columns, each from its first entry down to the diagonal. The transposed
   example, with rows (2 1 3), (0 4 0) and (0 0 5), gives the same values 2 1 4 3 0 5 and pointers
   1 2 4 7. So [3] must agree with the second letter of the descriptor that later goes with these
   arrays. */
void nuq_spblas_nuq_ccsrsky(const int64_t* job, const int64_t* m, nuq_cfloat* a, int64_t* ja, int64_t* ia, nuq_cfloat* values,
                            int64_t* pointers, int64_t* status);
/* Going back drops the filled zeros, so the 6 elements of the example become 5 entries again. A
   zero that was stored in csr before is lost on this way too, and ja and ia may differ from those
   at the start, though the matrix is the same. */
void nuq_spblas_nuq_zcsrsky(const int64_t* job, const int64_t* m, nuq_cdouble* a, int64_t* ja, int64_t* ia, nuq_cdouble* values,
                            int64_t* pointers, int64_t* status);

/* A dense matrix of m rows and n columns, by rows for base 0 and by columns for base 1. */
void nuq_spblas_nuq_sdnscsr(const int64_t* job, const int64_t* m, const int64_t* n, float* dense, const int64_t* ld, float* a,
                            int64_t* ja, int64_t* ia, int64_t* status);
/* The dense matrix is the first storage in the name, so [0] 0 leads to csr here and 1 away from
   it, while the other converters start from csr with 0. By rows, 10 0 20 0 30 0 with m = 2, n = 3
   and ld 3 becomes a = 10 20 30, ja = 0 2 1 and ia = 0 2 3 for base 0. The room needed in [4] is
   3, not 6. */
void nuq_spblas_nuq_ddnscsr(const int64_t* job, const int64_t* m, const int64_t* n, double* dense, const int64_t* ld, double* a,
                            int64_t* ja, int64_t* ia, int64_t* status);
/* ld is at least n where the dense matrix stands by rows and at least m where it stands by
   columns. The 2 rows and 3 columns of the example by columns are 10 0 0 30 20 0 with ld 2. The
   matrix needn't be square, and ia has m + 1 elements whatever n is. */
void nuq_spblas_nuq_cdnscsr(const int64_t* job, const int64_t* m, const int64_t* n, nuq_cfloat* dense, const int64_t* ld,
                            nuq_cfloat* a, int64_t* ja, int64_t* ia, int64_t* status);
/* A value is kept if it isn't zero, and for a complex one a real or an imaginary part is enough
   for that: 0 + 2i is an entry. How many entries there are is known from ia after the call, as
   ia[m] - ia[0] for either base. */
void nuq_spblas_nuq_zdnscsr(const int64_t* job, const int64_t* m, const int64_t* n, nuq_cdouble* dense, const int64_t* ld,
                            nuq_cdouble* a, int64_t* ja, int64_t* ia, int64_t* status);

NUQ_FUNCTIONS_END

#endif
