/* Restricts grammar.def to the rows of one element type, so that a unit of the build makes a quarter of the names. The includer
 * defines NUQ_LETTER, NUQ_ELEMENT and NUQ_COMPLEX (0 or 1) first. */
#include "sparse_blas/kernels/grammar.h"

#undef NUQ_TYPES
#if NUQ_COMPLEX
#define NUQ_TYPES(codes, row, ...) \
  codes(row, NUQ_LETTER, NUQ_ELEMENT, __VA_ARGS__) codes##_CZ(row, NUQ_LETTER, NUQ_ELEMENT, __VA_ARGS__)
#else
#define NUQ_TYPES(codes, row, ...) codes(row, NUQ_LETTER, NUQ_ELEMENT, __VA_ARGS__)
#endif
