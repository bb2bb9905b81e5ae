/* Graph algorithms in the language of linear algebra: sparse matrices and vectors multiplied over semirings:
 *
 *   nuq_graph_matrix_create_internal(&a);
 *   nuq_graph_matrix_set_csr_internal(a, rows, columns, starts, NUQ_GRAPH_INDEX_INT64, indices, NUQ_GRAPH_INDEX_INT32, values,
 *                                     NUQ_GRAPH_FP32);
 *   nuq_graph_vector_create_internal(&x), nuq_graph_vector_create_internal(&y);
 *   nuq_graph_vector_set_dense_internal(x, columns, numbers, NUQ_GRAPH_FP32);
 *   nuq_graph_mxv_internal(y, NULL, NUQ_GRAPH_REPLACE, NUQ_GRAPH_PLUS_TIMES_FP32, a, x, NULL, 0, 0);
 *   if (nuq_graph_vector_get_dense_internal(y, &length, &result, &type) == NUQ_GRAPH_SUCCESS) {
 *     for (i = 0; i < length; ++i) printf("%d: %g\n", i, ((float*)result)[i]);
 *   } else {  // a row of A is empty
 *     nuq_graph_vector_get_sparse_internal(y, &length, &entries, &places, &place_type, &result, &type);
 *     for (i = 0; i < entries; ++i) printf("%d: %g\n", ((int32_t*)places)[i], ((float*)result)[i]);
 *   }
 *   nuq_graph_vector_destroy_internal(&y);  // and its arrays with it
 *
 * A row of A without entries has no result, and makes y sparse: the values of the other rows stand one behind the other, also
 * in an array that you gave y, and `places` names their rows, as numbers of the width that
 * `place_type` tells.
 *
 * The names end in _internal, and are meant for callers all the same.
 *
 * Arrays that a caller installs stay the caller's and must live as long as the record uses them. No record may take part in two
 * calls at once. */
#ifndef NUQ_GRAPH_H
#define NUQ_GRAPH_H

#include <nuq/export.h>

#include <stdint.h>

typedef struct nuq_graph_matrix* nuq_graph_matrix_t;
typedef struct nuq_graph_vector* nuq_graph_vector_t;
typedef struct nuq_graph_descriptor* nuq_graph_descriptor_t;

typedef enum nuq_graph_status {
  NUQ_GRAPH_SUCCESS = 0,
  NUQ_GRAPH_NULL = 1, /* a handle is missing */
  NUQ_GRAPH_NO_MEMORY = 2,
  NUQ_GRAPH_INVALID = 3,
  NUQ_GRAPH_FAILED = 4,
  NUQ_GRAPH_UNSUPPORTED = 5
} nuq_graph_status;

/* Entries of pointer and index arrays. */
typedef enum nuq_graph_index_type { NUQ_GRAPH_INDEX_INT32 = 1, NUQ_GRAPH_INDEX_INT64 = 2 } nuq_graph_index_type;

/* Entries of values arrays; a bool is one byte, set when it isn't 0. */
typedef enum nuq_graph_value_type {
  NUQ_GRAPH_BOOL = 0,
  NUQ_GRAPH_INT32 = 1,
  NUQ_GRAPH_INT64 = 2,
  NUQ_GRAPH_FP32 = 3,
  NUQ_GRAPH_FP64 = 4
} nuq_graph_value_type;

/* What a product computes with. Any: one of the products, whichever comes first. First, second: a product is that input's
 * value, and the other input's values aren't read. With a vector x it is always the value of x: mxv takes "second" for that,
 * vxm takes both. Pair: a product is 1, and no values are read. The codes left out aren't in use. */
