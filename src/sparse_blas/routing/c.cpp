// Makes the routines for std::complex<float>, with the rows only complex types have.
#define NUQ_LETTER c
#define NUQ_ELEMENT std::complex<float>
#define NUQ_COMPLEX 1
#include "sparse_blas/routing/one_type.hpp"
