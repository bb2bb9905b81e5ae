#pragma once

#include <utility>

#include "blas/drivers.hpp"
#include "blas/gemm/operands.hpp"
#include "blas/kernels.hpp"
#include "blas/level3/frame.hpp"
#include "blas/round_up.hpp"
#include "blas/split.hpp"

namespace nuq {

// A problem as the engine's kernels take it: they work on B in place, there is no C.
template <class T>
struct triangular_operands {
  gemm_params<T> params;
  blas_matrix a;  // op(A)
  blas_matrix b;
};

// B := alpha * op(A) * B, or the solution X of op(A) * X = alpha * B in place of B; with A on the right, B * op(A) and
// X * op(A). The lines of B that meet an index of the triangular A are its rows, or with A on the right its columns. How a
// problem falls into smaller ones:
template <class T, operation_code operation>
struct triangular_problem {
  static constexpr bool solves = operation == op_trsm;

  char side;
  char uplo;
  char transa;
  char diag;
  index_t m;
  index_t n;
  T alpha;
  const T* a;
  index_t lda;
  T* b;
  index_t ldb;

  bool left() const { return side == 'L'; }
  index_t order() const { return left() ? m : n; }
  index_t others() const { return left() ? n : m; }

  // The triangle of op(A), whatever is stored.
  bool is_lower() const { return (uplo == 'L') == (transa == 'N'); }

  // The order in which lines are finished. Each line of the result depends on those on one side of it: a solution needs them
  // finished, a product needs them as they were.
  bool runs_forward() const { return (is_lower() == left()) == solves; }

  triangular_problem diagonal_block(range lines) const { return block_with(a + lines.start * (1 + lda), lines); }
  // With the triangle taken from elsewhere, as from an unpacked panel.
  triangular_problem block_with(const T* triangle, range lines) const {
    triangular_problem block = *this;
    (left() ? block.m : block.n) = lines.length;
    block.a = triangle;
    block.b += lines.start * (left() ? 1 : ldb);
    return block;
  }

  // Some of B's rows, or with A on the left its columns: each is a problem of its own.
  triangular_problem lines_across(range lines) const {
    triangular_problem some = *this;
    (left() ? some.n : some.m) = lines.length;
    some.b += lines.start * (left() ? ldb : 1);
    return some;
  }

  // What the lines `from` of B contribute to the lines `to` of the result. A solution's lines are subtracted from a right side
  // that gets its factor alpha here: afterwards alpha is 1 for the lines `to`.
  template <class Gemm>
  void update(range to, range from, const Gemm& gemm) const {
    update_with(element_of(&transa, a, lda, left() ? to.start : from.start, left() ? from.start : to.start), to, from, gemm);
  }
  template <class Gemm>
  void update_with(const T* block, range to, range from, const Gemm& gemm) const {
    if (to.length < 1 || from.length < 1) return;
    const T factor = solves ? T{-1} : alpha, scale = solves ? alpha : T{1};
    const char letter = is_complex<T> || transa == 'N' ? transa : 'T';
    if (left()) {
      gemm(&letter, "N", &to.length, &n, &from.length, &factor, block, &lda, b + from.start, &ldb, &scale, b + to.start, &ldb);
    } else {
      gemm("N", &letter, &m, &to.length, &from.length, &factor, b + from.start * ldb, &ldb, block, &lda, &scale,
           b + to.start * ldb, &ldb);
    }
  }

  // Halves of the triangle one after the other, cut at a multiple of `granule`, and between them what one half of B contributes
  // to the other.
  template <class Gemm, class RunHalf>
  void run_in_halves(index_t granule, const Gemm& gemm, const RunHalf& run_half) const {
    const index_t middle = round_up(order() / 2, granule);
    range first{0, middle}, second{middle, order() - middle};
    if (!runs_forward()) std::swap(first, second);
    run_half(diagonal_block(first));
    triangular_problem last = diagonal_block(second);
    if constexpr (solves) {
      update(second, first, gemm);
      last.alpha = 1;
    } else {
      update(first, second, gemm);
    }
    run_half(last);
  }

  template <class Routine>
  void pass_to(const Routine& routine) const {
    routine(&side, &uplo, &transa, &diag, &m, &n, &alpha, a, &lda, b, &ldb);
  }
  void run_kernel() const {
    if constexpr (solves)
      pass_to(xtrsm);
    else
      pass_to(xtrmm);
  }

  // The record points to this problem's letters.
  triangular_operands<T> operands() const {
    triangular_operands<T> views{make_level3_params(operation, {&side, &uplo, &diag, &transa}, alpha, T{1}),
                                 make_matrix(&transa, order(), order(), a, lda), make_matrix<T>(nullptr, m, n, b, ldb)};
    views.a.flags |= triangle_flag(&uplo) | diagonal_flag(&diag);
    return views;
  }
};

template <operation_code operation, class T>
triangular_problem<T, operation> make_triangular_problem(const char* side, const char* uplo, const char* transa,
                                                         const char* diag, const index_t* m, const index_t* n, const T* alpha,
                                                         const T* a, const index_t* lda, T* b, const index_t* ldb) {
  return {same_letter(side, 'L') ? 'L' : 'R',
          same_letter(uplo, 'U') ? 'U' : 'L',
          same_letter(transa, 'N') || same_letter(transa, 'C') ? upper(*transa) : 'T',
          same_letter(diag, 'U') ? 'U' : 'N',
          *m,
          *n,
          *alpha,
          a,
          *lda,
          b,
          *ldb};
}

}  // namespace nuq
