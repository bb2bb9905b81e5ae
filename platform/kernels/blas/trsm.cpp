// Triangular solves with several right-hand sides. Products do the work on large triangles. Small ones are where the BLAS
// underneath is slow, and what factorizations and sparse solvers need most: they are solved here, for as many right-hand
// sides at once as a vector register holds.

#include "blas/kernels.hpp"
#include "blas/level3/tri_problem.hpp"
#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/blas/side_rows.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

constexpr index_t largest_base = 64;

// A small system as L * X = B with a lower triangle: an upper one is read backwards, X * A = B as A' * X' = B'.
template <class T>
struct small_solve {
  index_t order;
  index_t columns;  // right-hand sides
  T* b;
  index_t row_step;
  index_t column_step;
  real_of<T> alpha[2];
  // Column by column, with inverted diagonal, as pairs of real numbers in the complex types.
  real_of<T> triangle[largest_base * largest_base * (is_complex<T> ? 2 : 1)];
};

// Some rows stay in registers while everything above them is subtracted.
template <int rows, class T>
NUQ_INLINE_IN_CLONES void substitute(const small_solve<T>& s, row<T>* x, index_t first) {
  constexpr index_t parts = is_complex<T> ? 2 : 1;
  row<T> sum[rows];
  for (int r = 0; r < rows; ++r) sum[r] = x[first + r];
  const auto* factors = s.triangle + first * parts;
  for (index_t p = 0; p < first; ++p, factors += s.order * parts)
    for (int r = 0; r < rows; ++r) subtract(sum[r], factors + r * parts, x[p]);
  for (int p = 0; p < rows; ++p, factors += s.order * parts) {
    multiply(sum[p], factors + p * parts);
    for (int r = p + 1; r < rows; ++r) subtract(sum[r], factors + r * parts, sum[p]);
  }
  for (int r = 0; r < rows; ++r) x[first + r] = sum[r];
}

template <class T>
NUQ_INLINE_IN_CLONES void solve_rows(const small_solve<T>& s, row<T>* x) {
  constexpr int rows = is_complex<T> ? 3 : 6;
  index_t first = 0;
  for (; first + rows <= s.order; first += rows) substitute<rows>(s, x, first);
  for (; first < s.order; ++first) substitute<1>(s, x, first);
}

// Calls copy(number in B, number in the rows) for the right-hand sides from the j-th on.
template <class T, class Copy>
NUQ_INLINE_IN_CLONES void for_each_number(const small_solve<T>& s, index_t j, index_t count, Copy&& copy) {
  constexpr index_t width = sides<real_of<T>>::count, parts = is_complex<T> ? 2 : 1;
  auto* b = reinterpret_cast<real_of<T>*>(s.b + j * s.column_step);
  for (index_t i = 0; i < s.order; ++i)
    for (index_t part = 0; part < parts; ++part)
      for (index_t l = 0; l < count; ++l)
        copy(b[(i * s.row_step + l * s.column_step) * parts + part], (i * parts + part) * width + l);
}

template <class T>
NUQ_INLINE_IN_CLONES void solve_some(const small_solve<T>& s, row<T>* x, index_t j, index_t count) {
  auto* numbers = reinterpret_cast<real_of<T>*>(x);
  for_each_number(s, j, count, [=](const auto& from, index_t to) { numbers[to] = from; });
  if (s.alpha[0] != 1 || s.alpha[1] != 0)
    for (index_t i = 0; i < s.order; ++i) multiply(x[i], s.alpha);
  solve_rows(s, x);
  for_each_number(s, j, count, [=](auto& to, index_t from) { to = numbers[from]; });
}

template <class T>
NUQ_INLINE_IN_CLONES void solve_all(const small_solve<T>& s) {
  constexpr index_t width = sides<real_of<T>>::count;
  row<T> x[largest_base];
  index_t j = 0;
  for (; j + width <= s.columns; j += width) solve_some(s, x, j, width);
  if (j == s.columns) return;
  // No chance contents in the places that stay empty.
  for (index_t i = 0; i < s.order; ++i) x[i] = row<T>{};
  solve_some(s, x, j, s.columns - j);
}

#define K(name, T, family) \
  NUQ_PROCESSOR_CLONES void solve(const small_solve<T>& s) { solve_all(s); }
NUQ_SDCZ(, , )
#undef K

template <class T>
void solve_small(const triangular_problem<T, op_trsm>& p) {
  const bool left = p.left(), backwards = !p.runs_forward(), unit = p.diag == 'U';
  const index_t order = p.order(), row_step = left ? 1 : p.ldb;
  small_solve<T> s;
  s.order = order;
  s.columns = p.others();
  s.b = backwards ? p.b + (order - 1) * row_step : p.b;
  s.row_step = backwards ? -row_step : row_step;
  s.column_step = left ? p.ldb : 1;
  s.alpha[0] = std::real(p.alpha);
  s.alpha[1] = std::imag(p.alpha);
  T* to = reinterpret_cast<T*>(s.triangle);
  for (index_t j = 0; j < order; ++j)
    for (index_t i = j; i < order; ++i) {
      const index_t row = backwards ? order - 1 - i : i, column = backwards ? order - 1 - j : j;
      const T stored = *element_of(&p.transa, p.a, p.lda, left ? row : column, left ? column : row);
      const T element = p.transa == 'C' ? conjugate(stored) : stored;
      to[i + j * order] = i != j ? element : unit ? T{1} : T{1} / element;
    }
  solve(s);
}

template <class T>
void solve_in_halves(const triangular_problem<T, op_trsm>& p) {
  if (p.order() <= largest_base) return solve_small(p);
  p.run_in_halves(largest_base, xgemm, solve_in_halves<T>);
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
