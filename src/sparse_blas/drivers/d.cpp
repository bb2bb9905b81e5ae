#define NUQ_LETTER d
#define NUQ_ELEMENT double
#define NUQ_COMPLEX 0
#include "sparse_blas/drivers/one_type.hpp"

// One product has a second name in this type.
K_RANGE(dcsr1ng__f__gemvout, double, csr_mv_range)
