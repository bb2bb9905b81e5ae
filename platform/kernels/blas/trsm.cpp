// Triangular solves with several right-hand sides. Products do the work on large triangles. Small ones are where the BLAS
// underneath is slow, and what factorizations and sparse solvers need most: they are solved here, for as many right-hand
// sides at once as a vector register holds.

#include <algorithm>

#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/blas/products.hpp"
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
struct triangular_system {
  bool left;
  char trans;
  bool lower;  // op(A)
  bool unit;
  index_t lda;
  index_t ldb;

  const T* block(const T* a, index_t row, index_t column) const {
    return trans == 'N' ? a + row + column * lda : a + column + row * lda;
  }

  void solve_small(index_t order, index_t others, T alpha, const T* a, T* b) const {
    small_solve<T> s;
    s.order = order;
    s.columns = others;
    s.row_step = left ? 1 : ldb;
    s.column_step = left ? ldb : 1;
    s.alpha[0] = std::real(alpha);
    s.alpha[1] = std::imag(alpha);
    const bool backwards = lower != left;
    s.b = backwards ? b + (order - 1) * s.row_step : b;
    if (backwards) s.row_step = -s.row_step;
    T* to = reinterpret_cast<T*>(s.triangle);
    for (index_t j = 0; j < order; ++j)
      for (index_t i = j; i < order; ++i) {
        const index_t row = backwards ? order - 1 - i : i, column = backwards ? order - 1 - j : j;
        const T stored = left ? *block(a, row, column) : *block(a, column, row);
        const T element = trans == 'C' ? conjugate(stored) : stored;
        to[i + j * order] = i != j ? element : unit ? T{1} : T{1} / element;
      }
    solve(s);
  }

  void solve_recursively(index_t order, index_t others, T alpha, const T* a, T* b) const {
    if (order <= largest_base) return solve_small(order, others, alpha, a, b);
    const index_t half = (order / 2 + largest_base - 1) / largest_base * largest_base, rest = order - half;
    const bool first_half_first = lower == left;
    const T *a11 = a, *a22 = block(a, half, half);
    const T* beside = lower ? block(a, half, 0) : block(a, 0, half);
    T *b1 = b, *b2 = left ? b + half : b + half * ldb;
    if (first_half_first)
      solve_recursively(half, others, alpha, a11, b1);
    else
      solve_recursively(rest, others, alpha, a22, b2);
    const index_t solved = first_half_first ? half : rest, next = order - solved;
    T *known = first_half_first ? b1 : b2, *unknown = first_half_first ? b2 : b1;
    if (left)
      gemm(trans, 'N', next, others, solved, T{-1}, beside, lda, known, ldb, alpha, unknown, ldb);
    else
      gemm('N', trans, others, next, solved, T{-1}, known, ldb, beside, lda, alpha, unknown, ldb);
    if (first_half_first)
      solve_recursively(rest, others, T{1}, a22, b2);
    else
      solve_recursively(half, others, T{1}, a11, b1);
  }
};

template <class T>
void trsm(const char* side, const char* uplo, const char* transa, const char* diag, const index_t* m, const index_t* n,
          const T* alpha, const T* a, const index_t* lda, T* b, const index_t* ldb, int, int, int, int) {
  const bool left = same_letter(side, 'L');
  const char trans = upper(*transa);
  const index_t order = left ? *m : *n, others = left ? *n : *m;
  // Too few to fill a register: the vector routines inside of the BLAS are faster.
  constexpr index_t few = is_complex<T> ? 8 : 4;
  if (others < few || *alpha == T{}) return reference::trsm(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
  const triangular_system<T> system{left, trans, same_letter(uplo, 'L') == (trans == 'N'), same_letter(diag, 'U'), *lda, *ldb};
  system.solve_recursively(order, others, *alpha, a, b);
}

#define K(name, T, family) NUQ_KERNEL(nuq_blas_x##name##trsm, trsm<T>),
const kernel_rows rows = {NUQ_SDCZ(, , )};
#undef K

}  // namespace
}  // namespace nuq
