// Sets letter, element type and complex flag before one_type.hpp is included.
#define NUQ_LETTER z
#define NUQ_ELEMENT std::complex<double>
#define NUQ_COMPLEX 1
#include "sparse_blas/drivers/one_type.hpp"
