/* The functions of sparse.h for sizes and indices of 32 bits. */
#ifndef NUQ_SPARSE_I4_H
#define NUQ_SPARSE_I4_H

#include <nuq/sparse.h>

/* Declares C calls that build sparse matrices, multiply, solve, factorise and sum with them, and
   find eigenvalues and singular values. Everything runs through a nuq_sparse_matrix_i4 handle: a
   create call gives one out, the computing calls take it, and nuq_sparse_destroy_i4 ends it. The
   letter after nuq_sparse_ gives the type of the values: s float, d double, c nuq_cfloat, z
   nuq_cdouble. The handle has the same type for all four letters, so the compiler can't notice a
   matrix made with one letter and used with another. Hints are stored in the handle first, then
   nuq_sparse_optimize_i4 runs, then the products and solves that profit from it. Each function
   returns an int, while results come back through pointers. */
NUQ_FUNCTIONS_BEGIN

/* Life. */
int nuq_sparse_s_create_coo_i4(nuq_sparse_matrix_i4** created, int base, int32_t rows, int32_t columns, int32_t nonzeros,
                               int32_t* row_indices, int32_t* column_indices, float* values);
/* The three arrays run side by side: entry k has its row in row_indices[k], its column in
   column_indices[k] and its number in values[k], so each needs room for nonzeros elements. With
   base 1 the top left element has the indices 1 and 1, with base 0 it has 0 and 0. */
int nuq_sparse_d_create_coo_i4(nuq_sparse_matrix_i4** created, int base, int32_t rows, int32_t columns, int32_t nonzeros,
                               int32_t* row_indices, int32_t* column_indices, double* values);
int nuq_sparse_c_create_coo_i4(nuq_sparse_matrix_i4** created, int base, int32_t rows, int32_t columns, int32_t nonzeros,
                               int32_t* row_indices, int32_t* column_indices, nuq_cfloat* values);
int nuq_sparse_z_create_coo_i4(nuq_sparse_matrix_i4** created, int base, int32_t rows, int32_t columns, int32_t nonzeros,
                               int32_t* row_indices, int32_t* column_indices, nuq_cdouble* values);

/* Row i owns the entries from starts[i] up to, but not including, ends[i], both counted from base.
   For the rows (5 0) and (7 8) with base 0: starts {0, 1}, ends {1, 3}, indices {0, 0, 1}, values
   {5, 7, 8}. Where rows follow each other without gaps, one array of rows + 1 offsets serves for
   both: pass it as starts, and the same pointer plus one as ends. */
int nuq_sparse_s_create_csr_i4(nuq_sparse_matrix_i4** created, int base, int32_t rows, int32_t columns, int32_t* starts,
                               int32_t* ends, int32_t* indices, float* values);
int nuq_sparse_d_create_csr_i4(nuq_sparse_matrix_i4** created, int base, int32_t rows, int32_t columns, int32_t* starts,
                               int32_t* ends, int32_t* indices, double* values);
int nuq_sparse_c_create_csr_i4(nuq_sparse_matrix_i4** created, int base, int32_t rows, int32_t columns, int32_t* starts,
                               int32_t* ends, int32_t* indices, nuq_cfloat* values);
int nuq_sparse_z_create_csr_i4(nuq_sparse_matrix_i4** created, int base, int32_t rows, int32_t columns, int32_t* starts,
                               int32_t* ends, int32_t* indices, nuq_cdouble* values);

/* The same parameter types as for csr, but starts and ends have one element per column and indices
   holds rows, so a mix-up of the two formats compiles. The matrix with the rows (5 0) and (7 8)
   becomes, with base 0, starts {0, 2}, ends {2, 3}, indices {0, 1, 1}, values {5, 7, 8}. */
int nuq_sparse_s_create_csc_i4(nuq_sparse_matrix_i4** created, int base, int32_t rows, int32_t columns, int32_t* starts,
                               int32_t* ends, int32_t* indices, float* values);
int nuq_sparse_d_create_csc_i4(nuq_sparse_matrix_i4** created, int base, int32_t rows, int32_t columns, int32_t* starts,
                               int32_t* ends, int32_t* indices, double* values);
int nuq_sparse_c_create_csc_i4(nuq_sparse_matrix_i4** created, int base, int32_t rows, int32_t columns, int32_t* starts,
                               int32_t* ends, int32_t* indices, nuq_cfloat* values);
