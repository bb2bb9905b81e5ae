/*
 * Holds an update of one triangle as a value: the letters, the sizes, one or two pairs of factors,
 * and C with its scale. The functions at the end build it from a routine's arguments and settle
 * the letters. Its methods then cut out smaller updates of the same kind, form a rectangle beside
 * the diagonal with plain products, or call a routine with the arguments it expects. Scalars are
 * copied but matrices are only pointed to, so the caller's arrays must outlive the value.
 */
#pragma once

#include <array>

#include "blas/drivers.hpp"
#include "blas/gemm/operands.hpp"
#include "blas/kernels.hpp"
#include "blas/level3/frame.hpp"
#include "blas/split.hpp"

// syrk, herk, syr2k, her2k and gemmt are one operation: a triangle of C is scaled and gets the sum of one or two products. Here
// is how such an update falls into smaller ones and into plain products.
namespace nuq {

// One product alpha * op(a) * op(b). The letters for both op stand in the update and hold for each
// of its terms.
template <class T>
struct factors {
  T alpha;
  const T* a;
  index_t lda;
  const T* b;
  index_t ldb;
};

// The letters are those that count, whatever the caller wrote: all drivers read them alike.
template <class T, operation_code operation>
struct triangle_update {
  static constexpr bool is_hermitian = operation == op_herk || operation == op_her2k;
  static constexpr int products = operation == op_syr2k || operation == op_her2k ? 2 : 1;

  char uplo;
  char transa;
  char transb;
  index_t n;
  // Not below 0: the functions that build an update raise a negative k to 0, which then counts as
  // nothing to add.
  index_t k;
  std::array<factors<T>, products> terms;
  T beta;
  T* c;
  index_t ldc;

  // With nothing to add, C must still be scaled unless beta is 1: k = 0 and beta = 0.5 halve the
  // triangle.
  bool leaves_c_alone() const { return n < 1 || (nothing_to_add() && beta == T{1}); }
  // The first alpha speaks for both terms, since the second is the same number or its conjugate
  // and so is zero with it.
  bool nothing_to_add() const { return k < 1 || terms[0].alpha == T{}; }

  // The block keeps k and beta, so it scales its own part of C. Blocks that together cover the
  // diagonal must not overlap, or some elements would be scaled twice.
  triangle_update diagonal_block(range part) const {
    triangle_update block = from(part.start, 0);
    block.n = part.length;
    // One step along the diagonal is a row and a column, 1 + ldc elements. For start 3 and ldc 10
    // that is 33, row 3 of column 3.
    block.c += part.start * (1 + ldc);
    return block;
  }
  // Each slice still updates the whole triangle and keeps beta. Where several slices go into the
  // same C one after another, only the first may scale it, and the rest need a beta of 1.
  triangle_update slice_of_k(range part) const {
    triangle_update slice = from(0, part.start);
    slice.k = part.length;
    return slice;
  }

  // A block of C beside the diagonal, by calls of `gemm`.
  template <class Gemm>
  void rectangle(range rows, range columns, const Gemm& gemm) const {
    // Only the first product scales the block. The second has to add to what the first left there,
    // hence the 1 after each call.
    T scale = beta;
    for (const factors<T>& f : terms) {
      // op(a) is entered at the block's first row and op(b) at its first column, both over the
      // full depth k. Nothing here checks the triangle: the caller must choose rows and columns
      // that lie inside it.
      gemm(&transa, &transb, &rows.length, &columns.length, &k, &f.alpha, element_of(&transa, f.a, f.lda, rows.start, 0),
           &f.lda, element_of(&transb, f.b, f.ldb, 0, columns.start), &f.ldb, &scale, c + rows.start + columns.start * ldc,
           &ldc);
      scale = 1;
    }
  }

  // Calls a function that takes the routine's own arguments.
  template <class Routine>
  void pass_to(const Routine& routine) const {
    // Only the first term is passed on. Routines of rank 2k take alpha, A and B once and form the
    // second product themselves.
    const factors<T>& f = terms[0];
    if constexpr (operation == op_gemmt) {
      routine(&uplo, &transa, &transb, &n, &k, &f.alpha, f.a, &f.lda, f.b, &f.ldb, &beta, c, &ldc);
    } else {
      // Hermitian routines take beta as a real number. The local copy gives it an address of the
      // right type.
      const auto scale = [&] {
        if constexpr (is_hermitian)
          return beta.real();
        else
          return beta;
      }();
      if constexpr (products == 2) {
        routine(&uplo, &transa, &n, &k, &f.alpha, f.a, &f.lda, f.b, &f.ldb, &scale, c, &ldc);
      } else if constexpr (is_hermitian) {
        // herk takes a real alpha too, whereas her2k above gets the complex one. Nothing is lost,
        // as rank_k_update made it from a real argument.
        const real_of<T> alpha = f.alpha.real();
        routine(&uplo, &transa, &n, &k, &alpha, f.a, &f.lda, &scale, c, &ldc);
      } else {
        routine(&uplo, &transa, &n, &k, &f.alpha, f.a, &f.lda, &scale, c, &ldc);
      }
    }
  }

