// Enters the sparse kernels for complex numbers of double precision.
#define NUQ_LETTER z
#define NUQ_ELEMENT std::complex<double>
#define NUQ_COMPLEX 1
#include "platform/kernels/sparse/names/one_type.hpp"