int nuq_sparse_z_create_csc_i4(nuq_sparse_matrix_i4** created, int base, int32_t rows, int32_t columns, int32_t* starts,
                               int32_t* ends, int32_t* indices, nuq_cdouble* values);

/* Sizes and indices count blocks, not elements: 2 block rows and 3 block columns of block size 2
   make a matrix of 4 by 6. Each stored block takes block_size * block_size values, zeros included,
   and block_layout says whether they lie by rows or by columns. The number of values can outgrow
   32 bits while the indices still fit: 600 million blocks of size 2 hold 2.4 billion values, so
   compute that size in 64 bits. */
int nuq_sparse_s_create_bsr_i4(nuq_sparse_matrix_i4** created, int base, int block_layout, int32_t block_rows,
                               int32_t block_columns, int32_t block_size, int32_t* starts, int32_t* ends, int32_t* columns,
                               float* values);
int nuq_sparse_d_create_bsr_i4(nuq_sparse_matrix_i4** created, int base, int block_layout, int32_t block_rows,
                               int32_t block_columns, int32_t block_size, int32_t* starts, int32_t* ends, int32_t* columns,
                               double* values);
int nuq_sparse_c_create_bsr_i4(nuq_sparse_matrix_i4** created, int base, int block_layout, int32_t block_rows,
                               int32_t block_columns, int32_t block_size, int32_t* starts, int32_t* ends, int32_t* columns,
                               nuq_cfloat* values);
int nuq_sparse_z_create_bsr_i4(nuq_sparse_matrix_i4** created, int base, int block_layout, int32_t block_rows,
                               int32_t block_columns, int32_t block_size, int32_t* starts, int32_t* ends, int32_t* columns,
                               nuq_cdouble* values);

/* The caller passes addresses of its own pointers and gets arrays back through them; there is no
   parameter for the size of a buffer to fill. The number of entries isn't returned either: it is
   the sum of ends[i] - starts[i] over all rows. With starts {0, 1} and ends {1, 3} that is 1 + 2 =
   3. */
int nuq_sparse_s_export_csr_i4(const nuq_sparse_matrix_i4* matrix, int* base, int32_t* rows, int32_t* columns, int32_t** starts,
                               int32_t** ends, int32_t** indices, float** values);
int nuq_sparse_d_export_csr_i4(const nuq_sparse_matrix_i4* matrix, int* base, int32_t* rows, int32_t* columns, int32_t** starts,
                               int32_t** ends, int32_t** indices, double** values);
int nuq_sparse_c_export_csr_i4(const nuq_sparse_matrix_i4* matrix, int* base, int32_t* rows, int32_t* columns, int32_t** starts,
                               int32_t** ends, int32_t** indices, nuq_cfloat** values);
int nuq_sparse_z_export_csr_i4(const nuq_sparse_matrix_i4* matrix, int* base, int32_t* rows, int32_t* columns, int32_t** starts,
                               int32_t** ends, int32_t** indices, nuq_cdouble** values);

/* Here starts and ends have one element for each of the *columns columns, so a loop over them must
   run to *columns and not to *rows. For a matrix that isn't square the wrong bound reads past the
   end or misses entries. */
int nuq_sparse_s_export_csc_i4(const nuq_sparse_matrix_i4* matrix, int* base, int32_t* rows, int32_t* columns, int32_t** starts,
                               int32_t** ends, int32_t** indices, float** values);
int nuq_sparse_d_export_csc_i4(const nuq_sparse_matrix_i4* matrix, int* base, int32_t* rows, int32_t* columns, int32_t** starts,
                               int32_t** ends, int32_t** indices, double** values);
int nuq_sparse_c_export_csc_i4(const nuq_sparse_matrix_i4* matrix, int* base, int32_t* rows, int32_t* columns, int32_t** starts,
                               int32_t** ends, int32_t** indices, nuq_cfloat** values);
int nuq_sparse_z_export_csc_i4(const nuq_sparse_matrix_i4* matrix, int* base, int32_t* rows, int32_t* columns, int32_t** starts,
                               int32_t** ends, int32_t** indices, nuq_cdouble** values);

/* The sizes come back in blocks: multiply block_rows and block_columns by block_size for those in
   elements. block_layout is needed to read the values: in a block of size 2, the element in row 0
   and column 1 is the second of the four by rows, but the third by columns. */
int nuq_sparse_s_export_bsr_i4(const nuq_sparse_matrix_i4* matrix, int* base, int* block_layout, int32_t* block_rows,
                               int32_t* block_columns, int32_t* block_size, int32_t** starts, int32_t** ends, int32_t** columns,
                               float** values);
