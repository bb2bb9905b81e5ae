/* Sparse matrices behind handles: made once over the caller's arrays, prepared for the calls to come, used many times.
 *
 *   nuq_sparse_descriptor general = {NUQ_SPARSE_GENERAL, 0, 0};
 *   nuq_sparse_matrix_i8* a;
 *   nuq_sparse_d_create_csr_i8(&a, 0, rows, columns, starts, starts + 1, indices, values);
 *   nuq_sparse_set_mv_hint_i8(a, NUQ_SPARSE_AS_IS, general, 1000);   // this line and the next may be left out
 *   nuq_sparse_optimize_i8(a);
 *   nuq_sparse_d_mv_i8(NUQ_SPARSE_AS_IS, 1.0, a, general, x, 0.0, y);
 *   nuq_sparse_destroy_i8(a);
 *
 * The letter tells the element type (s, d, c, z), the ending the width of all sizes and indices: 64 bits here, 32 bits in the
 * same functions with _i4, which sparse_i4.h declares. Every function answers with a status. One handle may be read by several
 * threads; whoever changes it must be alone with it. */
#ifndef NUQ_SPARSE_H
#define NUQ_SPARSE_H

#include <nuq/export.h>
#include <nuq/types.h>

#include <stdint.h>

#ifdef __cplusplus
namespace nuq {
template <class I>
struct sparse_matrix_handle;
}
typedef nuq::sparse_matrix_handle<int32_t> nuq_sparse_matrix_i4;
typedef nuq::sparse_matrix_handle<int64_t> nuq_sparse_matrix_i8;
#else
typedef struct nuq_sparse_matrix_i4 nuq_sparse_matrix_i4;
typedef struct nuq_sparse_matrix_i8 nuq_sparse_matrix_i8;
#endif

/* Statuses. */
enum {
  NUQ_SPARSE_SUCCESS = 0,
  NUQ_SPARSE_MISSING = 1, /* a pointer that the call needs is null */
  NUQ_SPARSE_NO_MEMORY = 2,
  NUQ_SPARSE_INVALID = 3,      /* a size, an index or a code */
  NUQ_SPARSE_INTERNAL = 5,     /* the handle lacks data that it should have, or a number doesn't fit the index width */
  NUQ_SPARSE_NOT_SUPPORTED = 6 /* not for this storage format, or not in this combination */
};

/* Operations: A, its transpose, its conjugate transpose. */
enum { NUQ_SPARSE_AS_IS = 10, NUQ_SPARSE_TRANSPOSED = 11, NUQ_SPARSE_CONJUGATED = 12 };

/* How the stored entries are read. All types but the general one use only one triangle or the diagonal. */
enum {
  NUQ_SPARSE_GENERAL = 20,
  NUQ_SPARSE_SYMMETRIC = 21,
  NUQ_SPARSE_HERMITIAN = 22,
  NUQ_SPARSE_TRIANGULAR = 23,
  NUQ_SPARSE_DIAGONAL = 24,
  NUQ_SPARSE_BLOCK_TRIANGULAR = 25,
  NUQ_SPARSE_BLOCK_DIAGONAL = 26
};
enum { NUQ_SPARSE_LOWER = 40, NUQ_SPARSE_UPPER = 41, NUQ_SPARSE_FULL = 42 };
enum { NUQ_SPARSE_NON_UNIT = 50, NUQ_SPARSE_UNIT = 51 }; /* unit: ones stand on the diagonal, whatever is stored there */
typedef struct nuq_sparse_descriptor {
  int type, fill, diagonal; /* a general matrix has no use for the last two, but sp2m and sp2md want NUQ_SPARSE_NON_UNIT */
} nuq_sparse_descriptor;

/* Layouts of dense matrices, and of the elements inside a block. */
enum { NUQ_SPARSE_ROW_MAJOR = 101, NUQ_SPARSE_COLUMN_MAJOR = 102 };

/* How much of a sparse result a call makes. A later call takes the handle of an earlier one and makes the rest: after the whole
 * pattern that is the values alone, which may be made again whenever the operands' values have changed. */
enum {
  NUQ_SPARSE_WHOLE = 90,
  NUQ_SPARSE_ROW_POINTER = 91,
  NUQ_SPARSE_REST = 92,
  NUQ_SPARSE_WHOLE_PATTERN = 93, /* no values */
  NUQ_SPARSE_REST_OF_PATTERN = 94
};

/* May `optimize` keep further copies of the matrix? */
enum { NUQ_SPARSE_MEMORY_NONE = 80, NUQ_SPARSE_MEMORY_AGGRESSIVE = 81 };

NUQ_FUNCTIONS_BEGIN

