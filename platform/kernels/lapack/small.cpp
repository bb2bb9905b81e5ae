// Small matrices, norms and short reflectors: the unthreaded routines do the whole job, argument checks and workspace questions
// included.

#include <algorithm>

#include "blas/kernels.hpp"
#include "lapack/kernels/stubs.hpp"
#include "lapack/solve/right_sides.hpp"
#include "platform/core/lapack/kernel_library.hpp"
#include "platform/core/reference/substitution.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

using family::ints;
using family::letter;

// The routine takes a count of its own beside m and n. It gets the smaller of the two, so a 5 by 3
// matrix is factored through all 3 of its columns.
template <class T>
void factor_without_pivots(ints m, ints n, T* a, ints lda, index_t* info) {
  const index_t all = std::min(*m, *n);
  core::xgetrfnpi(m, n, &all, a, lda, info);
}

// The inverse from these factors: columns of U's inverse, from the last on, lose what L adds to them.
template <class T>
void invert_without_pivots(ints n, T* a, ints lda, T* work, ints lwork, index_t* info) {
  const T minus_one = -1, one = 1;
  const index_t step = 1;
  const bool asks = *lwork == -1;
  *info = *n < 0 ? -1 : *lda < std::max<index_t>(*n, 1) ? -3 : !asks && *lwork < std::max<index_t>(*n, 1) ? -5 : 0;
  if (*info != 0) return;
  if (asks) {
    // A workspace question is answered with at least 1, the least that the check above accepts,
    // and leaves the matrix as it is.
    work[0] = static_cast<real_of<T>>(std::max<index_t>(*n, 1));
    return;
  }
  // Only U is inverted in place; the multipliers of L below the diagonal are still needed by the
  // loop.
  core::xtrtri("U", "N", n, a, lda, info);
  if (*info != 0) return;
  // The inverse X satisfies X L = inverse of U, and L has ones on its diagonal, so the last column
  // is finished already. Each column needs the finished ones to its right, hence the order from
  // right to left.
  for (index_t j = *n - 2; j >= 0; --j) {
    const index_t right = *n - 1 - j;
    T* const column = a + j * *lda;
    // The multipliers share their places with the result, so they move to work before those places
    // become 0, which is what U's inverse has there. For n = 3 and j = 0, two multipliers are
    // moved.
    std::copy_n(column + j + 1, right, work);
    std::fill_n(column + j + 1, right, T{});
    reference::gemv("N", n, &right, &minus_one, column + *lda, lda, work, &step, &one, column, &step);
  }
}

// The archive refuses its own answer for an empty matrix.
template <class T, auto* routine>
void invert(ints n, T* a, ints lda, const index_t* ipiv, T* work, ints lwork, index_t* info) {
  routine(n, a, lda, ipiv, work, lwork, info);
  // This has to come after the routine, whose answer it replaces.
  if (*lwork == -1 && *n == 0) *work = 1;
}

// The archive's solves multiply by the diagonal's reciprocals, which are infinite for the smallest pivots.
template <class T, auto* routine>
void solve(letter trans, ints n, ints nrhs, const T* a, ints lda, const index_t* ipiv, T* b, ints ldb, index_t* info) {
  // The checks come first because the search for small pivots reads the diagonal through n and
  // lda. Refused arguments go to the routine, which then reports them itself.
  const bool refused =
      !is_one_of(trans, "NTC") || *n < 0 || *nrhs < 0 || *lda < std::max<index_t>(*n, 1) || *ldb < std::max<index_t>(*n, 1);
  // Diagonal element i is lda + 1 places after the one before it: with lda = 5, element 2 is at
  // place 12.
  if (refused || !has_small_divisor<T>(*n, [=](index_t i) { return a[i * (*lda + 1)]; }))
    return routine(trans, n, nrhs, a, lda, ipiv, b, ldb, info, 1);
  const T one = 1;
  const index_t first = 1, forward = 1, backward = -1;
  const bool is_plain = same_letter(trans, 'N');
  // The factors give A = P L U, so a plain solve swaps the rows of B, then goes through L and U. A
  // transposed one meets the factors in reverse: U, L, and last the swaps, from the last to the
  // first.
  if (is_plain) core::xlaswp(nrhs, b, ldb, &first, n, ipiv, &forward);
  // Only L has ones on its diagonal that aren't stored, so "U" as the last letter goes with L in
  // both orders. Passing trans itself keeps 'C' conjugated.
  xtrsm("L", is_plain ? "L" : "U", trans, is_plain ? "U" : "N", n, nrhs, &one, a, lda, b, ldb);
  xtrsm("L", is_plain ? "U" : "L", trans, is_plain ? "N" : "U", n, nrhs, &one, a, lda, b, ldb);
  if (!is_plain) core::xlaswp(nrhs, b, ldb, &first, n, ipiv, &backward);
  *info = 0;
}