int nuq_sparse_d_export_bsr_i4(const nuq_sparse_matrix_i4* matrix, int* base, int* block_layout, int32_t* block_rows,
                               int32_t* block_columns, int32_t* block_size, int32_t** starts, int32_t** ends, int32_t** columns,
                               double** values);
int nuq_sparse_c_export_bsr_i4(const nuq_sparse_matrix_i4* matrix, int* base, int* block_layout, int32_t* block_rows,
                               int32_t* block_columns, int32_t* block_size, int32_t** starts, int32_t** ends, int32_t** columns,
                               nuq_cfloat** values);
int nuq_sparse_z_export_bsr_i4(const nuq_sparse_matrix_i4* matrix, int* base, int* block_layout, int32_t* block_rows,
                               int32_t* block_columns, int32_t* block_size, int32_t** starts, int32_t** ends, int32_t** columns,
                               nuq_cdouble** values);

/* Source is const and the result is another handle, which needs its own nuq_sparse_destroy_i4. The
   descriptor stands before the output here. */
int nuq_sparse_copy_i4(const nuq_sparse_matrix_i4* source, nuq_sparse_descriptor descriptor, nuq_sparse_matrix_i4** created);
/* The handle is passed by value, so the caller's variable still has the old address afterwards and
   must not be used again until it is set anew. */
int nuq_sparse_destroy_i4(nuq_sparse_matrix_i4* matrix);
/* Works on the handle itself: it isn't const, and no second matrix comes back as it does from copy
   and the conversions. */
int nuq_sparse_order_i4(nuq_sparse_matrix_i4* matrix);

/* Other formats. */
int nuq_sparse_convert_csr_i4(const nuq_sparse_matrix_i4* source, int operation, nuq_sparse_matrix_i4** created);

/* Blocks are stored whole, so scattered entries cost room: a lone entry converted with block size
   3 takes 9 values, 8 of them zeros. block_size, block_layout and operation are plain integers in
   a row, and the compiler won't notice when two are exchanged. */
int nuq_sparse_convert_bsr_i4(const nuq_sparse_matrix_i4* source, int32_t block_size, int block_layout, int operation,
                              nuq_sparse_matrix_i4** created);

/* New values. */
int nuq_sparse_s_set_value_i4(nuq_sparse_matrix_i4* matrix, int32_t row, int32_t column, float value);
/* Changes one element and takes the number by value, where update_values takes many through
   arrays. */
int nuq_sparse_d_set_value_i4(nuq_sparse_matrix_i4* matrix, int32_t row, int32_t column, double value);
int nuq_sparse_c_set_value_i4(nuq_sparse_matrix_i4* matrix, int32_t row, int32_t column, nuq_cfloat value);
int nuq_sparse_z_set_value_i4(nuq_sparse_matrix_i4* matrix, int32_t row, int32_t column, nuq_cdouble value);

/* The arrays are read side by side: values[k] belongs to row rows[k] and column columns[k], for k
   from 0 to count - 1. All three are const, so the caller's lists stay as they are. */
int nuq_sparse_s_update_values_i4(nuq_sparse_matrix_i4* matrix, int32_t count, const int32_t* rows, const int32_t* columns,
                                  const float* values);
int nuq_sparse_d_update_values_i4(nuq_sparse_matrix_i4* matrix, int32_t count, const int32_t* rows, const int32_t* columns,
                                  const double* values);
int nuq_sparse_c_update_values_i4(nuq_sparse_matrix_i4* matrix, int32_t count, const int32_t* rows, const int32_t* columns,
                                  const nuq_cfloat* values);
int nuq_sparse_z_update_values_i4(nuq_sparse_matrix_i4* matrix, int32_t count, const int32_t* rows, const int32_t* columns,
                                  const nuq_cdouble* values);

/* Products. */
int nuq_sparse_s_mv_i4(int operation, float alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                       const float* x, float beta, float* y);
/* y := alpha * op(matrix) * x + beta * y, so y is input as well as output and must hold numbers
   before the call when beta counts. For the rows (5 0) and (7 8), x = {1, 2}, alpha 2, beta 3 and
   y = {1, 1}, the product is {5, 23} and y becomes {13, 49}. With a transposed operation the
   lengths change places: x has as many elements as the matrix has rows, y as many as it has
   columns. */