/* Life. The handle refers to the arrays, which must outlive it and are never released or reordered, except by `order`.
 *   base: 0 or 1, for starts, ends and indices alike. Nobody checks that indices fit the matrix
 *   starts, ends: line i holds the entries from starts[i] up to ends[i]; `starts + 1` serves for lines without gaps, if starts
 *     never fall
 *   values: null for a matrix that has only a pattern
 * Lines are rows (csr), columns (csc) or rows of square blocks (bsr, whose sizes count blocks). `export` hands out the arrays
 * as they lie, from a handle of the same format. */
int nuq_sparse_s_create_coo_i8(nuq_sparse_matrix_i8** created, int base, int64_t rows, int64_t columns, int64_t nonzeros,
                               int64_t* row_indices, int64_t* column_indices, float* values);
int nuq_sparse_d_create_coo_i8(nuq_sparse_matrix_i8** created, int base, int64_t rows, int64_t columns, int64_t nonzeros,
                               int64_t* row_indices, int64_t* column_indices, double* values);
int nuq_sparse_c_create_coo_i8(nuq_sparse_matrix_i8** created, int base, int64_t rows, int64_t columns, int64_t nonzeros,
                               int64_t* row_indices, int64_t* column_indices, nuq_cfloat* values);
int nuq_sparse_z_create_coo_i8(nuq_sparse_matrix_i8** created, int base, int64_t rows, int64_t columns, int64_t nonzeros,
                               int64_t* row_indices, int64_t* column_indices, nuq_cdouble* values);

int nuq_sparse_s_create_csr_i8(nuq_sparse_matrix_i8** created, int base, int64_t rows, int64_t columns, int64_t* starts,
                               int64_t* ends, int64_t* indices, float* values);
int nuq_sparse_d_create_csr_i8(nuq_sparse_matrix_i8** created, int base, int64_t rows, int64_t columns, int64_t* starts,
                               int64_t* ends, int64_t* indices, double* values);
int nuq_sparse_c_create_csr_i8(nuq_sparse_matrix_i8** created, int base, int64_t rows, int64_t columns, int64_t* starts,
                               int64_t* ends, int64_t* indices, nuq_cfloat* values);
int nuq_sparse_z_create_csr_i8(nuq_sparse_matrix_i8** created, int base, int64_t rows, int64_t columns, int64_t* starts,
                               int64_t* ends, int64_t* indices, nuq_cdouble* values);

int nuq_sparse_s_create_csc_i8(nuq_sparse_matrix_i8** created, int base, int64_t rows, int64_t columns, int64_t* starts,
                               int64_t* ends, int64_t* indices, float* values);
int nuq_sparse_d_create_csc_i8(nuq_sparse_matrix_i8** created, int base, int64_t rows, int64_t columns, int64_t* starts,
                               int64_t* ends, int64_t* indices, double* values);
int nuq_sparse_c_create_csc_i8(nuq_sparse_matrix_i8** created, int base, int64_t rows, int64_t columns, int64_t* starts,
                               int64_t* ends, int64_t* indices, nuq_cfloat* values);
int nuq_sparse_z_create_csc_i8(nuq_sparse_matrix_i8** created, int base, int64_t rows, int64_t columns, int64_t* starts,
                               int64_t* ends, int64_t* indices, nuq_cdouble* values);

int nuq_sparse_s_create_bsr_i8(nuq_sparse_matrix_i8** created, int base, int block_layout, int64_t block_rows,
                               int64_t block_columns, int64_t block_size, int64_t* starts, int64_t* ends, int64_t* columns,
                               float* values);
int nuq_sparse_d_create_bsr_i8(nuq_sparse_matrix_i8** created, int base, int block_layout, int64_t block_rows,
                               int64_t block_columns, int64_t block_size, int64_t* starts, int64_t* ends, int64_t* columns,
                               double* values);
int nuq_sparse_c_create_bsr_i8(nuq_sparse_matrix_i8** created, int base, int block_layout, int64_t block_rows,
                               int64_t block_columns, int64_t block_size, int64_t* starts, int64_t* ends, int64_t* columns,
                               nuq_cfloat* values);
int nuq_sparse_z_create_bsr_i8(nuq_sparse_matrix_i8** created, int base, int block_layout, int64_t block_rows,
                               int64_t block_columns, int64_t block_size, int64_t* starts, int64_t* ends, int64_t* columns,
                               nuq_cdouble* values);

int nuq_sparse_s_export_csr_i8(const nuq_sparse_matrix_i8* matrix, int* base, int64_t* rows, int64_t* columns, int64_t** starts,
                               int64_t** ends, int64_t** indices, float** values);
int nuq_sparse_d_export_csr_i8(const nuq_sparse_matrix_i8* matrix, int* base, int64_t* rows, int64_t* columns, int64_t** starts,
                               int64_t** ends, int64_t** indices, double** values);
