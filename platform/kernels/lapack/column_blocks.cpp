// A block of columns of a symmetric or Hermitian triangle: its part of a product with a vector, and of an update by two
// vectors or matrices.

#include <algorithm>

#include "blas/split.hpp"
#include "lapack/kernels/stubs.hpp"
#include "platform/kernels/blas/outer_products.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

using family::ints;
using family::letter;

range stored_columns(const char* uplo, index_t n, index_t columns) {
  return same_letter(uplo, 'U') ? range{n - columns, columns} : range{0, columns};
}

// y := beta * y + alpha * (the block) * x, for contiguous vectors.
template <class T>
void hemv_nb(letter uplo, ints n, ints columns, const T* alpha, const T* a, ints lda, const T* x, ints, const T* beta, T* y,
             ints, int) {
  if (*beta == T{}) {
    std::fill_n(y, *n, T{});
  } else if (*beta != T{1}) {
    std::transform(y, y + *n, y, [&](T value) { return *beta * value; });
  }
  add_product<T>({same_letter(uplo, 'U'), *n, stored_columns(uplo, *n, *columns), a, *lda}, *alpha, x, y);
}

// The block := the block + alpha * x * y^H + conj(alpha) * y * x^H, for contiguous vectors.
template <class T>
void her2_nb(letter uplo, ints n, ints columns, const T* alpha, const T* x, ints, const T* y, ints, T* a, ints lda, int) {
  const symmetric_columns<T> block{same_letter(uplo, 'U'), *n, stored_columns(uplo, *n, *columns), a, *lda};
  add_rank_2(block, *alpha, x, 1, y, 1);
}

// The block := alpha * A * B^H + conj(alpha) * B * A^H + beta * the block, or with A^H * B and B^H * A.
template <class T>
void her2k_nb(letter uplo, letter trans, ints n, ints columns, ints k, const T* alpha, const T* a, ints lda, const T* b,
              ints ldb, const void* real_beta, T* c, ints ldc, int, int) {
  const bool as_stored = same_letter(trans, 'N');
  const real_of<T>* const beta = static_cast<const real_of<T>*>(real_beta);
  const range block = stored_columns(uplo, *n, *columns);
  const range rows = same_letter(uplo, 'U') ? range{0, block.start} : range{block.end(), *n - block.end()};
  const T *const a_block = a + block.start * (as_stored ? 1 : *lda), *const b_block = b + block.start * (as_stored ? 1 : *ldb);
  const T *const a_rows = a + rows.start * (as_stored ? 1 : *lda), *const b_rows = b + rows.start * (as_stored ? 1 : *ldb);
  T* const column = c + block.start * *ldc;
  if constexpr (is_complex<T>)
    reference::her2k(uplo, trans, &block.length, k, alpha, a_block, lda, b_block, ldb, beta, column + block.start, ldc);
  else
    reference::syr2k(uplo, trans, &block.length, k, alpha, a_block, lda, b_block, ldb, beta, column + block.start, ldc);
  if (rows.length < 1) return;
  const char *const first = as_stored ? "N" : "C", *const second = as_stored ? "C" : "N";
  const T factor = *beta, one = 1, other_alpha = conjugate(*alpha);
  reference::gemm(first, second, &rows.length, &block.length, k, alpha, a_rows, lda, b_block, ldb, &factor, column + rows.start,
                  ldc);
  reference::gemm(first, second, &rows.length, &block.length, k, &other_alpha, b_rows, ldb, a_block, lda, &one,
                  column + rows.start, ldc);
}

#define NUQ_COLUMN_BLOCKS(letter, twin, T)                                                                                  \
  NUQ_KERNEL(nuq_lapack_ps_##letter##twin##mv_nb, hemv_nb<T>), NUQ_KERNEL(nuq_lapack_ps_##letter##twin##r2_nb, her2_nb<T>), \
      NUQ_KERNEL(nuq_lapack_ps_##letter##twin##r2k_nb, her2k_nb<T>)
const kernel_rows rows = {NUQ_COLUMN_BLOCKS(s, sy, float), NUQ_COLUMN_BLOCKS(d, sy, double), NUQ_COLUMN_BLOCKS(c, he, cfloat),
                          NUQ_COLUMN_BLOCKS(z, he, cdouble)};

}  // namespace
}  // namespace nuq