int nuq_sparse_d_mv_i4(int operation, double alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                       const double* x, double beta, double* y);
/* The complex factors go by value, not by pointer as in CBLAS, so a call carried over from there
   must drop the address signs. */
int nuq_sparse_c_mv_i4(int operation, nuq_cfloat alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                       const nuq_cfloat* x, nuq_cfloat beta, nuq_cfloat* y);
int nuq_sparse_z_mv_i4(int operation, nuq_cdouble alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                       const nuq_cdouble* x, nuq_cdouble beta, nuq_cdouble* y);

/* Computes y as mv does and also gives the dot product of x and the new y through dot, which
   spares iterative solvers a second pass over both vectors. */
int nuq_sparse_s_dotmv_i4(int operation, float alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                          const float* x, float beta, float* y, float* dot);
int nuq_sparse_d_dotmv_i4(int operation, double alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                          const double* x, double beta, double* y, double* dot);
int nuq_sparse_c_dotmv_i4(int operation, nuq_cfloat alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                          const nuq_cfloat* x, nuq_cfloat beta, nuq_cfloat* y, nuq_cfloat* dot);
int nuq_sparse_z_dotmv_i4(int operation, nuq_cdouble alpha, const nuq_sparse_matrix_i4* matrix,
                          nuq_sparse_descriptor descriptor, const nuq_cdouble* x, nuq_cdouble beta, nuq_cdouble* y,
                          nuq_cdouble* dot);

/* The product with a dense matrix b of `columns` columns. ldb and ldc are the distances between
   neighbouring rows, or columns, depending on layout, which holds for both b and c. With ldb 4,
   element (2, 1) is b[2 * 4 + 1] = b[9] by rows, but b[2 + 1 * 4] = b[6] by columns. Compute such
   offsets in 64 bits: 70000 * 70000 is 4.9 billion, too much for the int32_t of the parameters. */
int nuq_sparse_s_mm_i4(int operation, float alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                       int layout, const float* b, int32_t columns, int32_t ldb, float beta, float* c, int32_t ldc);
int nuq_sparse_d_mm_i4(int operation, double alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                       int layout, const double* b, int32_t columns, int32_t ldb, double beta, double* c, int32_t ldc);
int nuq_sparse_c_mm_i4(int operation, nuq_cfloat alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                       int layout, const nuq_cfloat* b, int32_t columns, int32_t ldb, nuq_cfloat beta, nuq_cfloat* c,
                       int32_t ldc);
int nuq_sparse_z_mm_i4(int operation, nuq_cdouble alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                       int layout, const nuq_cdouble* b, int32_t columns, int32_t ldb, nuq_cdouble beta, nuq_cdouble* c,
                       int32_t ldc);

/* Triangular solves. */
int nuq_sparse_s_trsv_i4(int operation, float alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                         const float* x, float* y);
/* x is the right side and y receives the solution of op(matrix) * y = alpha * x, the reverse of
   the usual letters. For the lower triangle with the rows (2 0) and (1 4), x = {4, 10} and alpha
   1, y[0] = 4 / 2 = 2, then y[1] = (10 - 1 * 2) / 4 = 2. Each element needs those solved before
   it, so the descriptor must name the right triangle. */
int nuq_sparse_d_trsv_i4(int operation, double alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                         const double* x, double* y);
int nuq_sparse_c_trsv_i4(int operation, nuq_cfloat alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                         const nuq_cfloat* x, nuq_cfloat* y);
int nuq_sparse_z_trsv_i4(int operation, nuq_cdouble alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                         const nuq_cdouble* x, nuq_cdouble* y);

/* Solves for `columns` right sides at once. x and y share the one layout but have leading
   dimensions of their own, each given after its matrix; for x, the number of columns comes in
   between. */
int nuq_sparse_s_trsm_i4(int operation, float alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                         int layout, const float* x, int32_t columns, int32_t ldx, float* y, int32_t ldy);
int nuq_sparse_d_trsm_i4(int operation, double alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                         int layout, const double* x, int32_t columns, int32_t ldx, double* y, int32_t ldy);
int nuq_sparse_c_trsm_i4(int operation, nuq_cfloat alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                         int layout, const nuq_cfloat* x, int32_t columns, int32_t ldx, nuq_cfloat* y, int32_t ldy);
int nuq_sparse_z_trsm_i4(int operation, nuq_cdouble alpha, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                         int layout, const nuq_cdouble* x, int32_t columns, int32_t ldx, nuq_cdouble* y, int32_t ldy);

