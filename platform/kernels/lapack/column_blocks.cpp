// A block of columns of a symmetric or Hermitian triangle: its part of a product with a vector, and of an update by two
// vectors or matrices.

#include <algorithm>

#include "blas/split.hpp"
#include "lapack/kernels/stubs.hpp"
#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/blas/symmetric/triangle.hpp"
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

// column += x_factor * x + y_factor * y
template <class T>
struct column_update {
  index_t rows;
  T x_factor, y_factor;
  const T *x, *y;
  T* column;
};

template <class R>
NUQ_INLINE_IN_CLONES void add(const column_update<R>& u) {
  const R x_factor = u.x_factor, y_factor = u.y_factor, *const x = u.x, *const y = u.y;
  R* __restrict const column = u.column;
  for (index_t i = 0; i < u.rows; ++i) column[i] += x_factor * x[i] + y_factor * y[i];
}
template <class R>
NUQ_INLINE_IN_CLONES void add(const column_update<std::complex<R>>& u) {
  const R *const x = reinterpret_cast<const R*>(u.x), *const y = reinterpret_cast<const R*>(u.y);
  const R *const fx = reinterpret_cast<const R*>(&u.x_factor), *const fy = reinterpret_cast<const R*>(&u.y_factor);
  const R x_re = fx[0], x_im = fx[1], y_re = fy[0], y_im = fy[1];
  R* __restrict const column = reinterpret_cast<R*>(u.column);
  for (index_t i = 0; i < 2 * u.rows; i += 2) {
    column[i] += x_re * x[i] - x_im * x[i + 1] + y_re * y[i] - y_im * y[i + 1];
    column[i + 1] += x_re * x[i + 1] + x_im * x[i] + y_re * y[i + 1] + y_im * y[i];
  }
}

#define K(name, T, family) \
  NUQ_PROCESSOR_CLONES void run(const column_update<T>& u) { add(u); }
NUQ_SDCZ(, , )
#undef K

// The block := the block + alpha * x * y^H + conj(alpha) * y * x^H, for contiguous vectors.
template <class T>
void her2_nb(letter uplo, ints n, ints columns, const T* alpha, const T* x, ints, const T* y, ints, T* a, ints lda, int) {
  const bool is_upper = same_letter(uplo, 'U');
  const range block = stored_columns(uplo, *n, *columns);
  for (index_t j = block.start; j < block.end(); ++j) {
    const range rows = is_upper ? range{0, j + 1} : range{j, *n - j};
    T* const column = a + j * *lda;
    run(column_update<T>{rows.length, *alpha * conjugate(y[j]), conjugate(*alpha * x[j]), x + rows.start, y + rows.start,
                         column + rows.start});
    column[j] = std::real(column[j]);
  }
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
