// Hands one_type.hpp the letter and type of double precision complex elements.
#define NUQ_LETTER z
#define NUQ_ELEMENT std::complex<double>
#define NUQ_COMPLEX 1
#include "sparse_blas/routing/one_type.hpp"