/* Steps of iterative solvers. */
int nuq_sparse_s_symgs_i4(int operation, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor, float alpha,
                          const float* b, float* x);
/* One call is one step of symmetric Gauss-Seidel, a sweep forwards and one backwards, so the
   caller keeps the loop and decides when to stop. The right side b is const, while x is the
   approximation that the step changes. alpha comes after the descriptor here, not second as in mv
   and trsv. */
int nuq_sparse_d_symgs_i4(int operation, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor, double alpha,
                          const double* b, double* x);
int nuq_sparse_c_symgs_i4(int operation, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor, nuq_cfloat alpha,
                          const nuq_cfloat* b, nuq_cfloat* x);
int nuq_sparse_z_symgs_i4(int operation, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                          nuq_cdouble alpha, const nuq_cdouble* b, nuq_cdouble* x);

/* Does the step of symgs and also puts the product of the matrix and the new x into y. The
   residual is then b - y, with no further product needed to test for the end of the iteration. */
int nuq_sparse_s_symgs_mv_i4(int operation, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor, float alpha,
                             const float* b, float* x, float* y);
int nuq_sparse_d_symgs_mv_i4(int operation, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor, double alpha,
                             const double* b, double* x, double* y);
int nuq_sparse_c_symgs_mv_i4(int operation, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                             nuq_cfloat alpha, const nuq_cfloat* b, nuq_cfloat* x, nuq_cfloat* y);
int nuq_sparse_z_symgs_mv_i4(int operation, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                             nuq_cdouble alpha, const nuq_cdouble* b, nuq_cdouble* x, nuq_cdouble* y);

/* x stands before b here, the other way round than in symgs. The compiler notices an exchange only
   if the caller's b is const. added and inverses have the same type too, so their order needs the
   same care. */
int nuq_sparse_s_lu_smoother_i4(int operation, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                                const float* added, const float* inverses, float* x, const float* b);
int nuq_sparse_d_lu_smoother_i4(int operation, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                                const double* added, const double* inverses, double* x, const double* b);
int nuq_sparse_c_lu_smoother_i4(int operation, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                                const nuq_cfloat* added, const nuq_cfloat* inverses, nuq_cfloat* x, const nuq_cfloat* b);
int nuq_sparse_z_lu_smoother_i4(int operation, const nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor,
                                const nuq_cdouble* added, const nuq_cdouble* inverses, nuq_cdouble* x, const nuq_cdouble* b);

/* Least squares. */
int nuq_sparse_s_qr_i4(int operation, nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor, int layout,
                       int32_t columns, float* x, int32_t ldx, const float* b, int32_t ldb);
/* Takes the whole way from matrix to solution in one call, where the functions below split it into
   steps. For a matrix of 5 by 3 that isn't transposed, each column of b has 5 elements and each
   column of x has 3. The output x comes before the input b, each followed by its leading
   dimension. */
int nuq_sparse_d_qr_i4(int operation, nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor, int layout,
                       int32_t columns, double* x, int32_t ldx, const double* b, int32_t ldb);

/* No factors come back as arguments: they stay in the handle, which is why it isn't const and why
   the solving functions need only the handle. new_values lets the same pattern be factorised again
   with other numbers. */
int nuq_sparse_s_qr_factorize_i4(nuq_sparse_matrix_i4* matrix, const float* new_values);
int nuq_sparse_d_qr_factorize_i4(nuq_sparse_matrix_i4* matrix, const double* new_values);

/* Uses the factors that the handle holds, so it must come after a qr_factorize. One factorisation
   can serve many calls with different right sides. */
int nuq_sparse_s_qr_solve_i4(int operation, nuq_sparse_matrix_i4* matrix, const float* unused, int layout, int32_t columns,
                             float* x, int32_t ldx, const float* b, int32_t ldb);
int nuq_sparse_d_qr_solve_i4(int operation, nuq_sparse_matrix_i4* matrix, const double* unused, int layout, int32_t columns,
                             double* x, int32_t ldx, const double* b, int32_t ldb);

/* Applies only the factor Q, and rsolve below only solves with R. For a matrix A = Q * R, the
   least squares solution follows from Q transposed times b first, then a solve with R on that
   result; in the other order the result is wrong. */
int nuq_sparse_s_qr_qmult_i4(int operation, nuq_sparse_matrix_i4* matrix, int layout, int32_t columns, float* x, int32_t ldx,
                             const float* b, int32_t ldb);
