// Enters the sparse kernels for real numbers of single precision.
#define NUQ_LETTER s
#define NUQ_ELEMENT float
#define NUQ_COMPLEX 0
#include "platform/kernels/sparse/names/one_type.hpp"
