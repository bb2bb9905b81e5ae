// Triangular solves with several right-hand sides. Products do the work on large triangles. Small ones are where the BLAS
// underneath is slow, and what factorizations and sparse solvers need most: they are solved here, for as many right-hand
// sides at once as a vector register holds.

#include "blas/kernels.hpp"
#include "platform/core/reference/substitution.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/blas/triangular/small_triangle.hpp"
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
bool needs_division(const triangular_problem<T, op_trsm>& p) {
  return p.diag == 'N' && has_small_divisor<T>(p.order(), [&](index_t i) { return p.a[i * (p.lda + 1)]; });
}

template <class T>
void solve_by_division(small_triangle<T>& s, T alpha) {
  for (index_t j = 0; j < s.columns; ++j) {
    T* const x = s.b + j * s.column_step;
    if (alpha != T{1})
      for (index_t i = 0; i < s.order; ++i) x[i * s.row_step] *= alpha;
    solve_dividing(s.order, s.order, true, [&](index_t i, index_t k) { return s.at(i, k); }, x, s.row_step);
  }
}

template <class T>
void solve_in_halves(const triangular_problem<T, op_trsm>& p) {
  constexpr index_t largest = small_triangle<T>::largest;
  if (p.order() > largest) return p.run_in_halves(largest, xgemm, solve_in_halves<T>);
  small_triangle<T> triangle(p);
  if (needs_division(p)) return solve_by_division(triangle, p.alpha);
  for (index_t i = 0; i < p.order(); ++i) triangle.at(i, i) = T{1} / triangle.at(i, i);
  solve(triangle);
}

template <class T>
void trsm(const char* side, const char* uplo, const char* transa, const char* diag, const index_t* m, const index_t* n,
          const T* alpha, const T* a, const index_t* lda, T* b, const index_t* ldb, int, int, int, int) {
  const auto p = make_triangular_problem<op_trsm, T>(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
  // Too few to fill a register: the vector routines inside of the BLAS are faster.
  constexpr index_t few = is_complex<T> ? 8 : 4;
  if ((p.others() < few && !needs_division(p)) || p.alpha == T{}) return p.pass_to(reference::trsm);
  solve_in_halves(p);
}

#define K(name, T, family) NUQ_KERNEL(nuq_blas_x##name##trsm, trsm<T>),
const kernel_rows rows = {NUQ_SDCZ(, , )};
#undef K

}  // namespace
}  // namespace nuq