int nuq_sparse_c_export_csr_i8(const nuq_sparse_matrix_i8* matrix, int* base, int64_t* rows, int64_t* columns, int64_t** starts,
                               int64_t** ends, int64_t** indices, nuq_cfloat** values);
int nuq_sparse_z_export_csr_i8(const nuq_sparse_matrix_i8* matrix, int* base, int64_t* rows, int64_t* columns, int64_t** starts,
                               int64_t** ends, int64_t** indices, nuq_cdouble** values);

int nuq_sparse_s_export_csc_i8(const nuq_sparse_matrix_i8* matrix, int* base, int64_t* rows, int64_t* columns, int64_t** starts,
                               int64_t** ends, int64_t** indices, float** values);
int nuq_sparse_d_export_csc_i8(const nuq_sparse_matrix_i8* matrix, int* base, int64_t* rows, int64_t* columns, int64_t** starts,
                               int64_t** ends, int64_t** indices, double** values);
int nuq_sparse_c_export_csc_i8(const nuq_sparse_matrix_i8* matrix, int* base, int64_t* rows, int64_t* columns, int64_t** starts,
                               int64_t** ends, int64_t** indices, nuq_cfloat** values);
int nuq_sparse_z_export_csc_i8(const nuq_sparse_matrix_i8* matrix, int* base, int64_t* rows, int64_t* columns, int64_t** starts,
                               int64_t** ends, int64_t** indices, nuq_cdouble** values);

int nuq_sparse_s_export_bsr_i8(const nuq_sparse_matrix_i8* matrix, int* base, int* block_layout, int64_t* block_rows,
                               int64_t* block_columns, int64_t* block_size, int64_t** starts, int64_t** ends, int64_t** columns,
                               float** values);
int nuq_sparse_d_export_bsr_i8(const nuq_sparse_matrix_i8* matrix, int* base, int* block_layout, int64_t* block_rows,
                               int64_t* block_columns, int64_t* block_size, int64_t** starts, int64_t** ends, int64_t** columns,
                               double** values);
int nuq_sparse_c_export_bsr_i8(const nuq_sparse_matrix_i8* matrix, int* base, int* block_layout, int64_t* block_rows,
                               int64_t* block_columns, int64_t* block_size, int64_t** starts, int64_t** ends, int64_t** columns,
                               nuq_cfloat** values);
int nuq_sparse_z_export_bsr_i8(const nuq_sparse_matrix_i8* matrix, int* base, int* block_layout, int64_t* block_rows,
                               int64_t* block_columns, int64_t* block_size, int64_t** starts, int64_t** ends, int64_t** columns,
                               nuq_cdouble** values);

/* `copy` makes a handle with arrays of its own. `destroy` takes null too. `order` sorts each line by index, in the caller's
 * arrays if the handle stands on them. */
int nuq_sparse_copy_i8(const nuq_sparse_matrix_i8* source, nuq_sparse_descriptor descriptor, nuq_sparse_matrix_i8** created);
int nuq_sparse_destroy_i8(nuq_sparse_matrix_i8* matrix);
int nuq_sparse_order_i8(nuq_sparse_matrix_i8* matrix);

/* New handles with arrays of their own that hold the matrix, or its transpose, in another format. Repeated entries of a place
 * are added up in blocks; sizes are rounded up to whole blocks. */
int nuq_sparse_convert_csr_i8(const nuq_sparse_matrix_i8* source, int operation, nuq_sparse_matrix_i8** created);

int nuq_sparse_convert_bsr_i8(const nuq_sparse_matrix_i8* source, int64_t block_size, int block_layout, int operation,
                              nuq_sparse_matrix_i8** created);

/* New values for entries that are stored already, counted in the handle's base; if one isn't there, nothing changes. What
 * `optimize` has prepared is dropped, and calls take their usual way until it is called again. Whoever writes into his arrays
 * himself must call `update_values` with a count of 0 afterwards: products would go on with old numbers otherwise. */
int nuq_sparse_s_set_value_i8(nuq_sparse_matrix_i8* matrix, int64_t row, int64_t column, float value);
int nuq_sparse_d_set_value_i8(nuq_sparse_matrix_i8* matrix, int64_t row, int64_t column, double value);
int nuq_sparse_c_set_value_i8(nuq_sparse_matrix_i8* matrix, int64_t row, int64_t column, nuq_cfloat value);
int nuq_sparse_z_set_value_i8(nuq_sparse_matrix_i8* matrix, int64_t row, int64_t column, nuq_cdouble value);

int nuq_sparse_s_update_values_i8(nuq_sparse_matrix_i8* matrix, int64_t count, const int64_t* rows, const int64_t* columns,
                                  const float* values);