typedef enum nuq_graph_semiring {
  NUQ_GRAPH_PLUS_TIMES_FP32 = 0,
  NUQ_GRAPH_PLUS_TIMES_INT32 = 2,
  NUQ_GRAPH_PLUS_TIMES_INT64 = 3,
  NUQ_GRAPH_PLUS_FIRST_FP32 = 4,
  NUQ_GRAPH_PLUS_SECOND_FP32 = 5,
  NUQ_GRAPH_MIN_PLUS_INT32 = 7,
  NUQ_GRAPH_ANY_FIRST_FP32 = 15,
  NUQ_GRAPH_ANY_FIRST_INT32 = 16,
  NUQ_GRAPH_ANY_SECOND_FP32 = 17,
  NUQ_GRAPH_ANY_SECOND_INT32 = 19,
  NUQ_GRAPH_ANY_PAIR_BOOL = 21,
  NUQ_GRAPH_PLUS_PAIR_INT32 = 22,
  NUQ_GRAPH_PLUS_PAIR_INT64 = 23,
  NUQ_GRAPH_MIN_SECOND_INT32 = 24,
  NUQ_GRAPH_MIN_FIRST_INT32 = 26
} nuq_graph_semiring;

/* How a product meets what the output held before. Only a dense y can be joined: by the sum with PLUS_SECOND_FP32 (in x A with
 * PLUS_FIRST_FP32), by the lesser one with the semirings of minima. */
typedef enum nuq_graph_accumulator { NUQ_GRAPH_REPLACE = 0, NUQ_GRAPH_ADD = 1, NUQ_GRAPH_KEEP_LESS = 3 } nuq_graph_accumulator;

typedef enum nuq_graph_property {
  NUQ_GRAPH_ROWS = 0,    /* int64_t; the length of a vector */
  NUQ_GRAPH_COLUMNS = 1, /* int64_t */
  NUQ_GRAPH_ENTRIES = 2, /* int64_t */
  NUQ_GRAPH_HAS_CSR = 3, /* one byte, 0 or 1, as the following ones */
  NUQ_GRAPH_HAS_CSC = 4,
  NUQ_GRAPH_HAS_DENSE = 5,
  NUQ_GRAPH_HAS_SPARSE = 6
} nuq_graph_property;

/* Fields and values for nuq_graph_descriptor_set_field_internal. */
typedef enum nuq_graph_field {
  NUQ_GRAPH_OUTPUT = 0,
  NUQ_GRAPH_INPUT0 = 1,
  NUQ_GRAPH_INPUT1 = 2,
  NUQ_GRAPH_MASK = 3
} nuq_graph_field;
typedef enum nuq_graph_field_value {
  NUQ_GRAPH_COMPLEMENT = 1,    /* of a mask, unless it is a matrix with a pattern */
  NUQ_GRAPH_TRANSPOSE = 2,     /* of an input */
  NUQ_GRAPH_STRUCTURE = 4,     /* of INPUT0, or of a matrix that is the mask: its values aren't read */
  NUQ_GRAPH_KEEP_STRUCTURE = 5 /* of an output: it has an entry wherever the mask has one */
} nuq_graph_field_value;

NUQ_FUNCTIONS_BEGIN

/* Matrices. A null array leaves the one that the matrix holds. After writing into an array of yours, hand it in again: the
 * matrix may have made others from its old contents. Pointers are places in the other two arrays, of which the first needn't be
 * 0. A matrix needs no values for products that don't read them.
 * The getters build the half that is missing; each answer may be null, and without `values` no values are made. */
nuq_graph_status nuq_graph_matrix_create_internal(nuq_graph_matrix_t* matrix);
nuq_graph_status nuq_graph_matrix_destroy_internal(nuq_graph_matrix_t* matrix);
nuq_graph_status nuq_graph_matrix_set_csr_internal(nuq_graph_matrix_t matrix, int64_t nrows, int64_t ncols, void* row_ptr,
                                                   uint32_t row_ptr_type, void* col_idx, uint32_t col_idx_type, void* values,
                                                   uint32_t value_type);
nuq_graph_status nuq_graph_matrix_set_csc_internal(nuq_graph_matrix_t matrix, int64_t nrows, int64_t ncols, void* col_ptr,
                                                   uint32_t col_ptr_type, void* row_idx, uint32_t row_idx_type, void* values,
                                                   uint32_t value_type);
nuq_graph_status nuq_graph_matrix_get_csr_internal(nuq_graph_matrix_t matrix, int64_t* nrows, int64_t* ncols, void** row_ptr,
                                                   uint32_t* row_ptr_type, void** col_idx, uint32_t* col_idx_type,
                                                   void** values, uint32_t* value_type);
