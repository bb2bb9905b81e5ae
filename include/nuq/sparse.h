/* Sparse matrices behind handles: made once over the caller's arrays, prepared for the calls to come, used many times.
 *
 *   nuq_sparse_matrix_i4* a;
 *   nuq_sparse_d_create_csr_i4(&a, 0, rows, columns, starts, starts + 1, indices, values);
 *   nuq_sparse_set_mv_hint_i4(a, NUQ_SPARSE_AS_IS, general, 1000);   (this line and the next may be left out)
 *   nuq_sparse_optimize_i4(a);
 *   nuq_sparse_d_mv_i4(NUQ_SPARSE_AS_IS, 1.0, a, general, x, 0.0, y);
 *   nuq_sparse_destroy_i4(a);
 *
 * The letter tells the element type (s, d, c, z), the ending the width of all sizes and indices (_i4, _i8). Every function
 * answers with a status. One handle may be read by several threads; whoever changes it must be alone with it. */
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

NUQ_EXTERN_C_BEGIN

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

/* DECLARE(p, T, w, I) for each element type, of letter p, and each ending w with its integer type; DECLARE(w, I) for the
 * functions that take every element type. */
#define NUQ_SPARSE_EACH_WIDTH(DECLARE) DECLARE(i4, int32_t) DECLARE(i8, int64_t)
#define NUQ_SPARSE_BOTH_WIDTHS(DECLARE, p, T) DECLARE(p, T, i4, int32_t) DECLARE(p, T, i8, int64_t)
#define NUQ_SPARSE_EACH_TYPE(DECLARE)            \
  NUQ_SPARSE_BOTH_WIDTHS(DECLARE, s, float)      \
  NUQ_SPARSE_BOTH_WIDTHS(DECLARE, d, double)     \
  NUQ_SPARSE_BOTH_WIDTHS(DECLARE, c, nuq_cfloat) \
  NUQ_SPARSE_BOTH_WIDTHS(DECLARE, z, nuq_cdouble)

/* Life. The handle refers to the arrays, which must outlive it and are never released or reordered, except by `order`.
 *   base: 0 or 1, for starts, ends and indices alike. Nobody checks that indices fit the matrix
 *   starts, ends: line i holds the entries from starts[i] up to ends[i]; `starts + 1` serves for lines without gaps
 *   values: null for a matrix that has only a pattern
 * Lines are rows (csr), columns (csc) or rows of square blocks (bsr, whose sizes count blocks). `export` hands out the arrays
 * as they lie, from a handle of the same format. */
#define NUQ_SPARSE_DECLARE(p, T, w, I)                                                                                       \
  NUQ_VISIBLE int nuq_sparse_##p##_create_coo_##w(nuq_sparse_matrix_##w** created, int base, I rows, I columns, I nonzeros,  \
                                                  I* row_indices, I* column_indices, T* values);                             \
  NUQ_VISIBLE int nuq_sparse_##p##_create_csr_##w(nuq_sparse_matrix_##w** created, int base, I rows, I columns, I* starts,   \
                                                  I* ends, I* indices, T* values);                                           \
  NUQ_VISIBLE int nuq_sparse_##p##_create_csc_##w(nuq_sparse_matrix_##w** created, int base, I rows, I columns, I* starts,   \
                                                  I* ends, I* indices, T* values);                                           \
  NUQ_VISIBLE int nuq_sparse_##p##_create_bsr_##w(nuq_sparse_matrix_##w** created, int base, int block_layout, I block_rows, \
                                                  I block_columns, I block_size, I* starts, I* ends, I* columns, T* values); \
  NUQ_VISIBLE int nuq_sparse_##p##_export_csr_##w(const nuq_sparse_matrix_##w* matrix, int* base, I* rows, I* columns,       \
                                                  I** starts, I** ends, I** indices, T** values);                            \
  NUQ_VISIBLE int nuq_sparse_##p##_export_csc_##w(const nuq_sparse_matrix_##w* matrix, int* base, I* rows, I* columns,       \
                                                  I** starts, I** ends, I** indices, T** values);                            \
  NUQ_VISIBLE int nuq_sparse_##p##_export_bsr_##w(const nuq_sparse_matrix_##w* matrix, int* base, int* block_layout,         \
                                                  I* block_rows, I* block_columns, I* block_size, I** starts, I** ends,      \
                                                  I** columns, T** values);
NUQ_SPARSE_EACH_TYPE(NUQ_SPARSE_DECLARE)
#undef NUQ_SPARSE_DECLARE

/* `copy` makes a handle with arrays of its own. `destroy` takes null too. `order` sorts each line by index, in the caller's
 * arrays if the handle stands on them. */