int nuq_sparse_d_update_values_i8(nuq_sparse_matrix_i8* matrix, int64_t count, const int64_t* rows, const int64_t* columns,
                                  const double* values);
int nuq_sparse_c_update_values_i8(nuq_sparse_matrix_i8* matrix, int64_t count, const int64_t* rows, const int64_t* columns,
                                  const nuq_cfloat* values);
int nuq_sparse_z_update_values_i8(nuq_sparse_matrix_i8* matrix, int64_t count, const int64_t* rows, const int64_t* columns,
                                  const nuq_cdouble* values);

/* Products. The descriptor says which matrix A the stored entries mean.
 *   mv:    y := alpha * op(A) * x + beta * y
 *   dotmv: the same, and *dot: the sum of conjugate(x) * y over the new y, which may not be longer than x
 *   mm:    C := alpha * op(A) * B + beta * C for dense matrices of one layout with `columns` columns
 * The result is only read where beta isn't 0, and stays as it was after any status but 0. */
int nuq_sparse_s_mv_i8(int operation, float alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                       const float* x, float beta, float* y);
int nuq_sparse_d_mv_i8(int operation, double alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                       const double* x, double beta, double* y);
int nuq_sparse_c_mv_i8(int operation, nuq_cfloat alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                       const nuq_cfloat* x, nuq_cfloat beta, nuq_cfloat* y);
int nuq_sparse_z_mv_i8(int operation, nuq_cdouble alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                       const nuq_cdouble* x, nuq_cdouble beta, nuq_cdouble* y);

int nuq_sparse_s_dotmv_i8(int operation, float alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                          const float* x, float beta, float* y, float* dot);
int nuq_sparse_d_dotmv_i8(int operation, double alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                          const double* x, double beta, double* y, double* dot);
int nuq_sparse_c_dotmv_i8(int operation, nuq_cfloat alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                          const nuq_cfloat* x, nuq_cfloat beta, nuq_cfloat* y, nuq_cfloat* dot);
int nuq_sparse_z_dotmv_i8(int operation, nuq_cdouble alpha, const nuq_sparse_matrix_i8* matrix,
                          nuq_sparse_descriptor descriptor, const nuq_cdouble* x, nuq_cdouble beta, nuq_cdouble* y,
                          nuq_cdouble* dot);

int nuq_sparse_s_mm_i8(int operation, float alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                       int layout, const float* b, int64_t columns, int64_t ldb, float beta, float* c, int64_t ldc);
int nuq_sparse_d_mm_i8(int operation, double alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                       int layout, const double* b, int64_t columns, int64_t ldb, double beta, double* c, int64_t ldc);
int nuq_sparse_c_mm_i8(int operation, nuq_cfloat alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                       int layout, const nuq_cfloat* b, int64_t columns, int64_t ldb, nuq_cfloat beta, nuq_cfloat* c,
                       int64_t ldc);
int nuq_sparse_z_mm_i8(int operation, nuq_cdouble alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                       int layout, const nuq_cdouble* b, int64_t columns, int64_t ldb, nuq_cdouble beta, nuq_cdouble* c,
                       int64_t ldc);

/* Triangular solves, where T is the triangle, diagonal or block diagonal of a square matrix that the descriptor names.
 *   trsv:  y := alpha * inverse(op(T)) * x
 *   trsm:  Y := alpha * inverse(op(T)) * X, for dense matrices of one layout with `columns` columns
 * For symmetric matrices T is where their factor stands. Outside of bsr both block types name the triangle of `fill`, unlike in
 * products, where a block diagonal is the diagonal. The result is only written, and only with status 0. */
int nuq_sparse_s_trsv_i8(int operation, float alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                         const float* x, float* y);
int nuq_sparse_d_trsv_i8(int operation, double alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                         const double* x, double* y);
int nuq_sparse_c_trsv_i8(int operation, nuq_cfloat alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                         const nuq_cfloat* x, nuq_cfloat* y);
int nuq_sparse_z_trsv_i8(int operation, nuq_cdouble alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                         const nuq_cdouble* x, nuq_cdouble* y);

int nuq_sparse_s_trsm_i8(int operation, float alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                         int layout, const float* x, int64_t columns, int64_t ldx, float* y, int64_t ldy);
int nuq_sparse_d_trsm_i8(int operation, double alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                         int layout, const double* x, int64_t columns, int64_t ldx, double* y, int64_t ldy);
int nuq_sparse_c_trsm_i8(int operation, nuq_cfloat alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                         int layout, const nuq_cfloat* x, int64_t columns, int64_t ldx, nuq_cfloat* y, int64_t ldy);
int nuq_sparse_z_trsm_i8(int operation, nuq_cdouble alpha, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                         int layout, const nuq_cdouble* x, int64_t columns, int64_t ldx, nuq_cdouble* y, int64_t ldy);