int nuq_sparse_d_qr_qmult_i4(int operation, nuq_sparse_matrix_i4* matrix, int layout, int32_t columns, double* x, int32_t ldx,
                             const double* b, int32_t ldb);

int nuq_sparse_s_qr_rsolve_i4(int operation, nuq_sparse_matrix_i4* matrix, int layout, int32_t columns, float* x, int32_t ldx,
                              const float* b, int32_t ldb);
int nuq_sparse_d_qr_rsolve_i4(int operation, nuq_sparse_matrix_i4* matrix, int layout, int32_t columns, double* x, int32_t ldx,
                              const double* b, int32_t ldb);

/* Looks at the pattern and not at the numbers, so one function does for both float and double. It
   belongs before qr_factorize, whose work depends on the order chosen. */
int nuq_sparse_qr_reorder_i4(nuq_sparse_matrix_i4* matrix, nuq_sparse_descriptor descriptor);
/* Has no letter, operation or number of calls, unlike the hints for products further down. */
int nuq_sparse_set_qr_hint_i4(nuq_sparse_matrix_i4* matrix, int hint);

/* Products with a sparse result. */
int nuq_sparse_spmm_i4(int operation, const nuq_sparse_matrix_i4* a, const nuq_sparse_matrix_i4* b, nuq_sparse_matrix_i4** c);

/* Each factor has its own operation and descriptor, where spmm has one operation and no
   descriptors. c is a pointer to a pointer because the number of entries is unknown beforehand,
   and it can be far larger than in the factors: a full column of 50000 entries times a full row of
   50000 gives 2.5 billion, more than an int32_t can count. */
int nuq_sparse_sp2m_i4(int operation_a, nuq_sparse_descriptor of_a, const nuq_sparse_matrix_i4* a, int operation_b,
                       nuq_sparse_descriptor of_b, const nuq_sparse_matrix_i4* b, int request, nuq_sparse_matrix_i4** c);

/* The product of a matrix with its own transpose, so there is no second factor. The result is
   symmetric, or Hermitian for complex values, and one triangle is enough to describe it. */
int nuq_sparse_syrk_i4(int operation, const nuq_sparse_matrix_i4* a, nuq_sparse_matrix_i4** c);

/* A product of three: A * B * A transposed, or with the transpose on the left, as operation says.
   If a is 3 by 5 and the transpose is on the right, b must be 5 by 5 and c is 3 by 3. The
   descriptor is for b alone. request comes last here, but before c in sp2m. */
int nuq_sparse_sypr_i4(int operation, const nuq_sparse_matrix_i4* a, const nuq_sparse_matrix_i4* b, nuq_sparse_descriptor of_b,
                       nuq_sparse_matrix_i4** c, int request);

/* Products with a dense result. */
int nuq_sparse_s_spmmd_i4(int operation, const nuq_sparse_matrix_i4* a, const nuq_sparse_matrix_i4* b, int layout, float* c,
                          int32_t ldc);
/* The caller provides c in full size, zeros included: 100000 by 100000 doubles take 80 GB, however
   sparse the factors are. There is no beta, so nothing of the old c is added. */
int nuq_sparse_d_spmmd_i4(int operation, const nuq_sparse_matrix_i4* a, const nuq_sparse_matrix_i4* b, int layout, double* c,
                          int32_t ldc);
int nuq_sparse_c_spmmd_i4(int operation, const nuq_sparse_matrix_i4* a, const nuq_sparse_matrix_i4* b, int layout,
                          nuq_cfloat* c, int32_t ldc);
int nuq_sparse_z_spmmd_i4(int operation, const nuq_sparse_matrix_i4* a, const nuq_sparse_matrix_i4* b, int layout,
                          nuq_cdouble* c, int32_t ldc);

/* c := alpha * op(a) * op(b) + beta * c, so c must hold numbers beforehand when beta counts.
   layout comes after c here, but before it in spmmd. */
int nuq_sparse_s_sp2md_i4(int operation_a, nuq_sparse_descriptor of_a, const nuq_sparse_matrix_i4* a, int operation_b,
                          nuq_sparse_descriptor of_b, const nuq_sparse_matrix_i4* b, float alpha, float beta, float* c,
                          int layout, int32_t ldc);
