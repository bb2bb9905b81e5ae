// A block of columns of a symmetric or Hermitian triangle: its part of a product with a vector, and of an update by two
// vectors.

#include <algorithm>

#include "blas/split.hpp"
#include "lapack/kernels/stubs.hpp"
#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/blas/symmetric_rectangle.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

using family::ints;
using family::letter;

range stored_columns(const char* uplo, index_t n, index_t columns) {
  return same_letter(uplo, 'U') ? range{n - columns, columns} : range{0, columns};
}

// y := beta * y + alpha * (the block) * x, for contiguous vectors. Narrow strips have a small triangle on the diagonal and a
// rectangle, in which nearly all elements lie.
template <class T>
void hemv_nb(letter uplo, ints n, ints columns, const T* alpha, const T* a, ints lda, const T* x, ints, const T* beta, T* y,
             ints, int) {
  constexpr index_t strip_width = 8;
  const bool is_upper = same_letter(uplo, 'U');
  if (*beta == T{}) {
    std::fill_n(y, *n, T{});
  } else if (*beta != T{1}) {
    std::transform(y, y + *n, y, [&](T value) { return *beta * value; });
  }
  for_each_block(stored_columns(uplo, *n, *columns), strip_width, false, [&](range strip) {
    for (index_t j = strip.start; j < strip.end(); ++j) {
      const T* const column = a + j * *lda;
      const T factor = *alpha * x[j];
      T sum = std::real(column[j]) * x[j];
      for (index_t i = is_upper ? strip.start : j + 1; i < (is_upper ? j : strip.end()); ++i) {
        y[i] += column[i] * factor;
        sum += conjugate(column[i]) * x[i];
      }
      y[j] += *alpha * sum;
    }
    const range rows = is_upper ? range{0, strip.start} : range{strip.end(), *n - strip.end()};
    add_both_products(symmetric_rectangle<T>{rows.length, strip.length, *alpha, a + rows.start + strip.start * *lda, *lda,
                                             x + rows.start, x + strip.start, y + rows.start, y + strip.start});
  });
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

#define NUQ_COLUMN_BLOCKS(product, update, T) \
  NUQ_KERNEL(nuq_lapack_ps_##product, hemv_nb<T>), NUQ_KERNEL(nuq_lapack_ps_##update, her2_nb<T>)
const kernel_rows rows = {NUQ_COLUMN_BLOCKS(ssymv_nb, ssyr2_nb, float), NUQ_COLUMN_BLOCKS(dsymv_nb, dsyr2_nb, double),
                          NUQ_COLUMN_BLOCKS(chemv_nb, cher2_nb, cfloat), NUQ_COLUMN_BLOCKS(zhemv_nb, zher2_nb, cdouble)};

}  // namespace
}  // namespace nuq
