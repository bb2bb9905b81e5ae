// Triangular solves with several right-hand sides. Products do the work on large triangles. Small ones are where the BLAS
// underneath is slow, and what factorizations and sparse solvers need most: they are solved here, for as many right-hand
// sides at once as a vector register holds.

#include "blas/kernels.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/blas/small_triangle.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// Some rows stay in registers while everything above them is subtracted.
template <int rows, class T>
NUQ_INLINE_IN_CLONES void substitute(const small_triangle<T>& s, row<T>* x, index_t first) {
  constexpr index_t parts = is_complex<T> ? 2 : 1;
  row<T> sum[rows];
  for (int r = 0; r < rows; ++r) sum[r] = x[first + r];
  const auto* factors = s.elements + first * parts;
  for (index_t p = 0; p < first; ++p, factors += s.order * parts)
    for (int r = 0; r < rows; ++r) subtract(sum[r], factors + r * parts, x[p]);
  for (int p = 0; p < rows; ++p, factors += s.order * parts) {
    multiply(sum[p], factors + p * parts);
    for (int r = p + 1; r < rows; ++r) subtract(sum[r], factors + r * parts, sum[p]);
  }
  for (int r = 0; r < rows; ++r) x[first + r] = sum[r];
}

template <class T>
NUQ_INLINE_IN_CLONES void solve_rows(const small_triangle<T>& s, row<T>* x) {
  constexpr int rows = is_complex<T> ? 3 : 6;
  index_t first = 0;
  for (; first + rows <= s.order; first += rows) substitute<rows>(s, x, first);
  for (; first < s.order; ++first) substitute<1>(s, x, first);
}

#define K(name, T, family)                                                                 \
  NUQ_PROCESSOR_CLONES void solve(const small_triangle<T>& s) {                            \
    for_each_side(s, [&](row<T>* x) __attribute__((always_inline)) { solve_rows(s, x); }); \
  }
NUQ_SDCZ(, , )
#undef K

template <class T>
void solve_in_halves(const triangular_problem<T, op_trsm>& p) {
  constexpr index_t largest = small_triangle<T>::largest;
  if (p.order() > largest) return p.run_in_halves(largest, xgemm, solve_in_halves<T>);
  small_triangle<T> triangle(p);
  for (index_t i = 0; i < p.order(); ++i) triangle.at(i, i) = T{1} / triangle.at(i, i);
  solve(triangle);
}

template <class T>
void trsm(NUQ_ARGS_trsm(T, real_of<T>, index_t), int, int, int, int) {
  const auto p = make_triangular_problem<op_trsm, T>(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
  // Too few to fill a register: the vector routines inside of the BLAS are faster.
  constexpr index_t few = is_complex<T> ? 8 : 4;
  if (p.others() < few || p.alpha == T{}) return p.pass_to(reference::trsm);
  solve_in_halves(p);
}

#define K(name, T, family) NUQ_KERNEL(nuq_blas_x##name##trsm, trsm<T>),
const kernel_rows rows = {NUQ_SDCZ(, , )};
#undef K

}  // namespace
}  // namespace nuq
