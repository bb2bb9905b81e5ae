// One thread's piece of a threaded level-2 routine.

#include <algorithm>

#include "blas/kernels.hpp"
#include "blas/split.hpp"
#include "platform/core/reference/zero_factor.hpp"
#include "platform/kernels/blas/outer_products.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/blas/symmetric/rectangle.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

constexpr index_t unit = 1;

// C := alpha * x * y' + beta * C, a product whose inner dimension is one: the letter C conjugates its vector.
template <class T>
void gemmger(const char* transa, const char* transb, const index_t* m, const index_t* n, const T* alpha, const T* x,
             const index_t* incx, const T* y, const index_t* incy, const T* beta, T* c, const index_t* ldc, int, int) {
  // Rows go in blocks of up to 512, so that a strided or conjugated x needs no more than a small
  // copy on the stack. 1000 rows make blocks of 512 and 488.
  constexpr index_t most_rows = 512;
  const bool conjugate_x = same_letter(transa, 'C'), conjugate_y = same_letter(transb, 'C');
  const auto factor_of = [=, first_y = part_of(y, *n, {0, 1}, *incy), step = *incy, scale = *alpha](index_t j) {
    const T from_y = first_y[j * step];
    // With alpha 0 the factor is set to 0 without multiplying, so that a NaN or infinity in y
    // can't get into C.
    return scale == T{} ? T{} : scale * (conjugate_y ? conjugate(from_y) : from_y);
  };
  for (index_t start = 0; start < *m; start += most_rows) {
    const range rows{start, std::min(most_rows, *m - start)};
    const T* near_x = part_of(x, *m, rows, *incx);
    T copy[most_rows];
    if (*incx != 1 || conjugate_x) {
      reference::copy(&rows.length, near_x, incx, copy, &unit);
      if (conjugate_x) std::transform(copy, copy + rows.length, copy, conjugate<T>);
      near_x = copy;
    }
    bool has_zero = false;
    for (index_t j = 0; j < *n; ++j) {
      const T factor = factor_of(j);
      // An axpy may skip a zero factor, and the NaN that 0 times infinity has to give would be
      // lost. Such columns are noted for the pass below.
      has_zero |= factor == T{};
      T* column = c + start + j * *ldc;
      if (*beta == T{1})
        reference::axpy(&rows.length, &factor, near_x, &unit, column, &unit);
      else
        reference::axpby(&rows.length, &factor, near_x, &unit, beta, column, &unit);
    }
    // Infinity minus itself isn't 0, nor is NaN.
    const auto is_finite = [](const T& element) { return element - element == T{}; };
    // With alpha 1, y[j] = 0 and x = {1, infinity}, column j still has to get a NaN in its second
    // row. This pass comes after the loop above because beta must have been applied to C by then.
    if (!has_zero || *alpha == T{} || std::all_of(near_x, near_x + rows.length, is_finite)) continue;
    for (index_t j = 0; j < *n; ++j)
      if (factor_of(j) == T{}) add_zero_times(rows.length, near_x, c + start + j * *ldc, unit);
  }
}

// `block` entries of op(A) * v into x: those of a diagonal block and of the rectangle that completes its rows. Where `a` points
// depends on the side on which the rectangle lies.
template <class T>
void trmv_in_thread(const char* uplo, const char* trans, const char* diag, const index_t* length, const T* a,
                    const index_t* lda, T* x, const index_t* incx, const index_t* block, const T* v, int, int, int) {
  if (*block < 1) return;
  const T one = 1;
  // op(A) is upper triangular if A is upper and taken as stored, or lower and transposed. The
  // rectangle then lies behind the triangle, otherwise before it.
  const bool as_stored = same_letter(trans, 'N'), rectangle_behind = same_letter(uplo, 'U') == as_stored;
  const index_t rest = *length - *block, step = as_stored ? *lda : 1;
  // For an upper A as stored, length 10 and block 4, the triangle is at a and the rectangle of 4
  // by 6 at a + 4 * lda, to be multiplied by v[4] to v[9]. For a lower A the rectangle is at a and
  // the triangle at a + 6 * lda.
  const T* triangle = rectangle_behind ? a : a + rest * step;
  const T* rectangle = rectangle_behind ? a + *block * step : a;
  // The triangular product works in place, so x first gets its part of v, and the rectangle's
  // product is added last. v is read again after x has been written, so the two must not overlap.
  reference::copy(block, rectangle_behind ? v : v + rest, &unit, x, incx);
  reference::trmv(uplo, trans, diag, block, triangle, lda, x, incx);
  reference::gemv(trans, as_stored ? block : &rest, as_stored ? &rest : block, &one, rectangle, lda,
                  rectangle_behind ? v + *block : v, &unit, &one, x, incx);
}

