/* The functions of sparse_blas.h for callers with 32-bit integers. */
#ifndef NUQ_SPARSE_BLAS_LP64_H
#define NUQ_SPARSE_BLAS_LP64_H

#include <nuq/export.h>
#include <nuq/types.h>

/* Declares products and triangular solves for sparse matrices held in six storage layouts, and
   converters between csr and other layouts. The calculation routines come in fours, for float,
   double, nuq_cfloat and nuq_cdouble, alike but for the element type. Every argument is a pointer,
   scalars included, and every routine returns void, so results come back only through the pointers
   that are not const. The mv, mm, sv and sm forms take alpha and a descriptor; the gemv, symv and
   trsv forms take one to three letters instead and no scalars. All counts and index arrays hold
   32-bit integers. */
NUQ_FUNCTIONS_BEGIN

/* Rows (csr). */
void nuq_spblas_lp64_nuq_scsrmv(const char* operation, const int32_t* m, const int32_t* k, const float* alpha,
                                const char* descriptor, const float* values, const int32_t* indices, const int32_t* starts,
                                const int32_t* ends, const float* x, const float* beta, float* y);
/* y becomes alpha times the matrix times x, plus beta times the old y. Row i owns the entries from
   starts[i] up to but not including ends[i], and indices gives their columns. Counted from zero,
   the rows (1, 0) and (2, 3) are values 1, 2, 3, indices 0, 0, 1, starts 0, 1 and ends 1, 3. With
   x = (10, 100), alpha 1 and beta 0, y is (10, 320). An empty row has equal start and end. */
void nuq_spblas_lp64_nuq_dcsrmv(const char* operation, const int32_t* m, const int32_t* k, const double* alpha,
                                const char* descriptor, const double* values, const int32_t* indices, const int32_t* starts,
                                const int32_t* ends, const double* x, const double* beta, double* y);
/* For complex elements the operation letter has three distinct outcomes: as stored, transposed, or
   conjugate transposed. A stored 2+3i at row 0, column 1 then acts as 2+3i or as 2-3i at row 1,
   column 0; for real elements these two agree. Either transpose also exchanges the vector lengths:
   with m = 3 and k = 5, x needs 3 elements and y needs 5. */
void nuq_spblas_lp64_nuq_ccsrmv(const char* operation, const int32_t* m, const int32_t* k, const nuq_cfloat* alpha,
                                const char* descriptor, const nuq_cfloat* values, const int32_t* indices, const int32_t* starts,
                                const int32_t* ends, const nuq_cfloat* x, const nuq_cfloat* beta, nuq_cfloat* y);
/* The index arrays must really consist of 32-bit elements. Casting the address of a 64-bit array
   compiles but changes what is read: on a little-endian machine 1, 2, 3 would be seen as 1, 0, 2.
   Wider indices have to be copied into int32_t arrays, after a check that none exceeds
   2,147,483,647. */
void nuq_spblas_lp64_nuq_zcsrmv(const char* operation, const int32_t* m, const int32_t* k, const nuq_cdouble* alpha,
                                const char* descriptor, const nuq_cdouble* values, const int32_t* indices,
                                const int32_t* starts, const int32_t* ends, const nuq_cdouble* x, const nuq_cdouble* beta,
                                nuq_cdouble* y);

/* Multiplies into a dense block instead of a vector: c becomes alpha times the matrix times b,
   plus beta times c. The middle count, n, belongs to the dense side. A 3 by 5 sparse matrix
   applied to 2 columns takes m = 3, n = 2 and k = 5, with b 5 by 2 and c 3 by 2. The three counts
   have one type, so a swap compiles. */
void nuq_spblas_lp64_nuq_scsrmm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k, const float* alpha,
                                const char* descriptor, const float* values, const int32_t* indices, const int32_t* starts,
                                const int32_t* ends, const float* b, const int32_t* ldb, const float* beta, float* c,
                                const int32_t* ldc);
/* ldb and ldc are distances in elements, not bytes, between neighbouring lines of the dense
   arrays, so a block may sit inside a larger one. For b with 5 rows and 2 columns the distance is
   at least 5 if columns are contiguous and at least 2 if rows are. b and c may use different
   distances. */
void nuq_spblas_lp64_nuq_dcsrmm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k,
                                const double* alpha, const char* descriptor, const double* values, const int32_t* indices,
                                const int32_t* starts, const int32_t* ends, const double* b, const int32_t* ldb,
                                const double* beta, double* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_ccsrmm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k,
                                const nuq_cfloat* alpha, const char* descriptor, const nuq_cfloat* values,
                                const int32_t* indices, const int32_t* starts, const int32_t* ends, const nuq_cfloat* b,
                                const int32_t* ldb, const nuq_cfloat* beta, nuq_cfloat* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_zcsrmm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k,
                                const nuq_cdouble* alpha, const char* descriptor, const nuq_cdouble* values,
                                const int32_t* indices, const int32_t* starts, const int32_t* ends, const nuq_cdouble* b,
                                const int32_t* ldb, const nuq_cdouble* beta, nuq_cdouble* c, const int32_t* ldc);

/* Solves instead of multiplying: y is found such that the triangular matrix times y equals alpha
   times x. There is no k because such a matrix is square, and no beta because the old y does not
   enter the result. No argument names the triangle or the kind of diagonal, so descriptor has to
   carry both, where the trsv form has a letter for each. */
void nuq_spblas_lp64_nuq_scsrsv(const char* operation, const int32_t* m, const float* alpha, const char* descriptor,
                                const float* values, const int32_t* indices, const int32_t* starts, const int32_t* ends,
                                const float* x, float* y);
/* Take alpha 2, the lower rows (4) and (1, 2), and x = (2, 3). The scaled right side is (4, 6), so
   4 * y0 = 4 gives 1, and then 1 + 2 * y1 = 6 gives 2.5. A later unknown uses the earlier ones, so
   an error in one spreads to those that depend on it. */
void nuq_spblas_lp64_nuq_dcsrsv(const char* operation, const int32_t* m, const double* alpha, const char* descriptor,
                                const double* values, const int32_t* indices, const int32_t* starts, const int32_t* ends,
                                const double* x, double* y);
void nuq_spblas_lp64_nuq_ccsrsv(const char* operation, const int32_t* m, const nuq_cfloat* alpha, const char* descriptor,
                                const nuq_cfloat* values, const int32_t* indices, const int32_t* starts, const int32_t* ends,
                                const nuq_cfloat* x, nuq_cfloat* y);
/* This signature has no status argument and no return value, so it offers no way to report a zero
   on the diagonal. The solve divides by those elements unless the diagonal is taken as ones, so a
   caller who cannot rule out a zero has to look for it before the call. */
void nuq_spblas_lp64_nuq_zcsrsv(const char* operation, const int32_t* m, const nuq_cdouble* alpha, const char* descriptor,
                                const nuq_cdouble* values, const int32_t* indices, const int32_t* starts, const int32_t* ends,
                                const nuq_cdouble* x, nuq_cdouble* y);

/* Solves for n right-hand sides with one matrix of order m. The columns of b do not influence each
   other, so the result is mathematically that of n separate csrsv calls. b is only read, and c
   receives the solutions; both are m by n. */