int nuq_sparse_d_sp2md_i4(int operation_a, nuq_sparse_descriptor of_a, const nuq_sparse_matrix_i4* a, int operation_b,
                          nuq_sparse_descriptor of_b, const nuq_sparse_matrix_i4* b, double alpha, double beta, double* c,
                          int layout, int32_t ldc);
int nuq_sparse_c_sp2md_i4(int operation_a, nuq_sparse_descriptor of_a, const nuq_sparse_matrix_i4* a, int operation_b,
                          nuq_sparse_descriptor of_b, const nuq_sparse_matrix_i4* b, nuq_cfloat alpha, nuq_cfloat beta,
                          nuq_cfloat* c, int layout, int32_t ldc);
int nuq_sparse_z_sp2md_i4(int operation_a, nuq_sparse_descriptor of_a, const nuq_sparse_matrix_i4* a, int operation_b,
                          nuq_sparse_descriptor of_b, const nuq_sparse_matrix_i4* b, nuq_cdouble alpha, nuq_cdouble beta,
                          nuq_cdouble* c, int layout, int32_t ldc);

/* The product of a with its transpose, times alpha, plus beta times the old c. c is square: for a
   of 3 by 5 it is 3 by 3 or 5 by 5, depending on which side is transposed, and ldc must be at
   least that. */
int nuq_sparse_s_syrkd_i4(int operation, const nuq_sparse_matrix_i4* a, float alpha, float beta, float* c, int layout,
                          int32_t ldc);
int nuq_sparse_d_syrkd_i4(int operation, const nuq_sparse_matrix_i4* a, double alpha, double beta, double* c, int layout,
                          int32_t ldc);
int nuq_sparse_c_syrkd_i4(int operation, const nuq_sparse_matrix_i4* a, nuq_cfloat alpha, nuq_cfloat beta, nuq_cfloat* c,
                          int layout, int32_t ldc);
int nuq_sparse_z_syrkd_i4(int operation, const nuq_sparse_matrix_i4* a, nuq_cdouble alpha, nuq_cdouble beta, nuq_cdouble* c,
                          int layout, int32_t ldc);

/* The triple product of sypr with b and c dense. Each has its own layout, so b may lie by rows
   while c lies by columns, and b_layout and ldb must be given as a pair that fits. */
int nuq_sparse_s_syprd_i4(int operation, const nuq_sparse_matrix_i4* a, const float* b, int b_layout, int32_t ldb, float alpha,
                          float beta, float* c, int c_layout, int32_t ldc);
int nuq_sparse_d_syprd_i4(int operation, const nuq_sparse_matrix_i4* a, const double* b, int b_layout, int32_t ldb,
                          double alpha, double beta, double* c, int c_layout, int32_t ldc);
int nuq_sparse_c_syprd_i4(int operation, const nuq_sparse_matrix_i4* a, const nuq_cfloat* b, int b_layout, int32_t ldb,
                          nuq_cfloat alpha, nuq_cfloat beta, nuq_cfloat* c, int c_layout, int32_t ldc);
int nuq_sparse_z_syprd_i4(int operation, const nuq_sparse_matrix_i4* a, const nuq_cdouble* b, int b_layout, int32_t ldb,
                          nuq_cdouble alpha, nuq_cdouble beta, nuq_cdouble* c, int c_layout, int32_t ldc);

/* Sums. */
int nuq_sparse_s_add_i4(int operation, const nuq_sparse_matrix_i4* a, float alpha, const nuq_sparse_matrix_i4* b,
                        nuq_sparse_matrix_i4** c);
/* c := alpha * op(a) + b: the factor and the operation apply to a alone. With 2 in a, 1 in b and
   alpha 3, the sum is 7. To get a difference, put the matrix to be subtracted in the place of a
   and take alpha -1. c is a new handle for the caller to destroy. */
int nuq_sparse_d_add_i4(int operation, const nuq_sparse_matrix_i4* a, double alpha, const nuq_sparse_matrix_i4* b,
                        nuq_sparse_matrix_i4** c);
int nuq_sparse_c_add_i4(int operation, const nuq_sparse_matrix_i4* a, nuq_cfloat alpha, const nuq_sparse_matrix_i4* b,
                        nuq_sparse_matrix_i4** c);
int nuq_sparse_z_add_i4(int operation, const nuq_sparse_matrix_i4* a, nuq_cdouble alpha, const nuq_sparse_matrix_i4* b,
                        nuq_sparse_matrix_i4** c);