// What the stored columns `first` to `last`, counted from 1, add to alpha * A * x.
template <class T>
void symv_kernel(const char* uplo, const index_t* n, const index_t* first, const index_t* last, const T* alpha, const T* a,
                 const index_t* lda, const T* x, const index_t* overwrite, T* out, int) {
  const T beta = *overwrite ? 0 : 1;
  const bool upper = same_letter(uplo, 'U');
  const range columns{*first - 1, *last - *first + 1};
  if (columns.length < 1) return;
  // The stored rectangle beside the diagonal block. With n = 10 and columns 4 to 6, it has rows 0
  // to 2 for an upper matrix and rows 6 to 9 for a lower one, counted from 0. Entries of `out` on
  // the other side aren't touched, not even when overwriting.
  const range rows = upper ? range{0, columns.start} : range{columns.end(), *n - columns.end()};
  const T* stored = a + columns.start * *lda;
  reference::symv(uplo, &columns.length, alpha, stored + columns.start, lda, x + columns.start, &unit, &beta,
                  out + columns.start, &unit);
  // The diagonal block's part of `out` was overwritten through beta = 0. This part must be cleared
  // before the products are added, and also when alpha is 0.
  if (*overwrite) std::fill_n(out + rows.start, rows.length, T{});
  if (*alpha == T{}) return;
  // The rectangle is stored once but stands for two blocks of A: as it is it adds to the rows of
  // `out`, transposed to the columns.
  add_both_products(symmetric_rectangle<T>{rows.length, columns.length, *alpha, stored + rows.start, *lda, x + rows.start,
                                           x + columns.start, out + rows.start, out + columns.start});
}

// Consecutive columns of a symmetric update: a triangle on the diagonal, and `offset` rows above it or below.
template <class T>
symmetric_columns<T> column_block(const char* uplo, index_t columns, index_t offset, T* a, index_t lda) {
  const bool is_upper = same_letter(uplo, 'U');
  const range block{is_upper ? offset : 0, columns};
  // `a` points to the first column at hand, but columns are numbered within the whole block of
  // columns + offset. For an upper one with offset 3 and 2 columns these are columns 3 and 4 of 5,
  // so the base moves back by 3 * lda. A lower one starts at column 0 and keeps its base.
  return {is_upper, columns + offset, block, a - block.start * lda, lda};
}

template <class T>
void syr_in_thread(const char* uplo, const index_t* block, const T* alpha, const T* x, const index_t* incx, T* a,
                   const index_t* lda, const index_t* offset, int) {
  // With alpha 0 neither x nor A is touched, so a NaN in x doesn't spread.
  if (*alpha != T{}) add_rank_1(column_block(uplo, *block, *offset, a, *lda), *alpha, x, *incx);
}

template <class T>
void syr2_in_thread(const char* uplo, const index_t* block, const T* alpha, const T* x, const index_t* incx, const T* y,
                    const index_t* incy, T* a, const index_t* lda, const index_t* offset, int) {
  if (*alpha != T{}) add_rank_2(column_block(uplo, *block, *offset, a, *lda), *alpha, x, *incx, y, *incy);
}

#define K(name, T, family) \
  NUQ_KERNEL(nuq_blas_x##name##gemmger, gemmger<T>), NUQ_KERNEL(nuq_blas_x##name##trmv_in_thread, trmv_in_thread<T>),
const kernel_rows all_types = {NUQ_SDCZ(, , )};
#undef K

// The symmetric pieces have rows for the real types alone.
#define K(name, T, family)                                                                                                  \
  NUQ_KERNEL(nuq_blas_x##name##symv_kernel, symv_kernel<T>), NUQ_KERNEL(nuq_blas_x##name##syr_in_thread, syr_in_thread<T>), \
      NUQ_KERNEL(nuq_blas_x##name##syr2_in_thread, syr2_in_thread<T>),
const kernel_rows real_types = {NUQ_SD(, , )};
#undef K

}  // namespace
}  // namespace nuq