void nuq_spblas_lp64_nuq_scsrsm(const char* operation, const int32_t* m, const int32_t* n, const float* alpha,
                                const char* descriptor, const float* values, const int32_t* indices, const int32_t* starts,
                                const int32_t* ends, const float* b, const int32_t* ldb, float* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_dcsrsm(const char* operation, const int32_t* m, const int32_t* n, const double* alpha,
                                const char* descriptor, const double* values, const int32_t* indices, const int32_t* starts,
                                const int32_t* ends, const double* b, const int32_t* ldb, double* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_ccsrsm(const char* operation, const int32_t* m, const int32_t* n, const nuq_cfloat* alpha,
                                const char* descriptor, const nuq_cfloat* values, const int32_t* indices, const int32_t* starts,
                                const int32_t* ends, const nuq_cfloat* b, const int32_t* ldb, nuq_cfloat* c,
                                const int32_t* ldc);
void nuq_spblas_lp64_nuq_zcsrsm(const char* operation, const int32_t* m, const int32_t* n, const nuq_cdouble* alpha,
                                const char* descriptor, const nuq_cdouble* values, const int32_t* indices,
                                const int32_t* starts, const int32_t* ends, const nuq_cdouble* b, const int32_t* ldb,
                                nuq_cdouble* c, const int32_t* ldc);

/* A shorter product, y = matrix times x, for an m by m matrix, since no scalars and no second
   dimension are passed. One array of m + 1 pointers does the work of starts and ends: row i runs
   from pointers[i] up to pointers[i + 1]. Pointers 0, 1, 3 equal starts 0, 1 with ends 1, 3, so
   the same matrix goes to csrmv as pointers and pointers + 1. */
void nuq_spblas_lp64_nuq_scsrgemv(const char* operation, const int32_t* m, const float* values, const int32_t* pointers,
                                  const int32_t* indices, const float* x, float* y);
/* Here pointers come before indices, whereas in csrmv indices come before starts. Both are const
   int32_t*, so an argument order carried over from the other call compiles, and column numbers are
   then read as row limits. */
void nuq_spblas_lp64_nuq_dcsrgemv(const char* operation, const int32_t* m, const double* values, const int32_t* pointers,
                                  const int32_t* indices, const double* x, double* y);
void nuq_spblas_lp64_nuq_ccsrgemv(const char* operation, const int32_t* m, const nuq_cfloat* values, const int32_t* pointers,
                                  const int32_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zcsrgemv(const char* operation, const int32_t* m, const nuq_cdouble* values, const int32_t* pointers,
                                  const int32_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

/* One stored half stands for a whole symmetric matrix, and triangle tells which half it is. An
   entry off the diagonal counts twice, the second time mirrored; a diagonal entry counts once.
   With 1, 2 in row 0 and 3 on the diagonal of row 1, x = (1, 1) gives y = (3, 5), where the 5
   contains the mirrored 2. */
void nuq_spblas_lp64_nuq_scsrsymv(const char* triangle, const int32_t* m, const float* values, const int32_t* pointers,
                                  const int32_t* indices, const float* x, float* y);
/* The parameter types match csrgemv one for one, and only the meaning of the first letter differs.
   Passing half a matrix to gemv by mistake therefore compiles and leaves out the mirrored part:
   the example above would give (3, 3) instead of (3, 5). */
void nuq_spblas_lp64_nuq_dcsrsymv(const char* triangle, const int32_t* m, const double* values, const int32_t* pointers,
                                  const int32_t* indices, const double* x, double* y);
/* By the BLAS meaning of sy, complex data is symmetric here and not Hermitian: the mirrored
   element is the same number, not its conjugate. A stored i at (0, 1) also stands for i at (1, 0).
   A Hermitian matrix has -i there and so has a different product. */
void nuq_spblas_lp64_nuq_ccsrsymv(const char* triangle, const int32_t* m, const nuq_cfloat* values, const int32_t* pointers,
                                  const int32_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zcsrsymv(const char* triangle, const int32_t* m, const nuq_cdouble* values, const int32_t* pointers,
                                  const int32_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

/* The three letters come in the order triangle, operation, diagonal, and they share a type, so the
   compiler accepts them in any order. Triangle names the half as stored, before the operation is
   applied: a lower matrix to be used transposed is still passed as lower, although the system
   being solved is then an upper one. */
void nuq_spblas_lp64_nuq_scsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const float* values, const int32_t* pointers, const int32_t* indices, const float* x,
                                  float* y);
/* The diagonal letter says whether the stored diagonal is used or taken as ones. For a lower
   matrix with diagonal 2, 4 and a 3 below it, x = (1, 5) gives y = (0.5, 0.875) with the stored
   diagonal, but (1, 2) with a unit one. */
void nuq_spblas_lp64_nuq_dcsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const double* values, const int32_t* pointers, const int32_t* indices, const double* x,
                                  double* y);
/* A transpose reverses the order in which unknowns can be found. A lower matrix is solved from the
   first unknown on, while its transpose is upper and has to start from the last. For order 3 the
   chain is 0, 1, 2 in the first case and 2, 1, 0 in the second. */
void nuq_spblas_lp64_nuq_ccsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const nuq_cfloat* values, const int32_t* pointers, const int32_t* indices,
                                  const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zcsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const nuq_cdouble* values, const int32_t* pointers, const int32_t* indices,
                                  const nuq_cdouble* x, nuq_cdouble* y);

/* By the convention of these names, the cspblas forms take pointers and indices counted from zero,
   and the plain gemv, symv and trsv forms take them counted from one. The 2 by 2 identity has
   pointers 0, 1, 2 and indices 0, 1 here, against 1, 2, 3 and 1, 2 there. To change the base,
   shift both arrays and leave values and m alone. */
void nuq_spblas_lp64_nuq_cspblas_scsrgemv(const char* operation, const int32_t* m, const float* values, const int32_t* pointers,
                                          const int32_t* indices, const float* x, float* y);
/* Apart from the name, the signature is that of dcsrgemv, so nothing at compile time catches a
   wrong index base. Arrays counted from one and read as zero-based skip the first entry, shift the
   columns by one and make the last row read beyond the data. */
void nuq_spblas_lp64_nuq_cspblas_dcsrgemv(const char* operation, const int32_t* m, const double* values,
                                          const int32_t* pointers, const int32_t* indices, const double* x, double* y);
void nuq_spblas_lp64_nuq_cspblas_ccsrgemv(const char* operation, const int32_t* m, const nuq_cfloat* values,
                                          const int32_t* pointers, const int32_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_cspblas_zcsrgemv(const char* operation, const int32_t* m, const nuq_cdouble* values,
                                          const int32_t* pointers, const int32_t* indices, const nuq_cdouble* x,
                                          nuq_cdouble* y);

void nuq_spblas_lp64_nuq_cspblas_scsrsymv(const char* triangle, const int32_t* m, const float* values, const int32_t* pointers,
                                          const int32_t* indices, const float* x, float* y);
void nuq_spblas_lp64_nuq_cspblas_dcsrsymv(const char* triangle, const int32_t* m, const double* values, const int32_t* pointers,
                                          const int32_t* indices, const double* x, double* y);
void nuq_spblas_lp64_nuq_cspblas_ccsrsymv(const char* triangle, const int32_t* m, const nuq_cfloat* values,
                                          const int32_t* pointers, const int32_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_cspblas_zcsrsymv(const char* triangle, const int32_t* m, const nuq_cdouble* values,
                                          const int32_t* pointers, const int32_t* indices, const nuq_cdouble* x,
                                          nuq_cdouble* y);

/* In a zero-based lower matrix, row i may use columns 0 to i, so row 0 has at most its diagonal
   element and the untransposed solve starts there. An empty row 0 makes sense only with a unit
   diagonal; otherwise there is nothing to divide by. */
void nuq_spblas_lp64_nuq_cspblas_scsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                          const float* values, const int32_t* pointers, const int32_t* indices, const float* x,
                                          float* y);
void nuq_spblas_lp64_nuq_cspblas_dcsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                          const double* values, const int32_t* pointers, const int32_t* indices,
                                          const double* x, double* y);
void nuq_spblas_lp64_nuq_cspblas_ccsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                          const nuq_cfloat* values, const int32_t* pointers, const int32_t* indices,
                                          const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_cspblas_zcsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                          const nuq_cdouble* values, const int32_t* pointers, const int32_t* indices,
                                          const nuq_cdouble* x, nuq_cdouble* y);

/* Columns (csc). */
void nuq_spblas_lp64_nuq_scscmv(const char* operation, const int32_t* m, const int32_t* k, const float* alpha,
                                const char* descriptor, const float* values, const int32_t* indices, const int32_t* starts,
                                const int32_t* ends, const float* x, const float* beta, float* y);
/* Here starts and ends bound columns, and indices holds row numbers. Counted from zero, the rows
   (1, 0) and (2, 3) become values 1, 2, 3, indices 0, 1, 1, starts 0, 2 and ends 2, 3. Entry p of
   column j contributes values[p] times x[j] to row indices[p] of y, so the product is the same as
   from csr. */
void nuq_spblas_lp64_nuq_dcscmv(const char* operation, const int32_t* m, const int32_t* k, const double* alpha,
                                const char* descriptor, const double* values, const int32_t* indices, const int32_t* starts,
                                const int32_t* ends, const double* x, const double* beta, double* y);
/* m and k are still the rows and the columns, but the length of starts and ends now follows k. For
   a 3 by 5 matrix each has 5 elements, against 3 in csrmv, so arrays sized for one layout can be
   too short for the other. */
void nuq_spblas_lp64_nuq_ccscmv(const char* operation, const int32_t* m, const int32_t* k, const nuq_cfloat* alpha,
                                const char* descriptor, const nuq_cfloat* values, const int32_t* indices, const int32_t* starts,
                                const int32_t* ends, const nuq_cfloat* x, const nuq_cfloat* beta, nuq_cfloat* y);
/* The types equal those of zcsrmv, and csr arrays read as csc describe the transposed matrix, so a
   call under the wrong name compiles and multiplies by the transpose. Used on purpose, csr arrays
   work here with the dimensions exchanged and the transpose setting reversed. The conjugate
   transpose has no such counterpart, because no letter conjugates without also transposing. */
void nuq_spblas_lp64_nuq_zcscmv(const char* operation, const int32_t* m, const int32_t* k, const nuq_cdouble* alpha,
                                const char* descriptor, const nuq_cdouble* values, const int32_t* indices,
                                const int32_t* starts, const int32_t* ends, const nuq_cdouble* x, const nuq_cdouble* beta,
                                nuq_cdouble* y);

void nuq_spblas_lp64_nuq_scscmm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k, const float* alpha,
                                const char* descriptor, const float* values, const int32_t* indices, const int32_t* starts,
                                const int32_t* ends, const float* b, const int32_t* ldb, const float* beta, float* c,
                                const int32_t* ldc);
void nuq_spblas_lp64_nuq_dcscmm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k,
                                const double* alpha, const char* descriptor, const double* values, const int32_t* indices,
                                const int32_t* starts, const int32_t* ends, const double* b, const int32_t* ldb,
                                const double* beta, double* c, const int32_t* ldc);
/* A wide matrix can be applied in pieces by columns, each piece using the matching rows of b and
   adding into the same c. The first call then takes the wanted beta and later ones take 1, or c is
   scaled again: with two pieces and beta 2 in both, the old c would count 4 times instead of
   twice. */
