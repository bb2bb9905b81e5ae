/*
 * Enters find_diag, which takes void as its element type, under four names for each of two index
 * widths.
 */
#include "platform/kernels/registry.hpp"
#include "platform/kernels/sparse/dia.hpp"
#include "sparse_blas/kernels/stubs.hpp"

namespace nuq::sparse {
namespace {

#define NUQ_FIND_DIAG(letters)                                                   \
  NUQ_KERNEL(nuq_spblas_find_diag_par_##letters, find_diag<void, std::int64_t>), \
      NUQ_KERNEL(nuq_spblas_lp64_find_diag_par_##letters, find_diag<void, std::int32_t>)
// All four pairs of letters lead to the same two functions.
const kernel_rows names_without_a_type{NUQ_FIND_DIAG(ln), NUQ_FIND_DIAG(lu), NUQ_FIND_DIAG(un), NUQ_FIND_DIAG(uu)};

}  // namespace
}  // namespace nuq::sparse