/* Steps of iterative solvers for A * x = b, which make x better. A is square; operation is NUQ_SPARSE_AS_IS.
 *   symgs:        x := alpha * x, then one Gauss-Seidel sweep over the rows from the first to the last, and one back. CSR only;
 *                 with alpha 0, x isn't read
 *   symgs_mv:     the same, then y := A * x
 *   lu_smoother:  for real general matrices of blocks by rows, counted from 0. `added` (D) and `inverses` (E) have one block a
 *                 row, by rows:  r := b - A*x + D*x;  z := E * (r - L*z), row by row;  z := z - E*U*z, from the last row up;
 *                 x := x + z, where L and U are the blocks left and right of the diagonal. With D = 0 and E the inverse
 *                 diagonal blocks that is a symmetric block Gauss-Seidel step; with another D the steps lead to the solution
 *                 of (A - D) * x = b */
int nuq_sparse_s_symgs_i8(int operation, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor, float alpha,
                          const float* b, float* x);
int nuq_sparse_d_symgs_i8(int operation, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor, double alpha,
                          const double* b, double* x);
int nuq_sparse_c_symgs_i8(int operation, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor, nuq_cfloat alpha,
                          const nuq_cfloat* b, nuq_cfloat* x);
int nuq_sparse_z_symgs_i8(int operation, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                          nuq_cdouble alpha, const nuq_cdouble* b, nuq_cdouble* x);

int nuq_sparse_s_symgs_mv_i8(int operation, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor, float alpha,
                             const float* b, float* x, float* y);
int nuq_sparse_d_symgs_mv_i8(int operation, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor, double alpha,
                             const double* b, double* x, double* y);
int nuq_sparse_c_symgs_mv_i8(int operation, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                             nuq_cfloat alpha, const nuq_cfloat* b, nuq_cfloat* x, nuq_cfloat* y);
int nuq_sparse_z_symgs_mv_i8(int operation, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                             nuq_cdouble alpha, const nuq_cdouble* b, nuq_cdouble* x, nuq_cdouble* y);

int nuq_sparse_s_lu_smoother_i8(int operation, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                                const float* added, const float* inverses, float* x, const float* b);
int nuq_sparse_d_lu_smoother_i8(int operation, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                                const double* added, const double* inverses, double* x, const double* b);
int nuq_sparse_c_lu_smoother_i8(int operation, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                                const nuq_cfloat* added, const nuq_cfloat* inverses, nuq_cfloat* x, const nuq_cfloat* b);
int nuq_sparse_z_lu_smoother_i8(int operation, const nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor,
                                const nuq_cdouble* added, const nuq_cdouble* inverses, nuq_cdouble* x, const nuq_cdouble* b);

/* Least-squares solutions by a sparse QR factorization, for real general matrices in csr with at least as many rows as columns:
 * x makes |A * x - b| smallest. A vector at a time: columns is 1, by rows ldx at most 1. Columns without entries keep their x,
 * and where columns depend on others, x is 0 for as many as are too many.
 *   qr:            all of it, in one call
 *   qr_reorder:    analyses the pattern. Then set_qr_hint(handle, 1) may announce dependent columns, which saves a second
 *                  factorization; columns that are tiny beside the longest one count as dependent then
 *   qr_factorize:  factors the handle's values, or others in the same order; as often as wanted. Another pattern than that of
 *                  qr_reorder is invalid
 *   qr_solve:      x from b; as often as wanted, by several threads at once too
 *   qr_qmult:      only Q' * b, an element for each row of A, from which qr_rsolve makes x */
int nuq_sparse_s_qr_i8(int operation, nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor, int layout,
                       int64_t columns, float* x, int64_t ldx, const float* b, int64_t ldb);
int nuq_sparse_d_qr_i8(int operation, nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor, int layout,
                       int64_t columns, double* x, int64_t ldx, const double* b, int64_t ldb);

int nuq_sparse_s_qr_factorize_i8(nuq_sparse_matrix_i8* matrix, const float* new_values);
int nuq_sparse_d_qr_factorize_i8(nuq_sparse_matrix_i8* matrix, const double* new_values);

int nuq_sparse_s_qr_solve_i8(int operation, nuq_sparse_matrix_i8* matrix, const float* unused, int layout, int64_t columns,
                             float* x, int64_t ldx, const float* b, int64_t ldb);
int nuq_sparse_d_qr_solve_i8(int operation, nuq_sparse_matrix_i8* matrix, const double* unused, int layout, int64_t columns,
                             double* x, int64_t ldx, const double* b, int64_t ldb);