void nuq_spblas_lp64_nuq_ccscmm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k,
                                const nuq_cfloat* alpha, const char* descriptor, const nuq_cfloat* values,
                                const int32_t* indices, const int32_t* starts, const int32_t* ends, const nuq_cfloat* b,
                                const int32_t* ldb, const nuq_cfloat* beta, nuq_cfloat* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_zcscmm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k,
                                const nuq_cdouble* alpha, const char* descriptor, const nuq_cdouble* values,
                                const int32_t* indices, const int32_t* starts, const int32_t* ends, const nuq_cdouble* b,
                                const int32_t* ldb, const nuq_cdouble* beta, nuq_cdouble* c, const int32_t* ldc);

/* Column storage suits a solve that works forward: once y[j] is known, column j tells which
   remaining right-hand elements to reduce. With the columns (4, 1) and (2) and a scaled right side
   of (4, 6), y0 is 1, the 6 is reduced to 5, and y1 is 2.5, as in the row form. */
void nuq_spblas_lp64_nuq_scscsv(const char* operation, const int32_t* m, const float* alpha, const char* descriptor,
                                const float* values, const int32_t* indices, const int32_t* starts, const int32_t* ends,
                                const float* x, float* y);
void nuq_spblas_lp64_nuq_dcscsv(const char* operation, const int32_t* m, const double* alpha, const char* descriptor,
                                const double* values, const int32_t* indices, const int32_t* starts, const int32_t* ends,
                                const double* x, double* y);
