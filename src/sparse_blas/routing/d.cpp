// Makes the routines for double, without the rows for complex types.
#define NUQ_LETTER d
#define NUQ_ELEMENT double
#define NUQ_COMPLEX 0
#include "sparse_blas/routing/one_type.hpp"