#define NUQ_SPARSE_DECLARE(w, I)                                                                             \
  NUQ_VISIBLE int nuq_sparse_copy_##w(const nuq_sparse_matrix_##w* source, nuq_sparse_descriptor descriptor, \
                                      nuq_sparse_matrix_##w** created);                                      \
  NUQ_VISIBLE int nuq_sparse_destroy_##w(nuq_sparse_matrix_##w* matrix);                                     \
  NUQ_VISIBLE int nuq_sparse_order_##w(nuq_sparse_matrix_##w* matrix);
NUQ_SPARSE_EACH_WIDTH(NUQ_SPARSE_DECLARE)
#undef NUQ_SPARSE_DECLARE

/* New handles with arrays of their own that hold the matrix, or its transpose, in another format. Repeated entries of a place
 * are added up in blocks; sizes are rounded up to whole blocks. */
#define NUQ_SPARSE_DECLARE(w, I)                                                                                  \
  NUQ_VISIBLE int nuq_sparse_convert_csr_##w(const nuq_sparse_matrix_##w* source, int operation,                  \
                                             nuq_sparse_matrix_##w** created);                                    \
  NUQ_VISIBLE int nuq_sparse_convert_bsr_##w(const nuq_sparse_matrix_##w* source, I block_size, int block_layout, \
                                             int operation, nuq_sparse_matrix_##w** created);
NUQ_SPARSE_EACH_WIDTH(NUQ_SPARSE_DECLARE)
#undef NUQ_SPARSE_DECLARE

/* New values for entries that are stored already, counted in the handle's base; if one isn't there, nothing changes. What
 * `optimize` has prepared is dropped, and calls take their usual way until it is called again. Whoever writes into his arrays
 * himself must call `update_values` with a count of 0 afterwards: products would go on with old numbers otherwise. */
#define NUQ_SPARSE_DECLARE(p, T, w, I)                                                                                        \
  NUQ_VISIBLE int nuq_sparse_##p##_set_value_##w(nuq_sparse_matrix_##w* matrix, I row, I column, T value);                    \
  NUQ_VISIBLE int nuq_sparse_##p##_update_values_##w(nuq_sparse_matrix_##w* matrix, I count, const I* rows, const I* columns, \
                                                     const T* values);
NUQ_SPARSE_EACH_TYPE(NUQ_SPARSE_DECLARE)
#undef NUQ_SPARSE_DECLARE

/* Products. The descriptor says which matrix A the stored entries mean.
 *   mv:    y := alpha * op(A) * x + beta * y
 *   dotmv: the same, and *dot: the sum of conjugate(x) * y over the new y, which may not be longer than x
 *   mm:    C := alpha * op(A) * B + beta * C for dense matrices of one layout with `columns` columns
 * The result is only read where beta isn't 0, and stays as it was after any status but 0. */
#define NUQ_SPARSE_DECLARE(p, T, w, I)                                                                                        \
  NUQ_VISIBLE int nuq_sparse_##p##_mv_##w(int operation, T alpha, const nuq_sparse_matrix_##w* matrix,                        \
                                          nuq_sparse_descriptor descriptor, const T* x, T beta, T* y);                        \
  NUQ_VISIBLE int nuq_sparse_##p##_dotmv_##w(int operation, T alpha, const nuq_sparse_matrix_##w* matrix,                     \
                                             nuq_sparse_descriptor descriptor, const T* x, T beta, T* y, T* dot);             \
  NUQ_VISIBLE int nuq_sparse_##p##_mm_##w(int operation, T alpha, const nuq_sparse_matrix_##w* matrix,                        \
                                          nuq_sparse_descriptor descriptor, int layout, const T* b, I columns, I ldb, T beta, \
                                          T* c, I ldc);
NUQ_SPARSE_EACH_TYPE(NUQ_SPARSE_DECLARE)
#undef NUQ_SPARSE_DECLARE

/* Triangular solves, where T is the triangle, diagonal or block diagonal of a square matrix that the descriptor names.
 *   trsv:  y := alpha * inverse(op(T)) * x
 *   trsm:  Y := alpha * inverse(op(T)) * X, for dense matrices of one layout with `columns` columns
 * For symmetric matrices T is where their factor stands. Outside of bsr both block types name the triangle of `fill`, unlike in
 * products, where a block diagonal is the diagonal. The result is only written, and only with status 0. */
