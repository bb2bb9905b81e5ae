// Sequences of rotations from the left, whose names have their pivot and direction; and one rotation for each pair of elements.

#include "lapack/kernels/stubs.hpp"
#include "platform/core/lapack/kernel_library.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// The kernel's callers pass no letters: side, pivot and direction are fixed for each instance and
// handed to the general routine here.
template <class T, auto* routine, char pivot, char direction>
void rotate_rows(const index_t* m, const index_t* n, const real_of<T>* c, const real_of<T>* s, T* a, const index_t* lda) {
  // The routine takes its letters by address, so they need a place in memory. No null follows
  // them; the three ones at the end of the call are the lengths of the three strings.
  const char letters[] = {pivot, direction};
  routine("L", &letters[0], &letters[1], m, n, c, s, a, lda, 1, 1, 1);
}

// The last two letters of a name repeat the template arguments, as in lvb for 'V' and 'B', and
// must be changed together.
#define K(name, T, family)                                                                               \
  NUQ_KERNEL(nuq_lapack_ps_##name##lasr_lvf, rotate_rows<T, nuq_lapack_ref_##name##lasr, 'V', 'F'>),     \
      NUQ_KERNEL(nuq_lapack_ps_##name##lasr_lvb, rotate_rows<T, nuq_lapack_ref_##name##lasr, 'V', 'B'>), \
      NUQ_KERNEL(nuq_lapack_ps_##name##lasr_ltf, rotate_rows<T, nuq_lapack_ref_##name##lasr, 'T', 'F'>), \
      NUQ_KERNEL(nuq_lapack_ps_##name##lasr_ltb, rotate_rows<T, nuq_lapack_ref_##name##lasr, 'T', 'B'>), \
      NUQ_KERNEL(nuq_lapack_ps_##name##lasr_lbf, rotate_rows<T, nuq_lapack_ref_##name##lasr, 'B', 'F'>), \
      NUQ_KERNEL(nuq_lapack_ps_##name##lasr_lbb, rotate_rows<T, nuq_lapack_ref_##name##lasr, 'B', 'B'>), \
      NUQ_KERNEL(nuq_lapack_ps_##name##lartv, nuq_lapack_ref_##name##lartv),
const kernel_rows rows = {NUQ_SDCZ(, , )};
#undef K

}  // namespace
}  // namespace nuq