int nuq_sparse_s_qr_qmult_i8(int operation, nuq_sparse_matrix_i8* matrix, int layout, int64_t columns, float* x, int64_t ldx,
                             const float* b, int64_t ldb);
int nuq_sparse_d_qr_qmult_i8(int operation, nuq_sparse_matrix_i8* matrix, int layout, int64_t columns, double* x, int64_t ldx,
                             const double* b, int64_t ldb);

int nuq_sparse_s_qr_rsolve_i8(int operation, nuq_sparse_matrix_i8* matrix, int layout, int64_t columns, float* x, int64_t ldx,
                              const float* b, int64_t ldb);
int nuq_sparse_d_qr_rsolve_i8(int operation, nuq_sparse_matrix_i8* matrix, int layout, int64_t columns, double* x, int64_t ldx,
                              const double* b, int64_t ldb);

int nuq_sparse_qr_reorder_i8(nuq_sparse_matrix_i8* matrix, nuq_sparse_descriptor descriptor);
int nuq_sparse_set_qr_hint_i8(nuq_sparse_matrix_i8* matrix, int hint);

/* Products with a sparse result, as a new handle of A's format with sorted lines; A and B have one format: csr, csc or bsr.
 *   spmm: op(A) * B
 *   sp2m: op(A) * op(B), at once or in steps; the descriptors must be general ones
 *   syrk: the upper triangle of A * A', or of A' * A for any other operation; A' is the conjugate transpose (not for csc)
 *   sypr: A * B * A' or A' * B * A, at once or in steps, for a symmetric or Hermitian B of which one triangle is stored; A' is
 *         conjugated if B is Hermitian (not for csc)
 * A handle that has no more than a row pointer is only good for the call that makes the rest, and for `destroy`. */
int nuq_sparse_spmm_i8(int operation, const nuq_sparse_matrix_i8* a, const nuq_sparse_matrix_i8* b, nuq_sparse_matrix_i8** c);

int nuq_sparse_sp2m_i8(int operation_a, nuq_sparse_descriptor of_a, const nuq_sparse_matrix_i8* a, int operation_b,
                       nuq_sparse_descriptor of_b, const nuq_sparse_matrix_i8* b, int request, nuq_sparse_matrix_i8** c);

int nuq_sparse_syrk_i8(int operation, const nuq_sparse_matrix_i8* a, nuq_sparse_matrix_i8** c);

int nuq_sparse_sypr_i8(int operation, const nuq_sparse_matrix_i8* a, const nuq_sparse_matrix_i8* b, nuq_sparse_descriptor of_b,
                       nuq_sparse_matrix_i8** c, int request);

/* Products with a dense result of the caller's, by rows or by columns. Old elements of C aren't read where beta is 0. A and B
 * are both csr, both csc or both bsr; syrkd and syprd take csr.
 *   spmmd: C := op(A) * B
 *   sp2md: C := alpha * op(A) * op(B) + beta * C; the descriptors must be general ones, and blocks by rows count from 0, those
 *          by columns from 1
 *   syrkd: the upper triangle of C := alpha * A * A' + beta * C, or with A' * A for any other operation; A' is the conjugate
 *          transpose; the lower triangle isn't touched
 *   syprd: C := alpha * A * B * A' + beta * C, or with A' * B * A, for a dense B in C's layout */
int nuq_sparse_s_spmmd_i8(int operation, const nuq_sparse_matrix_i8* a, const nuq_sparse_matrix_i8* b, int layout, float* c,
                          int64_t ldc);
int nuq_sparse_d_spmmd_i8(int operation, const nuq_sparse_matrix_i8* a, const nuq_sparse_matrix_i8* b, int layout, double* c,
                          int64_t ldc);
int nuq_sparse_c_spmmd_i8(int operation, const nuq_sparse_matrix_i8* a, const nuq_sparse_matrix_i8* b, int layout,
                          nuq_cfloat* c, int64_t ldc);
int nuq_sparse_z_spmmd_i8(int operation, const nuq_sparse_matrix_i8* a, const nuq_sparse_matrix_i8* b, int layout,
                          nuq_cdouble* c, int64_t ldc);

int nuq_sparse_s_sp2md_i8(int operation_a, nuq_sparse_descriptor of_a, const nuq_sparse_matrix_i8* a, int operation_b,
                          nuq_sparse_descriptor of_b, const nuq_sparse_matrix_i8* b, float alpha, float beta, float* c,
                          int layout, int64_t ldc);
int nuq_sparse_d_sp2md_i8(int operation_a, nuq_sparse_descriptor of_a, const nuq_sparse_matrix_i8* a, int operation_b,
                          nuq_sparse_descriptor of_b, const nuq_sparse_matrix_i8* b, double alpha, double beta, double* c,
                          int layout, int64_t ldc);