#define NUQ_SPARSE_DECLARE(p, T, w, I)                                                                                        \
  NUQ_VISIBLE int nuq_sparse_##p##_trsv_##w(int operation, T alpha, const nuq_sparse_matrix_##w* matrix,                      \
                                            nuq_sparse_descriptor descriptor, const T* x, T* y);                              \
  NUQ_VISIBLE int nuq_sparse_##p##_trsm_##w(int operation, T alpha, const nuq_sparse_matrix_##w* matrix,                      \
                                            nuq_sparse_descriptor descriptor, int layout, const T* x, I columns, I ldx, T* y, \
                                            I ldy);
NUQ_SPARSE_EACH_TYPE(NUQ_SPARSE_DECLARE)
#undef NUQ_SPARSE_DECLARE

/* Steps of iterative solvers for A * x = b, which make x better. A is square; operation is NUQ_SPARSE_AS_IS.
 *   symgs:        x := alpha * x, then one Gauss-Seidel sweep over the rows from the first to the last, and one back. CSR only;
 *                 with alpha 0, x isn't read
 *   symgs_mv:     the same, then y := A * x
 *   lu_smoother:  for real general matrices of blocks by rows, counted from 0. `added` (D) and `inverses` (E) have one block a
 *                 row, by rows:  r := b - A*x + D*x;  z := E * (r - L*z), row by row;  z := z - E*U*z, from the last row up;
 *                 x := x + z, where L and U are the blocks left and right of the diagonal. With D = 0 and E the inverse
 *                 diagonal blocks that is a symmetric block Gauss-Seidel step; with another D the steps lead to the solution
 *                 of (A - D) * x = b */
#define NUQ_SPARSE_DECLARE(p, T, w, I)                                                                                        \
  NUQ_VISIBLE int nuq_sparse_##p##_symgs_##w(int operation, const nuq_sparse_matrix_##w* matrix,                              \
                                             nuq_sparse_descriptor descriptor, T alpha, const T* b, T* x);                    \
  NUQ_VISIBLE int nuq_sparse_##p##_symgs_mv_##w(int operation, const nuq_sparse_matrix_##w* matrix,                           \
                                                nuq_sparse_descriptor descriptor, T alpha, const T* b, T* x, T* y);           \
  NUQ_VISIBLE int nuq_sparse_##p##_lu_smoother_##w(int operation, const nuq_sparse_matrix_##w* matrix,                        \
                                                   nuq_sparse_descriptor descriptor, const T* added, const T* inverses, T* x, \
                                                   const T* b);
NUQ_SPARSE_EACH_TYPE(NUQ_SPARSE_DECLARE)
#undef NUQ_SPARSE_DECLARE

/* Least-squares solutions by a sparse QR factorization, for real general matrices in csr with at least as many rows as columns:
 * x makes |A * x - b| smallest. A vector at a time: columns is 1, by rows ldx at most 1. Columns without entries keep their x.
 *   qr:            all of it, in one call
 *   qr_reorder:    analyses the pattern. Then set_qr_hint(handle, 1) may ask for dependent columns, whose x becomes 0
 *   qr_factorize:  factors the handle's values, or others in the same order; as often as wanted
 *   qr_solve:      x from b; as often as wanted
 *   qr_qmult:      only Q' * b, an element for each row of A, from which qr_rsolve makes x */
#define NUQ_SPARSE_DECLARE(p, T, w, I)                                                                                      \
  NUQ_VISIBLE int nuq_sparse_##p##_qr_##w(int operation, nuq_sparse_matrix_##w* matrix, nuq_sparse_descriptor descriptor,   \
                                          int layout, I columns, T* x, I ldx, const T* b, I ldb);                           \
  NUQ_VISIBLE int nuq_sparse_##p##_qr_factorize_##w(nuq_sparse_matrix_##w* matrix, const T* new_values);                    \
  NUQ_VISIBLE int nuq_sparse_##p##_qr_solve_##w(int operation, nuq_sparse_matrix_##w* matrix, const T* unused, int layout,  \
                                                I columns, T* x, I ldx, const T* b, I ldb);                                 \
  NUQ_VISIBLE int nuq_sparse_##p##_qr_qmult_##w(int operation, nuq_sparse_matrix_##w* matrix, int layout, I columns, T* x,  \
                                                I ldx, const T* b, I ldb);                                                  \
  NUQ_VISIBLE int nuq_sparse_##p##_qr_rsolve_##w(int operation, nuq_sparse_matrix_##w* matrix, int layout, I columns, T* x, \
                                                 I ldx, const T* b, I ldb);