  void run_kernel() const {
    if constexpr (operation == op_syrk) pass_to(xsyrk);
    if constexpr (operation == op_herk) pass_to(xherk);
    if constexpr (operation == op_syr2k) pass_to(xsyr2k);
    if constexpr (operation == op_her2k) pass_to(xher2k);
    if constexpr (operation == op_gemmt) pass_to(xgemmt);
  }

 private:
  // The factors from a row of C, its column and a depth on.
  triangle_update from(index_t row, index_t depth) const {
    // A block on the diagonal has the same first row and column, so one index moves both factors:
    // op(a) starts at (row, depth), op(b) at (depth, row). n, k and c stay as they were and are
    // for the caller to adjust.
    triangle_update rest = *this;
    for (factors<T>& f : rest.terms) {
      f.a = element_of(&transa, f.a, f.lda, row, depth);
      f.b = element_of(&transb, f.b, f.ldb, depth, row);
    }
    return rest;
  }
};

namespace detail {

constexpr char triangle_letter(const char* uplo) { return same_letter(uplo, 'U') ? 'U' : 'L'; }

// Symmetric updates multiply by the transposed factor: one letter tells the other.
template <class T, operation_code operation>
triangle_update<T, operation> symmetric_update(const char* uplo, const char* trans, index_t n, index_t k) {
  using update = triangle_update<T, operation>;
  const char turned = update::is_hermitian ? 'C' : 'T';
  // Any letter other than N counts as transposed. syrk given C therefore becomes T and multiplies
  // without conjugating, while herk given T becomes C.
  const bool as_stored = same_letter(trans, 'N');
  // N yields the pair N and T, for A * A^T, and T yields T and N, for A^T * A. The empty values
  // are terms, beta, c and ldc, which the callers below must fill in.
  return {
      triangle_letter(uplo), as_stored ? 'N' : turned, as_stored ? turned : 'N', n, std::max<index_t>(k, 0), {}, {}, {}, {}};
}

}  // namespace detail

template <operation_code operation, class T, class Scalar>
triangle_update<T, operation> rank_k_update(const char* uplo, const char* trans, const index_t* n, const index_t* k,
                                            const Scalar* alpha, const T* a, const index_t* lda, const Scalar* beta, T* c,
                                            const index_t* ldc) {
  auto update = detail::symmetric_update<T, operation>(uplo, trans, *n, *k);
  // The same matrix stands on both sides, and the letters turn one of them. For herk the real
  // alpha becomes a T with no imaginary part.
  update.terms = {{{*alpha, a, *lda, a, *lda}}};
  update.beta = *beta;
  update.c = c;
  update.ldc = *ldc;
  return update;
}

template <operation_code operation, class T, class Scalar>
triangle_update<T, operation> rank_2k_update(const char* uplo, const char* trans, const index_t* n, const index_t* k,
                                             const T* alpha, const T* a, const index_t* lda, const T* b, const index_t* ldb,
                                             const Scalar* beta, T* c, const index_t* ldc) {
  auto update = detail::symmetric_update<T, operation>(uplo, trans, *n, *k);
  // The conjugate makes the sum Hermitian. For 1 by 1 factors of 1 and alpha = 2 + 3i, the terms
  // add up to (2 + 3i) + (2 - 3i) = 4, real as the diagonal requires.
  const T second = update.is_hermitian ? conjugate(*alpha) : *alpha;
  // The second term swaps the matrices together with their leading dimensions, and the letters fit
  // both terms unchanged.
  update.terms = {{{*alpha, a, *lda, b, *ldb}, {second, b, *ldb, a, *lda}}};
  update.beta = *beta;
  update.c = c;
  update.ldc = *ldc;
  return update;
}

template <class T>
triangle_update<T, op_gemmt> gemmt_update(const char* uplo, const char* transa, const char* transb, const index_t* n,
                                          const index_t* k, const T* alpha, const T* a, const index_t* lda, const T* b,
                                          const index_t* ldb, const T* beta, T* c, const index_t* ldc) {
  // The two letters are independent here, unlike in the symmetric updates. One that
  // transposition_flag doesn't recognise counts as N.
  const auto letter = [](const char* trans) { return transposition_flag(*trans) ? upper(*trans) : 'N'; };
  return {detail::triangle_letter(uplo),
          letter(transa),
          letter(transb),
          *n,
          std::max<index_t>(*k, 0),
          {{{*alpha, a, *lda, b, *ldb}}},
          *beta,
          c,
          *ldc};
}

}  // namespace nuq