int nuq_sparse_c_sp2md_i8(int operation_a, nuq_sparse_descriptor of_a, const nuq_sparse_matrix_i8* a, int operation_b,
                          nuq_sparse_descriptor of_b, const nuq_sparse_matrix_i8* b, nuq_cfloat alpha, nuq_cfloat beta,
                          nuq_cfloat* c, int layout, int64_t ldc);
int nuq_sparse_z_sp2md_i8(int operation_a, nuq_sparse_descriptor of_a, const nuq_sparse_matrix_i8* a, int operation_b,
                          nuq_sparse_descriptor of_b, const nuq_sparse_matrix_i8* b, nuq_cdouble alpha, nuq_cdouble beta,
                          nuq_cdouble* c, int layout, int64_t ldc);

int nuq_sparse_s_syrkd_i8(int operation, const nuq_sparse_matrix_i8* a, float alpha, float beta, float* c, int layout,
                          int64_t ldc);
int nuq_sparse_d_syrkd_i8(int operation, const nuq_sparse_matrix_i8* a, double alpha, double beta, double* c, int layout,
                          int64_t ldc);
int nuq_sparse_c_syrkd_i8(int operation, const nuq_sparse_matrix_i8* a, nuq_cfloat alpha, nuq_cfloat beta, nuq_cfloat* c,
                          int layout, int64_t ldc);
int nuq_sparse_z_syrkd_i8(int operation, const nuq_sparse_matrix_i8* a, nuq_cdouble alpha, nuq_cdouble beta, nuq_cdouble* c,
                          int layout, int64_t ldc);

int nuq_sparse_s_syprd_i8(int operation, const nuq_sparse_matrix_i8* a, const float* b, int b_layout, int64_t ldb, float alpha,
                          float beta, float* c, int c_layout, int64_t ldc);
int nuq_sparse_d_syprd_i8(int operation, const nuq_sparse_matrix_i8* a, const double* b, int b_layout, int64_t ldb,
                          double alpha, double beta, double* c, int c_layout, int64_t ldc);
int nuq_sparse_c_syprd_i8(int operation, const nuq_sparse_matrix_i8* a, const nuq_cfloat* b, int b_layout, int64_t ldb,
                          nuq_cfloat alpha, nuq_cfloat beta, nuq_cfloat* c, int c_layout, int64_t ldc);
int nuq_sparse_z_syprd_i8(int operation, const nuq_sparse_matrix_i8* a, const nuq_cdouble* b, int b_layout, int64_t ldb,
                          nuq_cdouble alpha, nuq_cdouble beta, nuq_cdouble* c, int c_layout, int64_t ldc);

/* C := alpha * op(A) + B, as a new handle; A and B are both csr or both bsr, with blocks of one size. */
int nuq_sparse_s_add_i8(int operation, const nuq_sparse_matrix_i8* a, float alpha, const nuq_sparse_matrix_i8* b,
                        nuq_sparse_matrix_i8** c);
int nuq_sparse_d_add_i8(int operation, const nuq_sparse_matrix_i8* a, double alpha, const nuq_sparse_matrix_i8* b,
                        nuq_sparse_matrix_i8** c);
int nuq_sparse_c_add_i8(int operation, const nuq_sparse_matrix_i8* a, nuq_cfloat alpha, const nuq_sparse_matrix_i8* b,
                        nuq_sparse_matrix_i8** c);
int nuq_sparse_z_add_i8(int operation, const nuq_sparse_matrix_i8* a, nuq_cdouble alpha, const nuq_sparse_matrix_i8* b,
                        nuq_sparse_matrix_i8** c);

/* Hints: this operation on this kind of matrix will be called so many times. `optimize` prepares the handle for them; products
 * keep their results, up to the order of sums. While the memory hint allows further copies, 199 and 299 products with a
 * general matrix are no counts: they ask for padded slices of rows, or for diagonals, without a look at the matrix. */
int nuq_sparse_set_mv_hint_i8(nuq_sparse_matrix_i8* matrix, int operation, nuq_sparse_descriptor descriptor, int64_t calls);
int nuq_sparse_set_dotmv_hint_i8(nuq_sparse_matrix_i8* matrix, int operation, nuq_sparse_descriptor descriptor, int64_t calls);
int nuq_sparse_set_sv_hint_i8(nuq_sparse_matrix_i8* matrix, int operation, nuq_sparse_descriptor descriptor, int64_t calls);
int nuq_sparse_set_symgs_hint_i8(nuq_sparse_matrix_i8* matrix, int operation, nuq_sparse_descriptor descriptor, int64_t calls);

