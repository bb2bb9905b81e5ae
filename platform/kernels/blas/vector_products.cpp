// Products of one general matrix with two vectors, and of a real matrix with complex vectors.

#include <algorithm>
#include <cstdlib>

#include "blas/kernels/stubs.hpp"
#include "blas/split.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// y1 := alpha * A * x1 + beta * y1 and y2 := alpha * A' * x2 + beta * y2. Both products take a tile of A while it is near.
template <class T>
void two_products(const index_t* m, const index_t* n, const T* alpha, const T* a, const index_t* lda, const T* x1,
                  const index_t* incx1, const T* x2, const index_t* incx2, const T* beta, T* y1, const index_t* incy1, T* y2,
                  const index_t* incy2) {
  constexpr index_t most_rows = 1024, most_columns = 32;
  const T one = 1;
  // Each part of y1 is met once for every block of columns, each part of y2 once for every block
  // of rows. So beta counts only at the first meeting, and later calls add with one. If column
  // blocks start at 0 and 32, the block at 0 scales y1 and the block at 32 must not scale it
  // again.
  for_each_block({0, *n}, most_columns, false, [&](range columns) {
    for_each_block({0, *m}, most_rows, false, [&](range rows) {
      const T* const tile = a + rows.start + columns.start * *lda;
      reference::gemv("N", &rows.length, &columns.length, alpha, tile, lda, part_of(x1, *n, columns, *incx1), incx1,
                      columns.start == 0 ? beta : &one, part_of(y1, *m, rows, *incy1), incy1);
      // For real T conjugation changes nothing, so "C" is the plain transpose there.
      reference::gemv("C", &rows.length, &columns.length, alpha, tile, lda, part_of(x2, *m, rows, *incx2), incx2,
                      rows.start == 0 ? beta : &one, part_of(y2, *n, columns, *incy2), incy2);
    });
  });
}

// The real and the imaginary parts are two real products.
template <class T>
void mixed_gemv(const char* trans, const index_t* m, const index_t* n, const T* alpha, const real_of<T>* a, const index_t* lda,
                const T* x, const index_t* incx, const T* beta, T* y, const index_t* incy, int) {
  using R = real_of<T>;
  // An empty matrix leaves y untouched, whatever beta is.
  if (*m < 1 || *n < 1) return;
  const bool as_stored = same_letter(trans, 'N');
  // For 3 rows and 5 columns, 'N' gives a y of 3 and an x of 5 elements, other letters the
  // reverse.
  const index_t length = as_stored ? *m : *n, terms = as_stored ? *n : *m;
  if (*beta != T{1})
    for (index_t i = 0; i < length; ++i) {
      // Every element gets the same factor, so the direction of a negative step doesn't matter.
      // Zero is assigned and not multiplied, or a NaN in y would survive.
      T& element = y[i * std::abs(*incy)];
      element = *beta == T{} ? T{} : *beta * element;
    }
  if (*alpha == T{}) return;

  // x is gathered in pieces that fit into `near`, already multiplied by the complex alpha. What is
  // left is a real matrix times reals that stand two apart.
  constexpr index_t together = 256, two = 2;
  const R one = 1;
  const index_t step = 2 * *incy;
  R* const real_parts = reinterpret_cast<R*>(y);
  for_each_block({0, terms}, together, false, [&](range part) {
    T near[together];
    for (index_t i = 0; i < part.length; ++i) near[i] = *alpha * *part_of(x, terms, {part.start + i, 1}, *incx);
    const R* const parts = reinterpret_cast<const R*>(near);
    const R* const block = a + part.start * (as_stored ? *lda : 1);
    // The calls for real and imaginary parts differ by one real in where they start. They add with
    // one, as beta has been applied above.
    for (const int imaginary : {0, 1})
      reference::gemv(trans, as_stored ? m : &part.length, as_stored ? &part.length : n, &one, block, lda, parts + imaginary,
                      &two, &one, real_parts + imaginary, &step);
  });
}

const kernel_rows rows = {
    NUQ_KERNEL(nuq_blas_sgem2vu, two_products<float>),  NUQ_KERNEL(nuq_blas_dgem2vu, two_products<double>),
    NUQ_KERNEL(nuq_blas_cgem2vc, two_products<cfloat>), NUQ_KERNEL(nuq_blas_zgem2vc, two_products<cdouble>),
    NUQ_KERNEL(nuq_blas_scgemv, mixed_gemv<cfloat>),    NUQ_KERNEL(nuq_blas_dzgemv, mixed_gemv<cdouble>),
};

}  // namespace
}  // namespace nuq
