#pragma once

#include "blas/drivers.hpp"
#include "blas/kernels.hpp"
#include "blas/level3/frame.hpp"
#include "blas/split.hpp"

namespace nuq {

// C := alpha * A * B + beta * C, or alpha * B * A + beta * C with A on the right, where only a triangle of A is stored. The
// lines of B and C that meet an index of A are their rows, or with A on the right their columns. How the product falls into
// parts:
template <class T, operation_code operation>
struct symmetric_product {
  char side;
  char uplo;
  index_t m;
  index_t n;
  T alpha;
  const T* a;
  index_t lda;
  const T* b;
  index_t ldb;
  T beta;
  T* c;
  index_t ldc;

  bool left() const { return side == 'L'; }
  index_t order() const { return left() ? m : n; }
  index_t others() const { return left() ? n : m; }

  // All of A with a part of the lines' elements: columns, or with A on the right rows.
  symmetric_product across(range part) const {
    symmetric_product slice = *this;
    (left() ? slice.n : slice.m) = part.length;
    slice.b += part.start * (left() ? ldb : 1);
    slice.c += part.start * (left() ? ldc : 1);
    return slice;
  }

  symmetric_product diagonal_block(range part) const {
    symmetric_product block = *this;
    (left() ? block.m : block.n) = part.length;
    block.a += part.start * (1 + lda);
    block.b += part.start * (left() ? 1 : ldb);
    block.c += part.start * (left() ? 1 : ldc);
    return block;
  }

  // What the lines `from` of B add to the lines `to` of C, which don't overlap them. The block of A between them is stored as
  // it is, or on the other side of the diagonal.
  template <class Gemm>
  void add(range to, range from, const T& scale, const Gemm& gemm) const {
    if (to.length < 1 || from.length < 1) return;
    const index_t row = left() ? to.start : from.start, column = left() ? from.start : to.start;
    const bool stored = (row > column) == (uplo == 'L');
    const T* block = a + (stored ? row + column * lda : column + row * lda);
    const char* letter = stored ? "N" : operation == op_hemm ? "C" : "T";
    if (left()) {
      gemm(letter, "N", &to.length, &n, &from.length, &alpha, block, &lda, b + from.start, &ldb, &scale, c + to.start, &ldc);
    } else {
      gemm("N", letter, &m, &to.length, &from.length, &alpha, b + from.start * ldb, &ldb, block, &lda, &scale,
           c + to.start * ldc, &ldc);
    }
  }

  // Some lines of C on the calling thread. `multiply` gets the block of A on the diagonal.
  template <class Multiply>
  void finish_lines(range lines, const Multiply& multiply) const {
    if (lines.length < 1) return;
    symmetric_product block = diagonal_block(lines);
    if (lines.start > 0) {
      add(lines, {0, lines.start}, beta, xgemm);
      block.beta = 1;
    }
    multiply(block);
    add(lines, {lines.end(), order() - lines.end()}, T{1}, xgemm);
  }

  template <class Routine>
  void pass_to(const Routine& routine) const {
    routine(&side, &uplo, &m, &n, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
  }
  void run_kernel() const {
    if constexpr (operation == op_hemm)
      pass_to(xhemm);
    else
      pass_to(xsymm);
  }
};

template <operation_code operation, class T>
symmetric_product<T, operation> make_symmetric_product(const char* side, const char* uplo, const index_t* m, const index_t* n,
                                                       const T* alpha, const T* a, const index_t* lda, const T* b,
                                                       const index_t* ldb, const T* beta, T* c, const index_t* ldc) {
  return {
      same_letter(side, 'L') ? 'L' : 'R', same_letter(uplo, 'L') ? 'L' : 'U', *m, *n, *alpha, a, *lda, b, *ldb, *beta, c, *ldc};
}

// Calls that end before any kernel is chosen. Real products also scale C here.
template <class T, operation_code operation>
bool done_without_product(const symmetric_product<T, operation>& p) {
  if (p.m < 1 || p.n < 1) return true;
  if (p.alpha != T{}) return false;
  if (p.beta == T{1}) return true;
  if constexpr (is_complex<T>)
    return false;
  else {
    for (index_t j = 0; j < p.n; ++j) {
      T* column = p.c + j * p.ldc;
      for (index_t i = 0; i < p.m; ++i) column[i] = p.beta == 0 ? 0 : column[i] * p.beta;
    }
    return true;
  }
}

}  // namespace nuq
