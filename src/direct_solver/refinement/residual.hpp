#pragma once

#include "direct_solver/call/factor_and_solve.hpp"
#include "direct_solver/solve/classic_products.hpp"

namespace nuq::solver {

// What the classic sparse products call a matrix of the solver, of which they get the upper triangle or all of it, and op(A).
struct product_letters {
  char descriptor[5] = "GUNF";
  char operation[2] = "N";

  product_letters(matrix_kind kind, transposition op, bool from_zero = false) {
    const bool is_hermitian = conj_sign(kind) < 0, is_transposed = op == transposition::transposed;
    if (from_zero) descriptor[3] = 'C';
    if (!is_unsymmetric(kind)) descriptor[0] = is_hermitian ? 'H' : 'S';
    if (op == transposition::none) return;
    // A symmetric matrix is its own transpose, and a Hermitian one its own conjugate transpose.
    if (!is_unsymmetric(kind) && (!is_complex_kind(kind) || is_transposed != is_hermitian)) return;
    *operation = is_transposed || !is_complex_kind(kind) ? 'T' : 'C';
  }
};

// y = op(A) x + beta y for some vectors, one behind the other. The arrays count from 1.
template <class T, class I>
void multiply(const product_letters& letters, std::int64_t order, const I* start, const I* columns, const T* values,
              std::int64_t vectors, const T* x, T beta, T* y) {
  const I n = static_cast<I>(order), count = static_cast<I>(vectors);
  const T one(1);
  if (vectors == 1) {
    csrmv<T, I>(letters.operation, &n, &n, &one, letters.descriptor, values, columns, start, start + 1, x, &beta, y);
  } else {
    csrmm<T, I>(letters.operation, &n, &count, &n, &one, letters.descriptor, values, columns, start, start + 1, x, &n, &beta, y,
                &n);
  }
}

}  // namespace nuq::solver