/* Hints. */
int nuq_sparse_set_mv_hint_i4(nuq_sparse_matrix_i4* matrix, int operation, nuq_sparse_descriptor descriptor, int32_t calls);
/* The matrix comes first in the hints and the operation second, the reverse of the products. calls
   is how often the caller expects to make such a call, which lets optimize weigh its own cost
   against the gain. */
int nuq_sparse_set_dotmv_hint_i4(nuq_sparse_matrix_i4* matrix, int operation, nuq_sparse_descriptor descriptor, int32_t calls);
int nuq_sparse_set_sv_hint_i4(nuq_sparse_matrix_i4* matrix, int operation, nuq_sparse_descriptor descriptor, int32_t calls);
int nuq_sparse_set_symgs_hint_i4(nuq_sparse_matrix_i4* matrix, int operation, nuq_sparse_descriptor descriptor, int32_t calls);

int nuq_sparse_set_lu_smoother_hint_i4(nuq_sparse_matrix_i4* matrix, int operation, nuq_sparse_descriptor descriptor,
                                       int32_t calls);

/* dense_layout and dense_columns describe the dense matrices of the later mm calls, so they should
   match the layout and columns given there. dense_columns and calls are both int32_t: an exchange
   compiles and gives a wrong hint. */
int nuq_sparse_set_mm_hint_i4(nuq_sparse_matrix_i4* matrix, int operation, nuq_sparse_descriptor descriptor, int dense_layout,
                              int32_t dense_columns, int32_t calls);

int nuq_sparse_set_sm_hint_i4(nuq_sparse_matrix_i4* matrix, int operation, nuq_sparse_descriptor descriptor, int dense_layout,
                              int32_t dense_columns, int32_t calls);

int nuq_sparse_set_memory_hint_i4(nuq_sparse_matrix_i4* matrix, int hint);
/* Comes after the hints, since it can only use those already in the handle, and before the
   products and solves it is meant to speed up. It has no other arguments, so the hints are the
   only way to tell it what is planned. */
int nuq_sparse_optimize_i4(nuq_sparse_matrix_i4* matrix);

/* Eigenvalues and singular values. */
int nuq_sparse_s_ev_i4(const char* which, int32_t* parameters, nuq_sparse_matrix_i4* a, nuq_sparse_descriptor of_a, int32_t k,
                       int32_t* found, float* values, float* vectors, float* residuals);
/* k is the number of eigenvalues wanted and *found the number that came out, so read no more than
   *found of values and residuals. vectors needs room for k whole vectors: for a matrix of 1000 by
   1000 and k = 5, that is 5000 elements. */
int nuq_sparse_d_ev_i4(const char* which, int32_t* parameters, nuq_sparse_matrix_i4* a, nuq_sparse_descriptor of_a, int32_t k,
                       int32_t* found, double* values, double* vectors, double* residuals);

/* The generalised problem a * v = value * b * v. With a = diag(2, 6) and b = diag(1, 2) the values
   are 2 / 1 = 2 and 6 / 2 = 3. Each matrix has a descriptor of its own, directly after it. */
int nuq_sparse_s_gv_i4(const char* which, int32_t* parameters, nuq_sparse_matrix_i4* a, nuq_sparse_descriptor of_a,
                       nuq_sparse_matrix_i4* b, nuq_sparse_descriptor of_b, int32_t k, int32_t* found, float* values,
                       float* vectors, float* residuals);
int nuq_sparse_d_gv_i4(const char* which, int32_t* parameters, nuq_sparse_matrix_i4* a, nuq_sparse_descriptor of_a,
                       nuq_sparse_matrix_i4* b, nuq_sparse_descriptor of_b, int32_t k, int32_t* found, double* values,
                       double* vectors, double* residuals);

/* Left and right vectors differ in length: for a of 1000 by 200 and k = 5, left has 5 * 1000 =
   5000 elements and right 5 * 200 = 1000. which and side are both strings, and an exchange of the
   two compiles. */
int nuq_sparse_s_svd_i4(const char* which, const char* side, int32_t* parameters, nuq_sparse_matrix_i4* a,
                        nuq_sparse_descriptor of_a, int32_t k, int32_t* found, float* values, float* left, float* right,
                        float* residuals);
int nuq_sparse_d_svd_i4(const char* which, const char* side, int32_t* parameters, nuq_sparse_matrix_i4* a,
                        nuq_sparse_descriptor of_a, int32_t k, int32_t* found, double* values, double* left, double* right,
                        double* residuals);

NUQ_FUNCTIONS_END

#endif
