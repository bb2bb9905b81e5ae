// Hands one_type.hpp the letter, type and realness of float elements.
#define NUQ_LETTER s
#define NUQ_ELEMENT float
#define NUQ_COMPLEX 0
#include "sparse_blas/routing/one_type.hpp"