NUQ_SPARSE_BOTH_WIDTHS(NUQ_SPARSE_DECLARE, s, float)
NUQ_SPARSE_BOTH_WIDTHS(NUQ_SPARSE_DECLARE, d, double)
#undef NUQ_SPARSE_DECLARE
#define NUQ_SPARSE_DECLARE(w, I)                                                                              \
  NUQ_VISIBLE int nuq_sparse_qr_reorder_##w(nuq_sparse_matrix_##w* matrix, nuq_sparse_descriptor descriptor); \
  NUQ_VISIBLE int nuq_sparse_set_qr_hint_##w(nuq_sparse_matrix_##w* matrix, int hint);
NUQ_SPARSE_EACH_WIDTH(NUQ_SPARSE_DECLARE)
#undef NUQ_SPARSE_DECLARE

/* Products with a sparse result, as a new handle of A's format with sorted lines; A and B have one format: csr, csc or bsr.
 *   spmm: op(A) * B
 *   sp2m: op(A) * op(B), at once or in steps; the descriptors must be general ones
 *   syrk: the upper triangle of A * A', or of A' * A for any other operation; A' is the conjugate transpose (not for csc)
 *   sypr: A * B * A' or A' * B * A, at once or in steps, for a symmetric or Hermitian B of which one triangle is stored; A' is
 *         conjugated if B is Hermitian (not for csc)
 * A handle that has no more than a row pointer is only good for the call that makes the rest, and for `destroy`. */
#define NUQ_SPARSE_DECLARE(w, I)                                                                                     \
  NUQ_VISIBLE int nuq_sparse_spmm_##w(int operation, const nuq_sparse_matrix_##w* a, const nuq_sparse_matrix_##w* b, \
                                      nuq_sparse_matrix_##w** c);                                                    \
  NUQ_VISIBLE int nuq_sparse_sp2m_##w(int operation_a, nuq_sparse_descriptor of_a, const nuq_sparse_matrix_##w* a,   \
                                      int operation_b, nuq_sparse_descriptor of_b, const nuq_sparse_matrix_##w* b,   \
                                      int request, nuq_sparse_matrix_##w** c);                                       \
  NUQ_VISIBLE int nuq_sparse_syrk_##w(int operation, const nuq_sparse_matrix_##w* a, nuq_sparse_matrix_##w** c);     \
  NUQ_VISIBLE int nuq_sparse_sypr_##w(int operation, const nuq_sparse_matrix_##w* a, const nuq_sparse_matrix_##w* b, \
                                      nuq_sparse_descriptor of_b, nuq_sparse_matrix_##w** c, int request);
NUQ_SPARSE_EACH_WIDTH(NUQ_SPARSE_DECLARE)
#undef NUQ_SPARSE_DECLARE

/* Products with a dense result of the caller's, by rows or by columns. Old elements of C aren't read where beta is 0. A and B
 * are both csr, both csc or both bsr; syrkd and syprd take csr.
 *   spmmd: C := op(A) * B
 *   sp2md: C := alpha * op(A) * op(B) + beta * C; the descriptors must be general ones, and blocks by rows count from 0, those
 *          by columns from 1
 *   syrkd: the upper triangle of C := alpha * A * A' + beta * C, or with A' * A for any other operation; A' is the conjugate
 *          transpose; the lower triangle isn't touched
 *   syprd: C := alpha * A * B * A' + beta * C, or with A' * B * A, for a dense B in C's layout */
#define NUQ_SPARSE_DECLARE(p, T, w, I)                                                                                         \
  NUQ_VISIBLE int nuq_sparse_##p##_spmmd_##w(int operation, const nuq_sparse_matrix_##w* a, const nuq_sparse_matrix_##w* b,    \
                                             int layout, T* c, I ldc);                                                         \
  NUQ_VISIBLE int nuq_sparse_##p##_sp2md_##w(int operation_a, nuq_sparse_descriptor of_a, const nuq_sparse_matrix_##w* a,      \
                                             int operation_b, nuq_sparse_descriptor of_b, const nuq_sparse_matrix_##w* b,      \
                                             T alpha, T beta, T* c, int layout, I ldc);                                        \
  NUQ_VISIBLE int nuq_sparse_##p##_syrkd_##w(int operation, const nuq_sparse_matrix_##w* a, T alpha, T beta, T* c, int layout, \
                                             I ldc);                                                                           \
  NUQ_VISIBLE int nuq_sparse_##p##_syprd_##w(int operation, const nuq_sparse_matrix_##w* a, const T* b, int b_layout, I ldb,   \
                                             T alpha, T beta, T* c, int c_layout, I ldc);
NUQ_SPARSE_EACH_TYPE(NUQ_SPARSE_DECLARE)
#undef NUQ_SPARSE_DECLARE

