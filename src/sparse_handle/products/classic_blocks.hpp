/*
 * Multiplies matrices of square blocks with dense matrices in three layers. classic_bsr_mm gives
 * each part a range of the result's columns; multiply_blocks scales those by beta, has
 * add_block_product add alpha * op(A) * B, and then adds the ones of a unit diagonal where the
 * kernels leave them out. Scaling has to come first, as the kernels add to what C holds. Parts
 * write separate columns, so they need no copies of C. Callers must have paired the base of the
 * indices with the layout of the dense matrices.
 */
#pragma once

#include <nuq/service.h>

#include "blas/times.hpp"
#include "sparse_blas/kernels/stubs.hpp"
#include "sparse_handle/products/calls.hpp"
#include "sparse_handle/products/own_lines.hpp"
#include "sparse_handle/solve/dense_columns.hpp"
#include "sparse_handle/storage/lines.hpp"

// Products of blocks with dense matrices, by the classic kernels, which have dense matrices and blocks by rows for indices from
// 0, and by columns for those from 1. Threads share the columns of the result.
namespace nuq {

// In each pair, the second is for dense matrices by rows.
template <class T, class I>
struct classic_block_kernels;
#define NUQ_BLOCK_KERNELS(t, T, I, prefix, mirrored)                                              \
  template <>                                                                                     \
  struct classic_block_kernels<T, I> {                                                            \
    using plain = family::spblas::bsr_mm<T, I>*;                                                  \
    using triangle = family::spblas::bsr_triangle_mm<T, I>*;                                      \
    static constexpr plain general[] = {prefix##t##bsrmmgen, prefix##cspblas_##t##bsrmmgen};      \
    static constexpr plain diagonal[] = {prefix##t##bsrmmdiag, prefix##cspblas_##t##bsrmmdiag};   \
    static constexpr triangle triangular[] = {prefix##t##bsrmmtr, prefix##cspblas_##t##bsrmmtr};  \
    static constexpr triangle symmetric[] = {prefix##t##bsrmmsym, prefix##cspblas_##t##bsrmmsym}; \
    static constexpr triangle hermitian[] = {prefix##t##mirrored, prefix##cspblas_##t##mirrored}; \
  };
#define NUQ_BLOCK_KERNELS_OF(t, T, mirrored)                   \
  NUQ_BLOCK_KERNELS(t, T, std::int64_t, nuq_spblas_, mirrored) \
  NUQ_BLOCK_KERNELS(t, T, std::int32_t, nuq_spblas_lp64_, mirrored)
// Real types have no conjugates, so their symmetric kernels serve for Hermitian matrices too.
NUQ_BLOCK_KERNELS_OF(s, float, bsrmmsym)
NUQ_BLOCK_KERNELS_OF(d, double, bsrmmsym)
NUQ_BLOCK_KERNELS_OF(c, cfloat, bsrmmher)
NUQ_BLOCK_KERNELS_OF(z, cdouble, bsrmmher)
#undef NUQ_BLOCK_KERNELS_OF
#undef NUQ_BLOCK_KERNELS

template <class T>
void scale_line(T* line, index_t length, T beta) {
  // Filling rather than multiplying keeps NaN and infinities in the old C from surviving a beta of
  // zero.
  if (beta == T{}) std::fill_n(line, length, T{});
  if (beta == T{} || beta == T{1}) return;
  for (index_t i = 0; i < length; ++i) line[i] *= beta;
}

// C += alpha * conjugate(D) * B: the kernels of diagonals take D as it is.
template <class T, class I>
void add_conjugated_diagonal(const storage_record<T, I>& a, T alpha, dense_columns<const T> b, index_t n, dense_columns<T> c) {
  const line_view<T, I> blocks = view_of(a);
  const index_t order = blocks.block_size;
  blocks.for_each_entry({0, blocks.lines}, [&](index_t line, index_t column, index_t block) {
    // Blocks off the diagonal count for nothing, and of a diagonal block only its own diagonal
    // does. Its elements are order + 1 apart in blocks by rows and by columns alike: 0, 4 and 8
    // for an order of 3.
    if (column != line) return;
    for (index_t i = 0; i < order; ++i) {
      const T factor = times(alpha, conjugate(blocks.values[block * blocks.block_elements() + i * (order + 1)]));
      for (index_t j = 0; j < n; ++j) c(line * order + i, j) += times(factor, b(line * order + i, j));
    }
  });
}

// C += alpha * op(A) * B, but for the ones of a unit diagonal in symmetric and Hermitian matrices.
template <class T, class I>
void add_block_product(const storage_record<T, I>& a, const dense_product<T, I>& p) {
  using kernels = classic_block_kernels<T, I>;
  const bool by_rows = p.layout == NUQ_SPARSE_ROW_MAJOR;
  // The kernels count positions from the first line's start, so values and indices move on to it.
  // With starts[0] of 5 and a base of 1, four blocks are skipped, which is four times
  // block_elements() values. Without lines, starts isn't read.
  const index_t before = a.rows > 0 ? index_t{a.starts[0]} - a.base : 0;
  const T* const values = a.values.get() + before * a.block_elements();
  const I* const indices = a.indices.get() + before;
  const I has_steps = 1;  // else leading dimensions mean nothing where there is one column
  const auto call = [&](auto kernel, auto... flags) {
    const I width = by_rows ? p.n : I{1};  // those for columns take one at a time
    const I rows = p.of.type == NUQ_SPARSE_DIAGONAL ? std::min(a.rows, a.columns) : a.rows;
    // By rows the width is p.n, so this runs once with no offset; by columns it runs once for each
    // column, in steps of ldb and ldc. With p.n of 0 the kernel isn't called.
    for (index_t j = 0; j < p.n; j += width)
      kernel(flags..., &rows, &width, &a.block_size, &p.alpha, values, indices, a.starts.get(), a.ends(), p.b + j * p.ldb,
             &p.ldb, p.c + j * p.ldc, &p.ldc, &has_steps);
  };

  const bool as_is = p.operation == NUQ_SPARSE_AS_IS, conjugated = p.operation == NUQ_SPARSE_CONJUGATED;
  const I lower = p.of.fill == NUQ_SPARSE_LOWER, non_unit = p.of.diagonal == NUQ_SPARSE_NON_UNIT;
  // A transposed symmetric matrix is itself, so it takes conjugation to change the symmetric
  // product. A conjugate transposed Hermitian matrix is itself too, so there it is plain
  // transposition that sets the flag.
  const I general = as_is ? 1 : conjugated ? 2 : 0, plain = as_is, twice = is_complex<T> && conjugated ? 2 : 0;
  const I mirrored = is_complex<T> && p.operation == NUQ_SPARSE_TRANSPOSED;
  switch (p.of.type) {
    case NUQ_SPARSE_GENERAL: return call(kernels::general[by_rows], &general);
    case NUQ_SPARSE_DIAGONAL:
      // Conjugation can't change a unit diagonal, so the kernel still serves for that.
      if (is_complex<T> && conjugated && non_unit)
        return add_conjugated_diagonal(a, p.alpha, columns_by(by_rows, p.b, p.ldb), p.n, columns_by(by_rows, p.c, p.ldc));
      return call(kernels::diagonal[by_rows], &non_unit);
    case NUQ_SPARSE_TRIANGULAR: return call(kernels::triangular[by_rows], &plain, &lower, &non_unit);
    case NUQ_SPARSE_HERMITIAN: return call(kernels::hermitian[by_rows], &mirrored, &lower, &non_unit);
    default: return call(kernels::symmetric[by_rows], &twice, &lower, &non_unit);
  }
}

template <class T, class I>
void multiply_blocks(const storage_record<T, I>& a, const dense_product<T, I>& p) {
  // Rows or columns of C, whichever follow each other in memory.
  const index_t rows = index_t{a.block_size} * (p.operation == NUQ_SPARSE_AS_IS ? a.rows : a.columns);
  const bool by_rows = p.layout == NUQ_SPARSE_ROW_MAJOR;
  const index_t lines = by_rows ? rows : p.n, length = by_rows ? p.n : rows;
  for (index_t i = 0; i < lines; ++i) scale_line(p.c + i * p.ldc, length, p.beta);
  add_block_product(a, p);
  const bool is_mirrored = p.of.type == NUQ_SPARSE_SYMMETRIC || p.of.type == NUQ_SPARSE_HERMITIAN;
  if (!is_mirrored || p.of.diagonal == NUQ_SPARSE_NON_UNIT) return;
  // Kernels for mirrored matrices have left out the ones, which add alpha * B. Such a matrix is
  // square, so B and C have the same shape and their lines match.
  for (index_t i = 0; i < lines; ++i)
    for (index_t j = 0; j < length; ++j) p.c[i * p.ldc + j] += p.alpha * p.b[i * p.ldb + j];
}

template <class T, class I>
int classic_bsr_mm(const storage_record<T, I>& a, const dense_product<T, I>& p) {
  // For real types conjugated means transposed, which the triangular kernels can do.
  const bool conjugated = is_complex<T> && p.operation == NUQ_SPARSE_CONJUGATED;
  if (conjugated && p.of.type == NUQ_SPARSE_TRIANGULAR) return NUQ_SPARSE_NOT_SUPPORTED;  // its kernels don't conjugate
  const int threads = paying_for<T, I>(nuq_serv_get_max_threads(), a.entries(), a.block_elements(), p.n);
  // No more parts than there are columns to share.
  const int parts = static_cast<int>(std::min<index_t>(threads, p.n));
  const bool by_rows = p.layout == NUQ_SPARSE_ROW_MAJOR;
  take_parts(threads, parts, [&](int part) {
    // Column 3 begins 3 elements on by rows, but 3 * ldb on by columns: 24 for an ldb of 8.
    const range own = split::proportional(p.n, parts, part);
    multiply_blocks<T, I>(a, {p.operation, p.alpha, p.of, p.layout, p.b + own.start * (by_rows ? 1 : p.ldb),
                              static_cast<I>(own.length), p.ldb, p.beta, p.c + own.start * (by_rows ? 1 : p.ldc), p.ldc});
  });
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace nuq
