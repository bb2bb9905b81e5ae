// Products of many small matrices in the compact layout.

#include "blas/kernels/stubs.hpp"
#include "blas/slices.hpp"
#include "platform/kernels/blas/compact/layout.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

using namespace compact;

// One call's work, with transposition and row-major order already folded into the operands' steps:
// `tile` reads a(i, p) and b(p, j) whatever the caller's layout was.
template <class T>
struct products {
  index_t m, n, k;
  scalar<T> alpha, beta;
  operand<T> a, b, c;
  int format;
  index_t count;
};

// A tile of C that stays in registers.
template <int rows, int columns, class T, class Lanes>
NUQ_INLINE_IN_CLONES void tile(const products<T>& batch, const view<Lanes>& a, const view<Lanes>& b, const view<Lanes>& c,
                               index_t i, index_t j) {
  // With k = 0 these stay zero, and C is only scaled by beta or cleared.
  Lanes sum[rows][columns] = {};
  for (index_t p = 0; p < batch.k; ++p) {
    Lanes from_a[rows];
    for (int r = 0; r < rows; ++r) from_a[r] = a(i + r, p).conjugated(batch.a.sign);
    for (int s = 0; s < columns; ++s) {
      const Lanes from_b = b(p, j + s).conjugated(batch.b.sign);
      for (int r = 0; r < rows; ++r) sum[r][s].add_product(from_a[r], from_b);
    }
  }
  const Lanes alpha = Lanes::all(batch.alpha), beta = Lanes::all(batch.beta);
  for (int r = 0; r < rows; ++r)
    for (int s = 0; s < columns; ++s) {
      Lanes& target = c(i + r, j + s);
      Lanes result = alpha * sum[r][s];
      // With beta zero the old C isn't read, so a NaN or infinity left there can't reach the
      // result.
      if (!batch.beta.is_zero) result += beta * target;
      target = result;
    }
}

// Rows left over go one at a time: 7 real rows make one tile of 4 and three of 1.
template <int columns, class T, class Lanes>
NUQ_INLINE_IN_CLONES void strip(const products<T>& batch, const view<Lanes>& a, const view<Lanes>& b, const view<Lanes>& c,
                                index_t j) {
  constexpr int rows = is_complex<T> ? 2 : 4;
  index_t i = 0;
  for (; i + rows <= batch.m; i += rows) tile<rows, columns>(batch, a, b, c, i, j);
  for (; i < batch.m; ++i) tile<1, columns>(batch, a, b, c, i, j);
}

template <class T>
NUQ_INLINE_IN_CLONES void multiply_all(const products<T>& batch) {
  constexpr int columns = is_complex<T> ? 2 : 4;
  with_pack_width<T>(batch.format, [&](auto width) __attribute__((always_inline)) {
    using element = lanes<T, width.value>;
    // The number of packs is rounded up: 5 matrices at width 4 take 2 packs. The last is read and
    // written in full width, so the arrays must have room for whole packs.
    for (index_t pack = 0; pack * width.value < batch.count; ++pack) {
      const auto a = view_of<element>(batch.a, pack), b = view_of<element>(batch.b, pack), c = view_of<element>(batch.c, pack);
      index_t j = 0;
      for (; j + columns <= batch.n; j += columns) strip<columns>(batch, a, b, c, j);
      for (; j < batch.n; ++j) strip<1>(batch, a, b, c, j);
    }
  });
}

#define K(name, T, family) \
  NUQ_PROCESSOR_CLONES void multiply(const products<T>& batch) { multiply_all(batch); }
NUQ_SDCZ(, , )
#undef K

template <class T>
operand<T> factor_of(int layout, int trans, index_t rows, index_t columns, const real_of<T>* base, index_t ld) {
  if (trans == no_transpose) return {layout, base, ld, rows, columns};
  // `rows` and `columns` are those of the factor as it is used, and the stored matrix has them
  // swapped. It must be built that way before its steps are swapped, as the pack's length comes
  // from the stored shape: a 2 by 3 factor stored by columns as 3 by 2 with ld = 3 has slabs of 6
  // elements.
  operand<T> stored(layout, base, ld, columns, rows);
  stored.transpose();
  if (trans == conjugate_transpose) stored.sign = -1;
  return stored;
}

template <class T>
void gemm(int layout, int transa, int transb, index_t m, index_t n, index_t k, T alpha, const real_of<T>* a, index_t lda,
          const real_of<T>* b, index_t ldb, T beta, real_of<T>* c, index_t ldc, int format, index_t count) {
  // A zero alpha makes k zero, so that A and B are never read.
  products<T> batch{m,
                    n,
                    alpha == T{} ? 0 : k,
                    scalar<T>(alpha),
                    scalar<T>(beta),
                    factor_of<T>(layout, transa, m, k, a, lda),
                    factor_of<T>(layout, transb, k, n, b, ldb),
                    operand<T>(layout, c, ldc, m, n),
                    format,
                    count};
  // Only the first slice may apply the caller's beta; later ones add to what it left in C, hence
  // the change to 1.
  for (; batch.k > terms_a_slice; batch.beta = scalar<T>(T{1})) {
    products<T> slice = batch;
    slice.k = terms_a_slice;
    multiply(slice);
    batch.k -= terms_a_slice;
    // The steps are those after transposition, so this moves on by terms in either case.
    batch.a.first += terms_a_slice * batch.a.column_step;
    batch.b.first += terms_a_slice * batch.b.row_step;
  }
  // Runs even when k is zero, because beta must still be applied.
  multiply(batch);
}

#define K(name, T, family) NUQ_KERNEL(nuq_blas_x##name##gemm_compact, gemm<T>),
const kernel_rows rows = {NUQ_SDCZ(, , )};
#undef K

}  // namespace
}  // namespace nuq