int nuq_sparse_set_lu_smoother_hint_i8(nuq_sparse_matrix_i8* matrix, int operation, nuq_sparse_descriptor descriptor,
                                       int64_t calls);

int nuq_sparse_set_mm_hint_i8(nuq_sparse_matrix_i8* matrix, int operation, nuq_sparse_descriptor descriptor, int dense_layout,
                              int64_t dense_columns, int64_t calls);

int nuq_sparse_set_sm_hint_i8(nuq_sparse_matrix_i8* matrix, int operation, nuq_sparse_descriptor descriptor, int dense_layout,
                              int64_t dense_columns, int64_t calls);

int nuq_sparse_set_memory_hint_i8(nuq_sparse_matrix_i8* matrix, int hint);
int nuq_sparse_optimize_i8(nuq_sparse_matrix_i8* matrix);

/* A few eigenvalues of large symmetric matrices, and singular values of any matrix, in csr or bsr.
 *   ev:  A x = w x
 *   gv:  A x = w B x, with B positive definite
 *        Where one triangle is stored, the descriptor is {NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_UPPER, NUQ_SPARSE_NON_UNIT}, or the
 *        same with NUQ_SPARSE_LOWER. A general one goes with both triangles; a matrix that isn't symmetric is not supported.
 *   svd: with the left or the right vectors, as `side` says (L or R); the other array isn't used
 *        Those below 1e-8 of the largest value (singles: 1e-2) are known to be that small, no more: they come from squares.
 * `which` is L for the k largest and S for the k smallest values. `found` tells how many there are in the arrays, in
 * increasing order. Vectors stand in columns without gaps; a null array is left out. The residual beside each value tells
 * whether it is as accurate as wanted; running out of iterations is no failure. Parameters of 0 stand for their defaults. */
enum {
  NUQ_SPARSE_EIG_ACCURACY = 1,  /* digits: residuals stay below 10 to the power 1 - digits. 12, for singles 5 */
  NUQ_SPARSE_EIG_METHOD = 2,    /* 1: Krylov-Schur, other: subspaces. Krylov-Schur, unless k is large */
  NUQ_SPARSE_EIG_SPACE = 3,     /* vectors of Krylov-Schur, more than k */
  NUQ_SPARSE_EIG_LIMIT = 4,     /* iterations; the default is written here */
  NUQ_SPARSE_EIG_DEGREE = 5,    /* of the polynomial that finds many singular values. 1024 */
  NUQ_SPARSE_EIG_VECTORS = 6,   /* 1: Krylov-Schur computes vectors too; their residuals, not estimates, end it */
  NUQ_SPARSE_EIG_ABSOLUTE = 7,  /* 1: residuals aren't divided by their value */
  NUQ_SPARSE_EIG_CHECK = 8,     /* 1: true residuals in every iteration */
  NUQ_SPARSE_EIG_PARAMETERS = 9 /* how many elements there are */
};
int nuq_sparse_s_ev_i8(const char* which, int64_t* parameters, nuq_sparse_matrix_i8* a, nuq_sparse_descriptor of_a, int64_t k,
                       int64_t* found, float* values, float* vectors, float* residuals);
int nuq_sparse_d_ev_i8(const char* which, int64_t* parameters, nuq_sparse_matrix_i8* a, nuq_sparse_descriptor of_a, int64_t k,
                       int64_t* found, double* values, double* vectors, double* residuals);

int nuq_sparse_s_gv_i8(const char* which, int64_t* parameters, nuq_sparse_matrix_i8* a, nuq_sparse_descriptor of_a,
                       nuq_sparse_matrix_i8* b, nuq_sparse_descriptor of_b, int64_t k, int64_t* found, float* values,
                       float* vectors, float* residuals);
int nuq_sparse_d_gv_i8(const char* which, int64_t* parameters, nuq_sparse_matrix_i8* a, nuq_sparse_descriptor of_a,
                       nuq_sparse_matrix_i8* b, nuq_sparse_descriptor of_b, int64_t k, int64_t* found, double* values,
                       double* vectors, double* residuals);

int nuq_sparse_s_svd_i8(const char* which, const char* side, int64_t* parameters, nuq_sparse_matrix_i8* a,
                        nuq_sparse_descriptor of_a, int64_t k, int64_t* found, float* values, float* left, float* right,
                        float* residuals);
int nuq_sparse_d_svd_i8(const char* which, const char* side, int64_t* parameters, nuq_sparse_matrix_i8* a,
                        nuq_sparse_descriptor of_a, int64_t k, int64_t* found, double* values, double* left, double* right,
                        double* residuals);

NUQ_FUNCTIONS_END

#include <nuq/sparse_i4.h>

#endif
