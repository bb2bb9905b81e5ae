// Enters the sparse kernels for complex numbers of single precision.
#define NUQ_LETTER c
#define NUQ_ELEMENT std::complex<float>
#define NUQ_COMPLEX 1
#include "platform/kernels/sparse/names/one_type.hpp"