void nuq_spblas_lp64_nuq_ccscsv(const char* operation, const int32_t* m, const nuq_cfloat* alpha, const char* descriptor,
                                const nuq_cfloat* values, const int32_t* indices, const int32_t* starts, const int32_t* ends,
                                const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zcscsv(const char* operation, const int32_t* m, const nuq_cdouble* alpha, const char* descriptor,
                                const nuq_cdouble* values, const int32_t* indices, const int32_t* starts, const int32_t* ends,
                                const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_lp64_nuq_scscsm(const char* operation, const int32_t* m, const int32_t* n, const float* alpha,
                                const char* descriptor, const float* values, const int32_t* indices, const int32_t* starts,
                                const int32_t* ends, const float* b, const int32_t* ldb, float* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_dcscsm(const char* operation, const int32_t* m, const int32_t* n, const double* alpha,
                                const char* descriptor, const double* values, const int32_t* indices, const int32_t* starts,
                                const int32_t* ends, const double* b, const int32_t* ldb, double* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_ccscsm(const char* operation, const int32_t* m, const int32_t* n, const nuq_cfloat* alpha,
                                const char* descriptor, const nuq_cfloat* values, const int32_t* indices, const int32_t* starts,
                                const int32_t* ends, const nuq_cfloat* b, const int32_t* ldb, nuq_cfloat* c,
                                const int32_t* ldc);
void nuq_spblas_lp64_nuq_zcscsm(const char* operation, const int32_t* m, const int32_t* n, const nuq_cdouble* alpha,
                                const char* descriptor, const nuq_cdouble* values, const int32_t* indices,
                                const int32_t* starts, const int32_t* ends, const nuq_cdouble* b, const int32_t* ldb,
                                nuq_cdouble* c, const int32_t* ldc);

/* pointers has m + 1 elements that bound columns, and m serves for both dimensions. The last
   pointer minus the first is the number of stored entries, so no separate count is passed. For a
   matrix that is not square, cscmv takes the same arrays as pointers and pointers + 1 together
   with m and k. */
void nuq_spblas_lp64_nuq_scscgemv(const char* operation, const int32_t* m, const float* values, const int32_t* pointers,
                                  const int32_t* indices, const float* x, float* y);
void nuq_spblas_lp64_nuq_dcscgemv(const char* operation, const int32_t* m, const double* values, const int32_t* pointers,
                                  const int32_t* indices, const double* x, double* y);
void nuq_spblas_lp64_nuq_ccscgemv(const char* operation, const int32_t* m, const nuq_cfloat* values, const int32_t* pointers,
                                  const int32_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zcscgemv(const char* operation, const int32_t* m, const nuq_cdouble* values, const int32_t* pointers,
                                  const int32_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

/* A symmetric matrix equals its transpose, so csr arrays holding the upper half are valid csc
   arrays holding the lower half. The same data thus serves both symv families if the triangle
   letter is switched along with the routine. If the letter stays as it was, the entries lie on the
   wrong side of the diagonal. */
void nuq_spblas_lp64_nuq_scscsymv(const char* triangle, const int32_t* m, const float* values, const int32_t* pointers,
                                  const int32_t* indices, const float* x, float* y);
void nuq_spblas_lp64_nuq_dcscsymv(const char* triangle, const int32_t* m, const double* values, const int32_t* pointers,
                                  const int32_t* indices, const double* x, double* y);
void nuq_spblas_lp64_nuq_ccscsymv(const char* triangle, const int32_t* m, const nuq_cfloat* values, const int32_t* pointers,
                                  const int32_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zcscsymv(const char* triangle, const int32_t* m, const nuq_cdouble* values, const int32_t* pointers,
                                  const int32_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

/* The stored half is judged by row and column, not by position in memory. In a lower column the
   diagonal element has the smallest row number, while in a lower csr row it has the largest column
   number. Code that finds the diagonal as the first or last entry of a sorted range must therefore
   change with the layout. */
void nuq_spblas_lp64_nuq_scsctrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const float* values, const int32_t* pointers, const int32_t* indices, const float* x,
                                  float* y);
void nuq_spblas_lp64_nuq_dcsctrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const double* values, const int32_t* pointers, const int32_t* indices, const double* x,
                                  double* y);
/* To use csr arrays here without converting them, switch both the triangle and the transpose:
   lower and not transposed in csr becomes upper and transposed here. Switching just one of the two
   describes a different system. */
void nuq_spblas_lp64_nuq_ccsctrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const nuq_cfloat* values, const int32_t* pointers, const int32_t* indices,
                                  const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zcsctrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const nuq_cdouble* values, const int32_t* pointers, const int32_t* indices,
                                  const nuq_cdouble* x, nuq_cdouble* y);

/* Zero-based columns, as in the other cspblas forms. An empty column j has pointers[j] equal to
   pointers[j + 1] and must keep its place, or all later columns would move up by one. Columns with
   2, 0 and 1 entries give pointers 0, 2, 2, 3. */
void nuq_spblas_lp64_nuq_cspblas_scscgemv(const char* operation, const int32_t* m, const float* values, const int32_t* pointers,
                                          const int32_t* indices, const float* x, float* y);
void nuq_spblas_lp64_nuq_cspblas_dcscgemv(const char* operation, const int32_t* m, const double* values,
                                          const int32_t* pointers, const int32_t* indices, const double* x, double* y);
void nuq_spblas_lp64_nuq_cspblas_ccscgemv(const char* operation, const int32_t* m, const nuq_cfloat* values,
                                          const int32_t* pointers, const int32_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_cspblas_zcscgemv(const char* operation, const int32_t* m, const nuq_cdouble* values,
                                          const int32_t* pointers, const int32_t* indices, const nuq_cdouble* x,
                                          nuq_cdouble* y);

void nuq_spblas_lp64_nuq_cspblas_scscsymv(const char* triangle, const int32_t* m, const float* values, const int32_t* pointers,
                                          const int32_t* indices, const float* x, float* y);
void nuq_spblas_lp64_nuq_cspblas_dcscsymv(const char* triangle, const int32_t* m, const double* values, const int32_t* pointers,
                                          const int32_t* indices, const double* x, double* y);
void nuq_spblas_lp64_nuq_cspblas_ccscsymv(const char* triangle, const int32_t* m, const nuq_cfloat* values,
                                          const int32_t* pointers, const int32_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_cspblas_zcscsymv(const char* triangle, const int32_t* m, const nuq_cdouble* values,
                                          const int32_t* pointers, const int32_t* indices, const nuq_cdouble* x,
                                          nuq_cdouble* y);

/* In a lower matrix, column j holds rows j and up, so its columns get shorter towards the end. For
   order 3, a full lower half has pointers 0, 3, 5, 6, while a full upper half has 0, 1, 3, 6. */
void nuq_spblas_lp64_nuq_cspblas_scsctrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                          const float* values, const int32_t* pointers, const int32_t* indices, const float* x,
                                          float* y);
void nuq_spblas_lp64_nuq_cspblas_dcsctrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                          const double* values, const int32_t* pointers, const int32_t* indices,
                                          const double* x, double* y);
void nuq_spblas_lp64_nuq_cspblas_ccsctrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                          const nuq_cfloat* values, const int32_t* pointers, const int32_t* indices,
                                          const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_cspblas_zcsctrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                          const nuq_cdouble* values, const int32_t* pointers, const int32_t* indices,
                                          const nuq_cdouble* x, nuq_cdouble* y);

/* Entries in any order (coo). */
void nuq_spblas_lp64_nuq_scoomv(const char* operation, const int32_t* m, const int32_t* k, const float* alpha,
                                const char* descriptor, const float* values, const int32_t* rows, const int32_t* columns,
                                const int32_t* nonzeros, const float* x, const float* beta, float* y);
/* Each entry carries its own position: values[p] belongs at rows[p], columns[p]. nonzeros points
   at a single count, not at an array. Counted from zero, rows 1, 0, 1, columns 1, 0, 0 and values
   3, 1, 2 are the matrix with rows (1, 0) and (2, 3). No sorting is needed, since each entry adds
   its own product to y. */
void nuq_spblas_lp64_nuq_dcoomv(const char* operation, const int32_t* m, const int32_t* k, const double* alpha,
                                const char* descriptor, const double* values, const int32_t* rows, const int32_t* columns,
                                const int32_t* nonzeros, const double* x, const double* beta, double* y);
/* The count is the sole source for the length of the three arrays. Too small a count leaves out
   entries without an error, and too large a one leads past their ends. A count of 0 describes a
   zero matrix, for which the result is beta times the old y. */
void nuq_spblas_lp64_nuq_ccoomv(const char* operation, const int32_t* m, const int32_t* k, const nuq_cfloat* alpha,
                                const char* descriptor, const nuq_cfloat* values, const int32_t* rows, const int32_t* columns,
                                const int32_t* nonzeros, const nuq_cfloat* x, const nuq_cfloat* beta, nuq_cfloat* y);
/* Position by position, the types are those of zcsrmv and zcscmv: three const int32_t* follow
   values. Here they are rows, columns and one count; there they are indices, starts and ends. A
   call under the wrong name compiles, and the single count would then be taken for an array of row
   or column ends. */
void nuq_spblas_lp64_nuq_zcoomv(const char* operation, const int32_t* m, const int32_t* k, const nuq_cdouble* alpha,
                                const char* descriptor, const nuq_cdouble* values, const int32_t* rows, const int32_t* columns,
                                const int32_t* nonzeros, const nuq_cdouble* x, const nuq_cdouble* beta, nuq_cdouble* y);

void nuq_spblas_lp64_nuq_scoomm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k, const float* alpha,
                                const char* descriptor, const float* values, const int32_t* rows, const int32_t* columns,
                                const int32_t* nonzeros, const float* b, const int32_t* ldb, const float* beta, float* c,
                                const int32_t* ldc);
void nuq_spblas_lp64_nuq_dcoomm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k,
                                const double* alpha, const char* descriptor, const double* values, const int32_t* rows,
                                const int32_t* columns, const int32_t* nonzeros, const double* b, const int32_t* ldb,
                                const double* beta, double* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_ccoomm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k,
                                const nuq_cfloat* alpha, const char* descriptor, const nuq_cfloat* values, const int32_t* rows,
                                const int32_t* columns, const int32_t* nonzeros, const nuq_cfloat* b, const int32_t* ldb,
                                const nuq_cfloat* beta, nuq_cfloat* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_zcoomm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k,
                                const nuq_cdouble* alpha, const char* descriptor, const nuq_cdouble* values,
                                const int32_t* rows, const int32_t* columns, const int32_t* nonzeros, const nuq_cdouble* b,
                                const int32_t* ldb, const nuq_cdouble* beta, nuq_cdouble* c, const int32_t* ldc);

/* The unknowns of a triangular solve depend on each other in order, while coordinates in any order
   give no direct way to the entries of one row. A caller who solves repeatedly with the same
   matrix can convert it once with csrcoo and then use csrsv, where each row is found through its
   start and end. */
void nuq_spblas_lp64_nuq_scoosv(const char* operation, const int32_t* m, const float* alpha, const char* descriptor,
                                const float* values, const int32_t* rows, const int32_t* columns, const int32_t* nonzeros,
                                const float* x, float* y);
void nuq_spblas_lp64_nuq_dcoosv(const char* operation, const int32_t* m, const double* alpha, const char* descriptor,
                                const double* values, const int32_t* rows, const int32_t* columns, const int32_t* nonzeros,
                                const double* x, double* y);
void nuq_spblas_lp64_nuq_ccoosv(const char* operation, const int32_t* m, const nuq_cfloat* alpha, const char* descriptor,
                                const nuq_cfloat* values, const int32_t* rows, const int32_t* columns, const int32_t* nonzeros,
                                const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zcoosv(const char* operation, const int32_t* m, const nuq_cdouble* alpha, const char* descriptor,
                                const nuq_cdouble* values, const int32_t* rows, const int32_t* columns, const int32_t* nonzeros,
                                const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_lp64_nuq_scoosm(const char* operation, const int32_t* m, const int32_t* n, const float* alpha,
                                const char* descriptor, const float* values, const int32_t* rows, const int32_t* columns,
                                const int32_t* nonzeros, const float* b, const int32_t* ldb, float* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_dcoosm(const char* operation, const int32_t* m, const int32_t* n, const double* alpha,
                                const char* descriptor, const double* values, const int32_t* rows, const int32_t* columns,
                                const int32_t* nonzeros, const double* b, const int32_t* ldb, double* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_ccoosm(const char* operation, const int32_t* m, const int32_t* n, const nuq_cfloat* alpha,
                                const char* descriptor, const nuq_cfloat* values, const int32_t* rows, const int32_t* columns,
                                const int32_t* nonzeros, const nuq_cfloat* b, const int32_t* ldb, nuq_cfloat* c,
                                const int32_t* ldc);
void nuq_spblas_lp64_nuq_zcoosm(const char* operation, const int32_t* m, const int32_t* n, const nuq_cdouble* alpha,
                                const char* descriptor, const nuq_cdouble* values, const int32_t* rows, const int32_t* columns,
                                const int32_t* nonzeros, const nuq_cdouble* b, const int32_t* ldb, nuq_cdouble* c,
                                const int32_t* ldc);

/* Three integer arguments follow values here, the count last, against two in csrgemv. m cannot be
   derived from the count, because trailing rows may be empty: it is m that settles how many
   elements x and y have, even if the largest row number present is smaller. */
void nuq_spblas_lp64_nuq_scoogemv(const char* operation, const int32_t* m, const float* values, const int32_t* rows,
                                  const int32_t* columns, const int32_t* nonzeros, const float* x, float* y);
void nuq_spblas_lp64_nuq_dcoogemv(const char* operation, const int32_t* m, const double* values, const int32_t* rows,
                                  const int32_t* columns, const int32_t* nonzeros, const double* x, double* y);
void nuq_spblas_lp64_nuq_ccoogemv(const char* operation, const int32_t* m, const nuq_cfloat* values, const int32_t* rows,
                                  const int32_t* columns, const int32_t* nonzeros, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zcoogemv(const char* operation, const int32_t* m, const nuq_cdouble* values, const int32_t* rows,
                                  const int32_t* columns, const int32_t* nonzeros, const nuq_cdouble* x, nuq_cdouble* y);

/* One element of each symmetric pair is given, in the half that triangle names, and nonzeros
   counts stored entries. With 1 at (0, 0), 2 at (0, 1) and 3 at (1, 1) the count is 3, although
   the full matrix has 4 nonzero elements. */
void nuq_spblas_lp64_nuq_scoosymv(const char* triangle, const int32_t* m, const float* values, const int32_t* rows,
                                  const int32_t* columns, const int32_t* nonzeros, const float* x, float* y);
void nuq_spblas_lp64_nuq_dcoosymv(const char* triangle, const int32_t* m, const double* values, const int32_t* rows,
                                  const int32_t* columns, const int32_t* nonzeros, const double* x, double* y);
void nuq_spblas_lp64_nuq_ccoosymv(const char* triangle, const int32_t* m, const nuq_cfloat* values, const int32_t* rows,
                                  const int32_t* columns, const int32_t* nonzeros, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zcoosymv(const char* triangle, const int32_t* m, const nuq_cdouble* values, const int32_t* rows,
                                  const int32_t* columns, const int32_t* nonzeros, const nuq_cdouble* x, nuq_cdouble* y);

/* A lower entry has rows[p] greater than or equal to columns[p], and an upper one the reverse. One
   pass over the coordinates can confirm that they fit the triangle letter, which has to happen
   before the call, since the routine has no status to return. */
void nuq_spblas_lp64_nuq_scootrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const float* values, const int32_t* rows, const int32_t* columns, const int32_t* nonzeros,
                                  const float* x, float* y);
void nuq_spblas_lp64_nuq_dcootrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const double* values, const int32_t* rows, const int32_t* columns, const int32_t* nonzeros,
                                  const double* x, double* y);
void nuq_spblas_lp64_nuq_ccootrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const nuq_cfloat* values, const int32_t* rows, const int32_t* columns,
                                  const int32_t* nonzeros, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zcootrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const nuq_cdouble* values, const int32_t* rows, const int32_t* columns,
                                  const int32_t* nonzeros, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_lp64_nuq_cspblas_scoogemv(const char* operation, const int32_t* m, const float* values, const int32_t* rows,
                                          const int32_t* columns, const int32_t* nonzeros, const float* x, float* y);
void nuq_spblas_lp64_nuq_cspblas_dcoogemv(const char* operation, const int32_t* m, const double* values, const int32_t* rows,
                                          const int32_t* columns, const int32_t* nonzeros, const double* x, double* y);
void nuq_spblas_lp64_nuq_cspblas_ccoogemv(const char* operation, const int32_t* m, const nuq_cfloat* values,
                                          const int32_t* rows, const int32_t* columns, const int32_t* nonzeros,
                                          const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_cspblas_zcoogemv(const char* operation, const int32_t* m, const nuq_cdouble* values,
                                          const int32_t* rows, const int32_t* columns, const int32_t* nonzeros,
                                          const nuq_cdouble* x, nuq_cdouble* y);

/* The smallest index helps to tell the base of unknown data: a 0 in rows or columns rules out
   one-based arrays. The reverse does not hold, because a zero-based matrix whose row 0 and column
   0 are empty has no 0 either. */
void nuq_spblas_lp64_nuq_cspblas_scoosymv(const char* triangle, const int32_t* m, const float* values, const int32_t* rows,
                                          const int32_t* columns, const int32_t* nonzeros, const float* x, float* y);
void nuq_spblas_lp64_nuq_cspblas_dcoosymv(const char* triangle, const int32_t* m, const double* values, const int32_t* rows,
                                          const int32_t* columns, const int32_t* nonzeros, const double* x, double* y);
void nuq_spblas_lp64_nuq_cspblas_ccoosymv(const char* triangle, const int32_t* m, const nuq_cfloat* values, const int32_t* rows,
                                          const int32_t* columns, const int32_t* nonzeros, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_cspblas_zcoosymv(const char* triangle, const int32_t* m, const nuq_cdouble* values,
                                          const int32_t* rows, const int32_t* columns, const int32_t* nonzeros,
                                          const nuq_cdouble* x, nuq_cdouble* y);

/* With a stored diagonal, all m diagonal positions have to be present for the system to have a
   unique solution, so nonzeros is at least m. With a unit diagonal and no other entries the matrix
   is the identity, and y equals x. */
void nuq_spblas_lp64_nuq_cspblas_scootrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                          const float* values, const int32_t* rows, const int32_t* columns,
                                          const int32_t* nonzeros, const float* x, float* y);
void nuq_spblas_lp64_nuq_cspblas_dcootrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                          const double* values, const int32_t* rows, const int32_t* columns,
                                          const int32_t* nonzeros, const double* x, double* y);
void nuq_spblas_lp64_nuq_cspblas_ccootrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                          const nuq_cfloat* values, const int32_t* rows, const int32_t* columns,
                                          const int32_t* nonzeros, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_cspblas_zcootrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                          const nuq_cdouble* values, const int32_t* rows, const int32_t* columns,
                                          const int32_t* nonzeros, const nuq_cdouble* x, nuq_cdouble* y);

/* Blocks (bsr). */
void nuq_spblas_lp64_nuq_sbsrmv(const char* operation, const int32_t* m, const int32_t* k, const int32_t* lb,
                                const float* alpha, const char* descriptor, const float* values, const int32_t* indices,
                                const int32_t* starts, const int32_t* ends, const float* x, const float* beta, float* y);
/* lb is the edge of a square block, and m and k count blocks, not elements. With m = 2, k = 3 and
   lb = 2 the matrix has 4 rows and 6 columns, so x has 6 elements and y has 4. starts, ends and
   indices count blocks as well: counted from zero, block p fills lb * lb elements of values from p
   * lb * lb on. */
void nuq_spblas_lp64_nuq_dbsrmv(const char* operation, const int32_t* m, const int32_t* k, const int32_t* lb,
                                const double* alpha, const char* descriptor, const double* values, const int32_t* indices,
                                const int32_t* starts, const int32_t* ends, const double* x, const double* beta, double* y);
void nuq_spblas_lp64_nuq_cbsrmv(const char* operation, const int32_t* m, const int32_t* k, const int32_t* lb,
                                const nuq_cfloat* alpha, const char* descriptor, const nuq_cfloat* values,
                                const int32_t* indices, const int32_t* starts, const int32_t* ends, const nuq_cfloat* x,
                                const nuq_cfloat* beta, nuq_cfloat* y);
/* Block numbers can stay within 32 bits when the size of values does not. 200,000,000 blocks with
   lb = 4 have valid indices, but values then holds 3,200,000,000 elements. Work out such sizes and
   offsets in a 64-bit type, because the product of int32_t numbers would overflow. */
void nuq_spblas_lp64_nuq_zbsrmv(const char* operation, const int32_t* m, const int32_t* k, const int32_t* lb,
                                const nuq_cdouble* alpha, const char* descriptor, const nuq_cdouble* values,
                                const int32_t* indices, const int32_t* starts, const int32_t* ends, const nuq_cdouble* x,
                                const nuq_cdouble* beta, nuq_cdouble* y);

/* The sparse dimensions are in blocks, but n is an ordinary number of dense columns. With m = 2, k
   = 3, lb = 2 and n = 5, b has 6 rows and c has 4, each with 5 columns. If columns are contiguous,
   ldb is therefore at least k * lb, here 6 and not 3. */
void nuq_spblas_lp64_nuq_sbsrmm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k, const int32_t* lb,
                                const float* alpha, const char* descriptor, const float* values, const int32_t* indices,
                                const int32_t* starts, const int32_t* ends, const float* b, const int32_t* ldb,
                                const float* beta, float* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_dbsrmm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k, const int32_t* lb,
                                const double* alpha, const char* descriptor, const double* values, const int32_t* indices,
                                const int32_t* starts, const int32_t* ends, const double* b, const int32_t* ldb,
                                const double* beta, double* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_cbsrmm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k, const int32_t* lb,
                                const nuq_cfloat* alpha, const char* descriptor, const nuq_cfloat* values,
                                const int32_t* indices, const int32_t* starts, const int32_t* ends, const nuq_cfloat* b,
                                const int32_t* ldb, const nuq_cfloat* beta, nuq_cfloat* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_zbsrmm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k, const int32_t* lb,
                                const nuq_cdouble* alpha, const char* descriptor, const nuq_cdouble* values,
                                const int32_t* indices, const int32_t* starts, const int32_t* ends, const nuq_cdouble* b,
                                const int32_t* ldb, const nuq_cdouble* beta, nuq_cdouble* c, const int32_t* ldc);

/* The vectors have m * lb elements. The unknowns come in groups of lb, and each diagonal block is
   a small triangular system of its own: with m = 4 and lb = 3, 12 unknowns are found in 4
   dependent groups. */
void nuq_spblas_lp64_nuq_sbsrsv(const char* operation, const int32_t* m, const int32_t* lb, const float* alpha,
                                const char* descriptor, const float* values, const int32_t* indices, const int32_t* starts,
                                const int32_t* ends, const float* x, float* y);
void nuq_spblas_lp64_nuq_dbsrsv(const char* operation, const int32_t* m, const int32_t* lb, const double* alpha,
                                const char* descriptor, const double* values, const int32_t* indices, const int32_t* starts,
                                const int32_t* ends, const double* x, double* y);
void nuq_spblas_lp64_nuq_cbsrsv(const char* operation, const int32_t* m, const int32_t* lb, const nuq_cfloat* alpha,
                                const char* descriptor, const nuq_cfloat* values, const int32_t* indices, const int32_t* starts,
                                const int32_t* ends, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zbsrsv(const char* operation, const int32_t* m, const int32_t* lb, const nuq_cdouble* alpha,
                                const char* descriptor, const nuq_cdouble* values, const int32_t* indices,
                                const int32_t* starts, const int32_t* ends, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_lp64_nuq_sbsrsm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* lb,
                                const float* alpha, const char* descriptor, const float* values, const int32_t* indices,
                                const int32_t* starts, const int32_t* ends, const float* b, const int32_t* ldb, float* c,
                                const int32_t* ldc);
void nuq_spblas_lp64_nuq_dbsrsm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* lb,
                                const double* alpha, const char* descriptor, const double* values, const int32_t* indices,
                                const int32_t* starts, const int32_t* ends, const double* b, const int32_t* ldb, double* c,
                                const int32_t* ldc);
void nuq_spblas_lp64_nuq_cbsrsm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* lb,
                                const nuq_cfloat* alpha, const char* descriptor, const nuq_cfloat* values,
                                const int32_t* indices, const int32_t* starts, const int32_t* ends, const nuq_cfloat* b,
                                const int32_t* ldb, nuq_cfloat* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_zbsrsm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* lb,
                                const nuq_cdouble* alpha, const char* descriptor, const nuq_cdouble* values,
                                const int32_t* indices, const int32_t* starts, const int32_t* ends, const nuq_cdouble* b,
                                const int32_t* ldb, nuq_cdouble* c, const int32_t* ldc);

/* pointers has m + 1 elements for m block rows and does not grow with lb. A matrix of 12 by 12
   elements with lb = 3 has m = 4 and 5 pointers; passing m = 12 would lead past the end of that
   array. */
void nuq_spblas_lp64_nuq_sbsrgemv(const char* operation, const int32_t* m, const int32_t* lb, const float* values,
                                  const int32_t* pointers, const int32_t* indices, const float* x, float* y);
void nuq_spblas_lp64_nuq_dbsrgemv(const char* operation, const int32_t* m, const int32_t* lb, const double* values,
                                  const int32_t* pointers, const int32_t* indices, const double* x, double* y);
void nuq_spblas_lp64_nuq_cbsrgemv(const char* operation, const int32_t* m, const int32_t* lb, const nuq_cfloat* values,
                                  const int32_t* pointers, const int32_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zbsrgemv(const char* operation, const int32_t* m, const int32_t* lb, const nuq_cdouble* values,
                                  const int32_t* pointers, const int32_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

/* A block off the diagonal stands for its mirror image too, and mirroring also transposes the
   inside of the block. If the block at (0, 1) has the rows (1, 2) and (3, 4), the one implied at
   (1, 0) has the rows (1, 3) and (2, 4). */
void nuq_spblas_lp64_nuq_sbsrsymv(const char* triangle, const int32_t* m, const int32_t* lb, const float* values,
                                  const int32_t* pointers, const int32_t* indices, const float* x, float* y);
void nuq_spblas_lp64_nuq_dbsrsymv(const char* triangle, const int32_t* m, const int32_t* lb, const double* values,
                                  const int32_t* pointers, const int32_t* indices, const double* x, double* y);
void nuq_spblas_lp64_nuq_cbsrsymv(const char* triangle, const int32_t* m, const int32_t* lb, const nuq_cfloat* values,
                                  const int32_t* pointers, const int32_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zbsrsymv(const char* triangle, const int32_t* m, const int32_t* lb, const nuq_cdouble* values,
                                  const int32_t* pointers, const int32_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_lp64_nuq_sbsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const int32_t* lb, const float* values, const int32_t* pointers, const int32_t* indices,
                                  const float* x, float* y);
void nuq_spblas_lp64_nuq_dbsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const int32_t* lb, const double* values, const int32_t* pointers, const int32_t* indices,
                                  const double* x, double* y);
void nuq_spblas_lp64_nuq_cbsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const int32_t* lb, const nuq_cfloat* values, const int32_t* pointers, const int32_t* indices,
                                  const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zbsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const int32_t* lb, const nuq_cdouble* values, const int32_t* pointers, const int32_t* indices,
                                  const nuq_cdouble* x, nuq_cdouble* y);

/* Zero-based block column j covers the element columns from j * lb to j * lb + lb - 1. With lb =
   3, block column 2 covers 6, 7 and 8. A one-based 3 meant for the same block would be read here
   as 9, 10 and 11, so an error of one in the base moves lb columns. */
void nuq_spblas_lp64_nuq_cspblas_sbsrgemv(const char* operation, const int32_t* m, const int32_t* lb, const float* values,
                                          const int32_t* pointers, const int32_t* indices, const float* x, float* y);
void nuq_spblas_lp64_nuq_cspblas_dbsrgemv(const char* operation, const int32_t* m, const int32_t* lb, const double* values,
                                          const int32_t* pointers, const int32_t* indices, const double* x, double* y);
void nuq_spblas_lp64_nuq_cspblas_cbsrgemv(const char* operation, const int32_t* m, const int32_t* lb, const nuq_cfloat* values,
                                          const int32_t* pointers, const int32_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_cspblas_zbsrgemv(const char* operation, const int32_t* m, const int32_t* lb, const nuq_cdouble* values,
                                          const int32_t* pointers, const int32_t* indices, const nuq_cdouble* x,
                                          nuq_cdouble* y);

void nuq_spblas_lp64_nuq_cspblas_sbsrsymv(const char* triangle, const int32_t* m, const int32_t* lb, const float* values,
                                          const int32_t* pointers, const int32_t* indices, const float* x, float* y);
void nuq_spblas_lp64_nuq_cspblas_dbsrsymv(const char* triangle, const int32_t* m, const int32_t* lb, const double* values,
                                          const int32_t* pointers, const int32_t* indices, const double* x, double* y);
void nuq_spblas_lp64_nuq_cspblas_cbsrsymv(const char* triangle, const int32_t* m, const int32_t* lb, const nuq_cfloat* values,
                                          const int32_t* pointers, const int32_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_cspblas_zbsrsymv(const char* triangle, const int32_t* m, const int32_t* lb, const nuq_cdouble* values,
                                          const int32_t* pointers, const int32_t* indices, const nuq_cdouble* x,
                                          nuq_cdouble* y);

void nuq_spblas_lp64_nuq_cspblas_sbsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                          const int32_t* lb, const float* values, const int32_t* pointers,
                                          const int32_t* indices, const float* x, float* y);
void nuq_spblas_lp64_nuq_cspblas_dbsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                          const int32_t* lb, const double* values, const int32_t* pointers,
                                          const int32_t* indices, const double* x, double* y);
void nuq_spblas_lp64_nuq_cspblas_cbsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                          const int32_t* lb, const nuq_cfloat* values, const int32_t* pointers,
                                          const int32_t* indices, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_cspblas_zbsrtrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                          const int32_t* lb, const nuq_cdouble* values, const int32_t* pointers,
                                          const int32_t* indices, const nuq_cdouble* x, nuq_cdouble* y);

/* Diagonals (dia). */
void nuq_spblas_lp64_nuq_sdiamv(const char* operation, const int32_t* m, const int32_t* k, const float* alpha,
                                const char* descriptor, const float* values, const int32_t* ld, const int32_t* distances,
                                const int32_t* diagonals, const float* x, const float* beta, float* y);
/* A diagonal is named by its distance, column minus row: 0 is the main one, positive lies above,
   negative below. distances lists the stored ones, diagonals points at their number, and ld is the
   room each takes in values. A tridiagonal matrix of order 4 has distances -1, 0, 1 and, with ld =
   4, 12 places in values for its 10 elements. */
void nuq_spblas_lp64_nuq_ddiamv(const char* operation, const int32_t* m, const int32_t* k, const double* alpha,
                                const char* descriptor, const double* values, const int32_t* ld, const int32_t* distances,
                                const int32_t* diagonals, const double* x, const double* beta, double* y);
/* On the diagonal at distance d, the element of row i multiplies x[i + d] and adds to y[i], so
   rows where i + d is outside the matrix have no element. For order 4 and d = 1, row 3 drops out;
   for d = -1, row 0 does. values still has places for these, which is why its size follows ld and
   not the element count. */
void nuq_spblas_lp64_nuq_cdiamv(const char* operation, const int32_t* m, const int32_t* k, const nuq_cfloat* alpha,
                                const char* descriptor, const nuq_cfloat* values, const int32_t* ld, const int32_t* distances,
                                const int32_t* diagonals, const nuq_cfloat* x, const nuq_cfloat* beta, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zdiamv(const char* operation, const int32_t* m, const int32_t* k, const nuq_cdouble* alpha,
                                const char* descriptor, const nuq_cdouble* values, const int32_t* ld, const int32_t* distances,
                                const int32_t* diagonals, const nuq_cdouble* x, const nuq_cdouble* beta, nuq_cdouble* y);

void nuq_spblas_lp64_nuq_sdiamm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k, const float* alpha,
                                const char* descriptor, const float* values, const int32_t* ld, const int32_t* distances,
                                const int32_t* diagonals, const float* b, const int32_t* ldb, const float* beta, float* c,
                                const int32_t* ldc);
void nuq_spblas_lp64_nuq_ddiamm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k,
                                const double* alpha, const char* descriptor, const double* values, const int32_t* ld,
                                const int32_t* distances, const int32_t* diagonals, const double* b, const int32_t* ldb,
                                const double* beta, double* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_cdiamm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k,
                                const nuq_cfloat* alpha, const char* descriptor, const nuq_cfloat* values, const int32_t* ld,
                                const int32_t* distances, const int32_t* diagonals, const nuq_cfloat* b, const int32_t* ldb,
                                const nuq_cfloat* beta, nuq_cfloat* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_zdiamm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k,
                                const nuq_cdouble* alpha, const char* descriptor, const nuq_cdouble* values, const int32_t* ld,
                                const int32_t* distances, const int32_t* diagonals, const nuq_cdouble* b, const int32_t* ldb,
                                const nuq_cdouble* beta, nuq_cdouble* c, const int32_t* ldc);

/* A triangular matrix has distances of one sign besides 0: a lower one uses negative distances.
   With distances 0 and -2, unknown i depends on unknown i - 2 alone, so for order 5 there are two
   separate chains, 0, 2, 4 and 1, 3. */
void nuq_spblas_lp64_nuq_sdiasv(const char* operation, const int32_t* m, const float* alpha, const char* descriptor,
                                const float* values, const int32_t* ld, const int32_t* distances, const int32_t* diagonals,
                                const float* x, float* y);
void nuq_spblas_lp64_nuq_ddiasv(const char* operation, const int32_t* m, const double* alpha, const char* descriptor,
                                const double* values, const int32_t* ld, const int32_t* distances, const int32_t* diagonals,
                                const double* x, double* y);
void nuq_spblas_lp64_nuq_cdiasv(const char* operation, const int32_t* m, const nuq_cfloat* alpha, const char* descriptor,
                                const nuq_cfloat* values, const int32_t* ld, const int32_t* distances, const int32_t* diagonals,
                                const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zdiasv(const char* operation, const int32_t* m, const nuq_cdouble* alpha, const char* descriptor,
                                const nuq_cdouble* values, const int32_t* ld, const int32_t* distances,
                                const int32_t* diagonals, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_lp64_nuq_sdiasm(const char* operation, const int32_t* m, const int32_t* n, const float* alpha,
                                const char* descriptor, const float* values, const int32_t* ld, const int32_t* distances,
                                const int32_t* diagonals, const float* b, const int32_t* ldb, float* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_ddiasm(const char* operation, const int32_t* m, const int32_t* n, const double* alpha,
                                const char* descriptor, const double* values, const int32_t* ld, const int32_t* distances,
                                const int32_t* diagonals, const double* b, const int32_t* ldb, double* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_cdiasm(const char* operation, const int32_t* m, const int32_t* n, const nuq_cfloat* alpha,
                                const char* descriptor, const nuq_cfloat* values, const int32_t* ld, const int32_t* distances,
                                const int32_t* diagonals, const nuq_cfloat* b, const int32_t* ldb, nuq_cfloat* c,
                                const int32_t* ldc);
void nuq_spblas_lp64_nuq_zdiasm(const char* operation, const int32_t* m, const int32_t* n, const nuq_cdouble* alpha,
                                const char* descriptor, const nuq_cdouble* values, const int32_t* ld, const int32_t* distances,
                                const int32_t* diagonals, const nuq_cdouble* b, const int32_t* ldb, nuq_cdouble* c,
                                const int32_t* ldc);

/* The matrix is m by m, so a useful distance lies between -(m - 1) and m - 1, and the diagonal at
   distance d has m minus the absolute value of d elements. For m = 4 and d = 3 that is the one
   corner element at (0, 3). */
void nuq_spblas_lp64_nuq_sdiagemv(const char* operation, const int32_t* m, const float* values, const int32_t* ld,
                                  const int32_t* distances, const int32_t* diagonals, const float* x, float* y);
void nuq_spblas_lp64_nuq_ddiagemv(const char* operation, const int32_t* m, const double* values, const int32_t* ld,
                                  const int32_t* distances, const int32_t* diagonals, const double* x, double* y);
void nuq_spblas_lp64_nuq_cdiagemv(const char* operation, const int32_t* m, const nuq_cfloat* values, const int32_t* ld,
                                  const int32_t* distances, const int32_t* diagonals, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zdiagemv(const char* operation, const int32_t* m, const nuq_cdouble* values, const int32_t* ld,
                                  const int32_t* distances, const int32_t* diagonals, const nuq_cdouble* x, nuq_cdouble* y);

/* Distances of one sign are enough, since each stands for its opposite too. At distance 2 the
   element (i, i + 2) is used in row i with x[i + 2] and in row i + 2 with x[i]. Distance 0 is not
   mirrored, or the main diagonal would count twice. A tridiagonal symmetric matrix is thus given
   with two diagonals, not three. */
void nuq_spblas_lp64_nuq_sdiasymv(const char* triangle, const int32_t* m, const float* values, const int32_t* ld,
                                  const int32_t* distances, const int32_t* diagonals, const float* x, float* y);
void nuq_spblas_lp64_nuq_ddiasymv(const char* triangle, const int32_t* m, const double* values, const int32_t* ld,
                                  const int32_t* distances, const int32_t* diagonals, const double* x, double* y);
void nuq_spblas_lp64_nuq_cdiasymv(const char* triangle, const int32_t* m, const nuq_cfloat* values, const int32_t* ld,
                                  const int32_t* distances, const int32_t* diagonals, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zdiasymv(const char* triangle, const int32_t* m, const nuq_cdouble* values, const int32_t* ld,
                                  const int32_t* distances, const int32_t* diagonals, const nuq_cdouble* x, nuq_cdouble* y);

/* A distance is the difference of a column and a row, so it is the same whether these are counted
   from zero or from one. The dia routines have no cspblas twins, and converting the index base of
   a program leaves the distances array as it is. */
void nuq_spblas_lp64_nuq_sdiatrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const float* values, const int32_t* ld, const int32_t* distances, const int32_t* diagonals,
                                  const float* x, float* y);
void nuq_spblas_lp64_nuq_ddiatrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const double* values, const int32_t* ld, const int32_t* distances, const int32_t* diagonals,
                                  const double* x, double* y);
void nuq_spblas_lp64_nuq_cdiatrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const nuq_cfloat* values, const int32_t* ld, const int32_t* distances,
                                  const int32_t* diagonals, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zdiatrsv(const char* triangle, const char* operation, const char* diagonal, const int32_t* m,
                                  const nuq_cdouble* values, const int32_t* ld, const int32_t* distances,
                                  const int32_t* diagonals, const nuq_cdouble* x, nuq_cdouble* y);

/* Skylines (sky). */
void nuq_spblas_lp64_nuq_sskymv(const char* operation, const int32_t* m, const int32_t* k, const float* alpha,
                                const char* descriptor, const float* values, const int32_t* pointers, const float* x,
                                const float* beta, float* y);
/* For a lower triangle, skyline storage keeps each row from its first nonzero element through the
   diagonal, with the zeros in between. The rows (1), (0, 2) and (5, 0, 6) are values 1, 2, 5, 0, 6
   with zero-based pointers 0, 1, 2, 5. An upper triangle is kept by columns in the same way, each
   ending on the diagonal. */
void nuq_spblas_lp64_nuq_dskymv(const char* operation, const int32_t* m, const int32_t* k, const double* alpha,
                                const char* descriptor, const double* values, const int32_t* pointers, const double* x,
                                const double* beta, double* y);
/* No index array is needed, because the length of a lower row gives its columns: row i ends on the
   diagonal and so starts at column i + 1 minus its length. With pointers 0, 1, 2, 5, row 2 has 3
   elements and starts at column 0, while row 1 has one and starts at column 1. Leaving out an
   inner zero would shift the elements before it. */
void nuq_spblas_lp64_nuq_cskymv(const char* operation, const int32_t* m, const int32_t* k, const nuq_cfloat* alpha,
                                const char* descriptor, const nuq_cfloat* values, const int32_t* pointers, const nuq_cfloat* x,
                                const nuq_cfloat* beta, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zskymv(const char* operation, const int32_t* m, const int32_t* k, const nuq_cdouble* alpha,
                                const char* descriptor, const nuq_cdouble* values, const int32_t* pointers,
                                const nuq_cdouble* x, const nuq_cdouble* beta, nuq_cdouble* y);

/* The arrays look the same for a triangular matrix and for the stored half of a symmetric one, and
   no letter argument tells them apart, so descriptor has to. For a 5 stored at (2, 0) it decides
   whether row 0 of c also receives 5 times row 2 of b. */
void nuq_spblas_lp64_nuq_sskymm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k, const float* alpha,
                                const char* descriptor, const float* values, const int32_t* pointers, const float* b,
                                const int32_t* ldb, const float* beta, float* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_dskymm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k,
                                const double* alpha, const char* descriptor, const double* values, const int32_t* pointers,
                                const double* b, const int32_t* ldb, const double* beta, double* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_cskymm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k,
                                const nuq_cfloat* alpha, const char* descriptor, const nuq_cfloat* values,
                                const int32_t* pointers, const nuq_cfloat* b, const int32_t* ldb, const nuq_cfloat* beta,
                                nuq_cfloat* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_zskymm(const char* operation, const int32_t* m, const int32_t* n, const int32_t* k,
                                const nuq_cdouble* alpha, const char* descriptor, const nuq_cdouble* values,
                                const int32_t* pointers, const nuq_cdouble* b, const int32_t* ldb, const nuq_cdouble* beta,
                                nuq_cdouble* c, const int32_t* ldc);

/* Each row's elements line up with consecutive unknowns, the last one being the divisor. With the
   rows (1), (0, 2) and (5, 0, 6), alpha 1 and x = (1, 4, 11), y is 1, then 4 / 2 = 2, then (11 - 5
   * 1 - 0 * 2) / 6 = 1. */
void nuq_spblas_lp64_nuq_sskysv(const char* operation, const int32_t* m, const float* alpha, const char* descriptor,
                                const float* values, const int32_t* pointers, const float* x, float* y);
void nuq_spblas_lp64_nuq_dskysv(const char* operation, const int32_t* m, const double* alpha, const char* descriptor,
                                const double* values, const int32_t* pointers, const double* x, double* y);
void nuq_spblas_lp64_nuq_cskysv(const char* operation, const int32_t* m, const nuq_cfloat* alpha, const char* descriptor,
                                const nuq_cfloat* values, const int32_t* pointers, const nuq_cfloat* x, nuq_cfloat* y);
void nuq_spblas_lp64_nuq_zskysv(const char* operation, const int32_t* m, const nuq_cdouble* alpha, const char* descriptor,
                                const nuq_cdouble* values, const int32_t* pointers, const nuq_cdouble* x, nuq_cdouble* y);

void nuq_spblas_lp64_nuq_sskysm(const char* operation, const int32_t* m, const int32_t* n, const float* alpha,
                                const char* descriptor, const float* values, const int32_t* pointers, const float* b,
                                const int32_t* ldb, float* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_dskysm(const char* operation, const int32_t* m, const int32_t* n, const double* alpha,
                                const char* descriptor, const double* values, const int32_t* pointers, const double* b,
                                const int32_t* ldb, double* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_cskysm(const char* operation, const int32_t* m, const int32_t* n, const nuq_cfloat* alpha,
                                const char* descriptor, const nuq_cfloat* values, const int32_t* pointers, const nuq_cfloat* b,
                                const int32_t* ldb, nuq_cfloat* c, const int32_t* ldc);
void nuq_spblas_lp64_nuq_zskysm(const char* operation, const int32_t* m, const int32_t* n, const nuq_cdouble* alpha,
                                const char* descriptor, const nuq_cdouble* values, const int32_t* pointers,
                                const nuq_cdouble* b, const int32_t* ldb, nuq_cdouble* c, const int32_t* ldc);

/* Converters. */
void nuq_spblas_lp64_nuq_scsrcoo(const int32_t* job, const int32_t* m, float* a, int32_t* ja, int32_t* ia, int32_t* nonzeros,
                                 float* values, int32_t* rows, int32_t* columns, int32_t* status);
/* Both matrix forms are writable because the conversion can go either way, and job selects the
   direction. a, ja and ia are the csr side, values, rows and columns the coo side. In the csr
   triple the column numbers, ja, come before the row pointers, ia, the reverse of the order in
   csrgemv. */
void nuq_spblas_lp64_nuq_dcsrcoo(const int32_t* job, const int32_t* m, double* a, int32_t* ja, int32_t* ia, int32_t* nonzeros,
                                 double* values, int32_t* rows, int32_t* columns, int32_t* status);
/* nonzeros is not const, since the count is a result in one direction and an input in the other.
   From csr it follows from the pointers as ia[m] minus ia[0], so pointers 0, 1, 3 give 3; from coo
   it has to be set, as it alone tells how many entries to read. */
void nuq_spblas_lp64_nuq_ccsrcoo(const int32_t* job, const int32_t* m, nuq_cfloat* a, int32_t* ja, int32_t* ia,
                                 int32_t* nonzeros, nuq_cfloat* values, int32_t* rows, int32_t* columns, int32_t* status);
/* The converter returns void, so status is its one report of how it went. Read it before using the
   arrays the call has written. */
void nuq_spblas_lp64_nuq_zcsrcoo(const int32_t* job, const int32_t* m, nuq_cdouble* a, int32_t* ja, int32_t* ia,
                                 int32_t* nonzeros, nuq_cdouble* values, int32_t* rows, int32_t* columns, int32_t* status);

/* Regroups the entries from rows to columns or back. m is the one dimension passed, so the matrix
   is square and both pointer arrays have m + 1 elements. The zero-based csr arrays 1, 2, 3 with
   columns 0, 0, 1 and pointers 0, 1, 3 become values 1, 2, 3, rows 0, 1, 1 and pointers 0, 2, 3. */
void nuq_spblas_lp64_nuq_scsrcsc(const int32_t* job, const int32_t* m, float* a, int32_t* ja, int32_t* ia, float* values,
                                 int32_t* rows, int32_t* pointers, int32_t* status);
void nuq_spblas_lp64_nuq_dcsrcsc(const int32_t* job, const int32_t* m, double* a, int32_t* ja, int32_t* ia, double* values,
                                 int32_t* rows, int32_t* pointers, int32_t* status);
void nuq_spblas_lp64_nuq_ccsrcsc(const int32_t* job, const int32_t* m, nuq_cfloat* a, int32_t* ja, int32_t* ia,
                                 nuq_cfloat* values, int32_t* rows, int32_t* pointers, int32_t* status);
void nuq_spblas_lp64_nuq_zcsrcsc(const int32_t* job, const int32_t* m, nuq_cdouble* a, int32_t* ja, int32_t* ia,
                                 nuq_cdouble* values, int32_t* rows, int32_t* pointers, int32_t* status);

/* lb is the block edge and stride the spacing of the blocks in values. A block has lb * lb
   elements, so with lb = 3 a stride below 9 could not hold one. The bsr calculation routines take
   lb but no stride, so values meant for them need their blocks packed exactly lb * lb apart. */
void nuq_spblas_lp64_nuq_scsrbsr(const int32_t* job, const int32_t* m, const int32_t* lb, const int32_t* stride, float* a,
                                 int32_t* ja, int32_t* ia, float* values, int32_t* columns, int32_t* pointers, int32_t* status);
void nuq_spblas_lp64_nuq_dcsrbsr(const int32_t* job, const int32_t* m, const int32_t* lb, const int32_t* stride, double* a,
                                 int32_t* ja, int32_t* ia, double* values, int32_t* columns, int32_t* pointers,
                                 int32_t* status);
/* The bsr side can need more values than the csr side, because a block is kept whole as soon as
   one of its elements is nonzero. With lb = 2, the 4 entries of a diagonal matrix of order 4 fill
   2 blocks, or 8 values; 4 entries in 4 different blocks would take 16. */
void nuq_spblas_lp64_nuq_ccsrbsr(const int32_t* job, const int32_t* m, const int32_t* lb, const int32_t* stride, nuq_cfloat* a,
                                 int32_t* ja, int32_t* ia, nuq_cfloat* values, int32_t* columns, int32_t* pointers,
                                 int32_t* status);
void nuq_spblas_lp64_nuq_zcsrbsr(const int32_t* job, const int32_t* m, const int32_t* lb, const int32_t* stride, nuq_cdouble* a,
                                 int32_t* ja, int32_t* ia, nuq_cdouble* values, int32_t* columns, int32_t* pointers,
                                 int32_t* status);

/* Entries on the diagonals in distances belong in values, and the rest_ arrays form a second csr
   matrix for those on other diagonals. The source is the sum of the two parts, so ignoring the
   rest loses elements unless all occupied diagonals were chosen. values needs ld places for each
   diagonal. */
void nuq_spblas_lp64_nuq_scsrdia(const int32_t* job, const int32_t* m, float* a, int32_t* ja, int32_t* ia, float* values,
                                 const int32_t* ld, int32_t* distances, int32_t* diagonals, float* rest_a, int32_t* rest_ja,
                                 int32_t* rest_ia, int32_t* status);
/* Take entries at (0, 0), (1, 1), (2, 2) and (0, 2), with distance 0 alone chosen: three go to the
   diagonal form and the fourth is left for the rest. A product with the whole matrix is then diamv
   followed by csrmv on the rest with beta 1, so that the first result is kept. */
void nuq_spblas_lp64_nuq_dcsrdia(const int32_t* job, const int32_t* m, double* a, int32_t* ja, int32_t* ia, double* values,
                                 const int32_t* ld, int32_t* distances, int32_t* diagonals, double* rest_a, int32_t* rest_ja,
                                 int32_t* rest_ia, int32_t* status);
void nuq_spblas_lp64_nuq_ccsrdia(const int32_t* job, const int32_t* m, nuq_cfloat* a, int32_t* ja, int32_t* ia,
                                 nuq_cfloat* values, const int32_t* ld, int32_t* distances, int32_t* diagonals,
                                 nuq_cfloat* rest_a, int32_t* rest_ja, int32_t* rest_ia, int32_t* status);
void nuq_spblas_lp64_nuq_zcsrdia(const int32_t* job, const int32_t* m, nuq_cdouble* a, int32_t* ja, int32_t* ia,
                                 nuq_cdouble* values, const int32_t* ld, int32_t* distances, int32_t* diagonals,
                                 nuq_cdouble* rest_a, int32_t* rest_ja, int32_t* rest_ia, int32_t* status);

/* The width of a lower skyline row is its number minus the column of its first entry, plus 1: row
   4 starting in column 1 takes 4 places, however few are nonzero. One far entry can thus widen a
   row greatly. No argument states the size of values, so the room needed is found by adding up
   these widths. */
void nuq_spblas_lp64_nuq_scsrsky(const int32_t* job, const int32_t* m, float* a, int32_t* ja, int32_t* ia, float* values,
                                 int32_t* pointers, int32_t* status);
void nuq_spblas_lp64_nuq_dcsrsky(const int32_t* job, const int32_t* m, double* a, int32_t* ja, int32_t* ia, double* values,
                                 int32_t* pointers, int32_t* status);
void nuq_spblas_lp64_nuq_ccsrsky(const int32_t* job, const int32_t* m, nuq_cfloat* a, int32_t* ja, int32_t* ia,
                                 nuq_cfloat* values, int32_t* pointers, int32_t* status);
void nuq_spblas_lp64_nuq_zcsrsky(const int32_t* job, const int32_t* m, nuq_cdouble* a, int32_t* ja, int32_t* ia,
                                 nuq_cdouble* values, int32_t* pointers, int32_t* status);

/* Of the converters, this is the one with both m and n, so the matrix need not be square. The
   dense side comes first and the csr side follows it, again as a, ja, ia. ia needs m + 1 elements,
   while a and ja need one for each nonzero element of dense. */
void nuq_spblas_lp64_nuq_sdnscsr(const int32_t* job, const int32_t* m, const int32_t* n, float* dense, const int32_t* ld,
                                 float* a, int32_t* ja, int32_t* ia, int32_t* status);
/* ld is the spacing of lines in the dense array. Counted from zero, element (1, 2) is at 1 + 2 *
   ld if columns are contiguous and at ld + 2 if rows are; for ld = 10 that is 21 or 12. Mistaking
   one for the other can yield a scrambled matrix without any error. */
void nuq_spblas_lp64_nuq_ddnscsr(const int32_t* job, const int32_t* m, const int32_t* n, double* dense, const int32_t* ld,
                                 double* a, int32_t* ja, int32_t* ia, int32_t* status);
void nuq_spblas_lp64_nuq_cdnscsr(const int32_t* job, const int32_t* m, const int32_t* n, nuq_cfloat* dense, const int32_t* ld,
                                 nuq_cfloat* a, int32_t* ja, int32_t* ia, int32_t* status);
void nuq_spblas_lp64_nuq_zdnscsr(const int32_t* job, const int32_t* m, const int32_t* n, nuq_cdouble* dense, const int32_t* ld,
                                 nuq_cdouble* a, int32_t* ja, int32_t* ia, int32_t* status);

/* Pairs with NUQ_FUNCTIONS_BEGIN, so new declarations belong above this line. */
NUQ_FUNCTIONS_END

#endif
