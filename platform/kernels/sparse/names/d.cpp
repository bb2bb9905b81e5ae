#define NUQ_LETTER d
#define NUQ_ELEMENT double
#define NUQ_COMPLEX 0
#include "platform/kernels/sparse/names/one_type.hpp"

// One product has a second name in this type.
namespace nuq::sparse {
const kernel_rows second_name{K(dcsr1ng__f__gemvout_par, double, csr_mv_range)};
}