nuq_graph_status nuq_graph_matrix_get_csc_internal(nuq_graph_matrix_t matrix, int64_t* nrows, int64_t* ncols, void** col_ptr,
                                                   uint32_t* col_ptr_type, void** row_idx, uint32_t* row_idx_type,
                                                   void** values, uint32_t* value_type);
nuq_graph_status nuq_graph_matrix_get_property_internal(nuq_graph_matrix_t matrix, uint32_t property, void* answer);

/* Vectors: dense, or sparse with ascending indices. One that has become sparse is no y for another product with a dense x,
 * which answers 3, until set_dense gives it an array again; a new vector serves as well. */
nuq_graph_status nuq_graph_vector_create_internal(nuq_graph_vector_t* vector);
nuq_graph_status nuq_graph_vector_destroy_internal(nuq_graph_vector_t* vector);
nuq_graph_status nuq_graph_vector_set_dense_internal(nuq_graph_vector_t vector, int64_t length, void* values,
                                                     uint32_t value_type);
nuq_graph_status nuq_graph_vector_get_dense_internal(nuq_graph_vector_t vector, int64_t* length, void** values,
                                                     uint32_t* value_type);
nuq_graph_status nuq_graph_vector_set_sparse_internal(nuq_graph_vector_t vector, int64_t length, int64_t nnz, void* indices,
                                                      uint32_t index_type, void* values, uint32_t value_type);
nuq_graph_status nuq_graph_vector_get_sparse_internal(nuq_graph_vector_t vector, int64_t* length, int64_t* nnz, void** indices,
                                                      uint32_t* index_type, void** values, uint32_t* value_type);
nuq_graph_status nuq_graph_vector_get_property_internal(nuq_graph_vector_t vector, uint32_t property, void* answer);

/* Descriptors say how an operation reads its inputs and its mask. Fields are only ever added. */
nuq_graph_status nuq_graph_descriptor_create_internal(nuq_graph_descriptor_t* descriptor);
nuq_graph_status nuq_graph_descriptor_destroy_internal(nuq_graph_descriptor_t* descriptor);
nuq_graph_status nuq_graph_descriptor_set_field_internal(nuq_graph_descriptor_t descriptor, int32_t field, int32_t value);

/* Operations. Mask and descriptor may be null; the two last arguments of the products are 0. A vector without entries is no
 * mask: it lets everything through. A and x have values of one type, unless mxv has A's structure: in vxm, x is INPUT0.
 *   mxm: C = A B. An input whose values aren't read, as with first, second and pair, needs a mask
 *   mxv: y = A x
 *   vxm: y = x A, which takes a matrix given by rows as the columns of its transpose */
nuq_graph_status nuq_graph_mxm_internal(nuq_graph_matrix_t c, nuq_graph_matrix_t mask, uint32_t accumulator, uint32_t semiring,
                                        nuq_graph_matrix_t a, nuq_graph_matrix_t b, nuq_graph_descriptor_t descriptor,
                                        uint32_t reserved1, uint32_t reserved2);
nuq_graph_status nuq_graph_mxv_internal(nuq_graph_vector_t y, nuq_graph_vector_t mask, uint32_t accumulator, uint32_t semiring,
                                        nuq_graph_matrix_t a, nuq_graph_vector_t x, nuq_graph_descriptor_t descriptor,
                                        uint32_t reserved1, uint32_t reserved2);
nuq_graph_status nuq_graph_vxm_internal(nuq_graph_vector_t y, nuq_graph_vector_t mask, uint32_t accumulator, uint32_t semiring,
                                        nuq_graph_vector_t x, nuq_graph_matrix_t a, nuq_graph_descriptor_t descriptor,
                                        uint32_t reserved1, uint32_t reserved2);
/* In place: `c` is `a`. */
nuq_graph_status nuq_graph_transpose_internal(nuq_graph_matrix_t c, nuq_graph_matrix_t mask, uint32_t accumulator,
                                              nuq_graph_matrix_t a, nuq_graph_descriptor_t descriptor);
/* Work done once that later products of this matrix then find done. */
nuq_graph_status nuq_graph_optimize_mxm_internal(nuq_graph_matrix_t a);
nuq_graph_status nuq_graph_optimize_mxv_internal(nuq_graph_matrix_t a);

NUQ_FUNCTIONS_END

#endif