/* C := alpha * op(A) + B, as a new handle; A and B are both csr or both bsr, with blocks of one size. */
#define NUQ_SPARSE_DECLARE(p, T, w, I)                                                             \
  NUQ_VISIBLE int nuq_sparse_##p##_add_##w(int operation, const nuq_sparse_matrix_##w* a, T alpha, \
                                           const nuq_sparse_matrix_##w* b, nuq_sparse_matrix_##w** c);
NUQ_SPARSE_EACH_TYPE(NUQ_SPARSE_DECLARE)
#undef NUQ_SPARSE_DECLARE

/* Hints: this operation on this kind of matrix will be called so many times. `optimize` prepares the handle for them; products
 * keep their results, up to the order of sums. While the memory hint allows further copies, 199 and 299 products with a
 * general matrix are no counts: they ask for padded slices of rows, or for diagonals, without a look at the matrix. */
#define NUQ_SPARSE_DECLARE_VECTOR_HINT(name, w, I)                                               \
  NUQ_VISIBLE int nuq_sparse_set_##name##_hint_##w(nuq_sparse_matrix_##w* matrix, int operation, \
                                                   nuq_sparse_descriptor descriptor, I calls);
#define NUQ_SPARSE_DECLARE_MATRIX_HINT(name, w, I)                                                                      \
  NUQ_VISIBLE int nuq_sparse_set_##name##_hint_##w(nuq_sparse_matrix_##w* matrix, int operation,                        \
                                                   nuq_sparse_descriptor descriptor, int dense_layout, I dense_columns, \
                                                   I calls);
#define NUQ_SPARSE_DECLARE(w, I)                                                           \
  NUQ_SPARSE_DECLARE_VECTOR_HINT(mv, w, I)                                                 \
  NUQ_SPARSE_DECLARE_VECTOR_HINT(dotmv, w, I)                                              \
  NUQ_SPARSE_DECLARE_VECTOR_HINT(sv, w, I)                                                 \
  NUQ_SPARSE_DECLARE_VECTOR_HINT(symgs, w, I)                                              \
  NUQ_SPARSE_DECLARE_VECTOR_HINT(lu_smoother, w, I)                                        \
  NUQ_SPARSE_DECLARE_MATRIX_HINT(mm, w, I)                                                 \
  NUQ_SPARSE_DECLARE_MATRIX_HINT(sm, w, I)                                                 \
  NUQ_VISIBLE int nuq_sparse_set_memory_hint_##w(nuq_sparse_matrix_##w* matrix, int hint); \
  NUQ_VISIBLE int nuq_sparse_optimize_##w(nuq_sparse_matrix_##w* matrix);
NUQ_SPARSE_EACH_WIDTH(NUQ_SPARSE_DECLARE)
#undef NUQ_SPARSE_DECLARE

/* A few eigenvalues of large symmetric matrices, and singular values of any matrix, in csr or bsr.
 *   ev:  A x = w x
 *   gv:  A x = w B x, with B positive definite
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
  NUQ_SPARSE_EIG_VECTORS = 6,   /* 1: Krylov-Schur computes vectors too, and true residuals in place of estimates */
  NUQ_SPARSE_EIG_ABSOLUTE = 7,  /* 1: residuals aren't divided by their value */
  NUQ_SPARSE_EIG_CHECK = 8,     /* 1: true residuals in every iteration */
  NUQ_SPARSE_EIG_PARAMETERS = 9 /* how many elements there are */
};
#define NUQ_SPARSE_DECLARE(p, T, w, I)                                                                                      \
  NUQ_VISIBLE int nuq_sparse_##p##_ev_##w(const char* which, I* parameters, nuq_sparse_matrix_##w* a,                       \
                                          nuq_sparse_descriptor of_a, I k, I* found, T* values, T* vectors, T* residuals);  \
  NUQ_VISIBLE int nuq_sparse_##p##_gv_##w(const char* which, I* parameters, nuq_sparse_matrix_##w* a,                       \
                                          nuq_sparse_descriptor of_a, nuq_sparse_matrix_##w* b, nuq_sparse_descriptor of_b, \
                                          I k, I* found, T* values, T* vectors, T* residuals);                              \
  NUQ_VISIBLE int nuq_sparse_##p##_svd_##w(const char* which, const char* side, I* parameters, nuq_sparse_matrix_##w* a,    \
                                           nuq_sparse_descriptor of_a, I k, I* found, T* values, T* left, T* right,         \
                                           T* residuals);
NUQ_SPARSE_BOTH_WIDTHS(NUQ_SPARSE_DECLARE, s, float)
NUQ_SPARSE_BOTH_WIDTHS(NUQ_SPARSE_DECLARE, d, double)
#undef NUQ_SPARSE_DECLARE

NUQ_EXTERN_C_END

#endif