// The three potrf names share one routine, so a name that fixes the triangle still needs the
// routine's full list of arguments.
#define NUQ_SMALL(letter)                                                             \
  NUQ_KERNEL(nuq_lapack_ps_##letter##getrf_small, nuq_lapack_x##letter##getrf),       \
      NUQ_KERNEL(nuq_lapack_ps_##letter##geqrf_small, nuq_lapack_x##letter##geqrf),   \
      NUQ_KERNEL(nuq_lapack_ps_##letter##potrf_small, nuq_lapack_x##letter##potrf),   \
      NUQ_KERNEL(nuq_lapack_ps_##letter##potrf_u_small, nuq_lapack_x##letter##potrf), \
      NUQ_KERNEL(nuq_lapack_ps_##letter##potrf_l_small, nuq_lapack_x##letter##potrf), \
      NUQ_KERNEL(nuq_lapack_ps_x##letter##lansy, nuq_lapack_ref_##letter##lansy)

const kernel_rows rows = {
    NUQ_SMALL(s),
    NUQ_SMALL(d),
    NUQ_SMALL(c),
    NUQ_SMALL(z),
    NUQ_KERNEL(nuq_lapack_ps_xclanhe, nuq_lapack_ref_clanhe),
    NUQ_KERNEL(nuq_lapack_ps_xzlanhe, nuq_lapack_ref_zlanhe),
    NUQ_KERNEL(nuq_lapack_ps_dlarfx, nuq_lapack_dlarfx),
    NUQ_KERNEL(nuq_lapack_ps_clarfx, nuq_lapack_clarfx),
};

#define K(name, T, family)                                                                    \
  NUQ_KERNEL(nuq_lapack_ps_##name##getrfnp_small, factor_without_pivots<T>),                  \
      NUQ_KERNEL(nuq_lapack_ps_##name##getrinp_small, invert_without_pivots<T>),              \
      NUQ_KERNEL(nuq_lapack_ps_##name##getrs_small, solve<T, nuq_lapack_ref_##name##getrs>),  \
      NUQ_KERNEL(nuq_lapack_ps_##name##getri_small, invert<T, nuq_lapack_ref_##name##getri>), \
      NUQ_KERNEL(nuq_lapack_ps_##name##getc2, nuq_lapack_ref_##name##getc2),
// Each K entry ends with a comma, so none stands between NUQ_SDCZ and the entry after it.
const kernel_rows small_matrices = {
    NUQ_SDCZ(, , ) NUQ_KERNEL(nuq_lapack_ps_ssytrf_u_small, nuq_lapack_ref_ssytf2),
    NUQ_KERNEL(nuq_lapack_ps_ssytrf_l_small, nuq_lapack_ref_ssytf2),
    NUQ_KERNEL(nuq_lapack_ps_dsytrf_u_small, nuq_lapack_ref_dsytf2),
    NUQ_KERNEL(nuq_lapack_ps_dsytrf_l_small, nuq_lapack_ref_dsytf2),
    NUQ_KERNEL(nuq_lapack_ps_cspr, nuq_lapack_ref_cspr),
    NUQ_KERNEL(nuq_lapack_ps_slasd3, nuq_lapack_ref_slasd3),
    NUQ_KERNEL(nuq_lapack_ps_dlasd3, nuq_lapack_ref_dlasd3),
    NUQ_KERNEL(nuq_lapack_ps_slasd4, nuq_lapack_ref_slasd4),
    NUQ_KERNEL(nuq_lapack_ps_dlasd4, nuq_lapack_ref_dlasd4),
};
#undef K

}  // namespace
}  // namespace nuq
