// Triangular solves of many small systems in the compact layout.

#include "blas/kernels/stubs.hpp"
#include "platform/kernels/blas/compact/layout.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

using namespace compact;

// L * X = alpha * B for each matrix.
template <class T>
struct solves {
  // The triangle is `order` by `order`, and `columns` counts the right-hand sides, both as they
  // are after trsm has turned a solve from the right into one from the left.
  index_t order;
  index_t columns;
  scalar<T> alpha;
  // `x` holds B on entry and is overwritten with the solution.
  operand<T> triangle, x;
  bool unit_diagonal;
  int format;
  index_t count;
};

// Forward substitution in place for the right-hand sides j to j + columns - 1 of one pack, each
// lane belonging to another matrix. Row i subtracts the rows above it from b, so these must hold
// their solutions already: i has to ascend.
template <int columns, class T, class Lanes>
NUQ_INLINE_IN_CLONES void substitute(const solves<T>& batch, const view<Lanes>& triangle, const view<Lanes>& b, index_t j) {
  const Lanes alpha = Lanes::all(batch.alpha);
  for (index_t i = 0; i < batch.order; ++i) {
    // Zeros are stored without reading the triangle or b, so neither NaN nor a zero on the
    // diagonal gets into the result.
    if (batch.alpha.is_zero) {  // whatever the triangle holds
      for (int c = 0; c < columns; ++c) b(i, j + c) = Lanes{};
      continue;
    }
    Lanes x[columns];
    for (int c = 0; c < columns; ++c) x[c] = alpha * b(i, j + c);
    for (index_t p = 0; p < i; ++p) {
      const Lanes factor = triangle(i, p).conjugated(batch.triangle.sign);
      for (int c = 0; c < columns; ++c) x[c].subtract_product(factor, b(p, j + c));
    }
    const Lanes diagonal = triangle(i, i).conjugated(batch.triangle.sign);
    // With a unit diagonal the loaded element has no influence, so the caller may keep anything
    // there.
    for (int c = 0; c < columns; ++c) b(i, j + c) = batch.unit_diagonal ? x[c] : x[c] / diagonal;
  }
}

template <class T>
NUQ_INLINE_IN_CLONES void solve_all(const solves<T>& batch) {
  constexpr int columns = 4;
  with_pack_width<T>(batch.format, [&](auto width) __attribute__((always_inline)) {
    using element = lanes<T, width.value>;
    // The last pack is solved in full even when partly filled: 10 matrices in packs of 4 take
    // three packs, the third with two spare lanes.
    for (index_t pack = 0; pack * width.value < batch.count; ++pack) {
      const auto triangle = view_of<element>(batch.triangle, pack), x = view_of<element>(batch.x, pack);
      index_t j = 0;
      // Four columns share each load of a factor. Ten columns go as 4, 4, 1 and 1.
      for (; j + columns <= batch.columns; j += columns) substitute<columns>(batch, triangle, x, j);
      for (; j < batch.columns; ++j) substitute<1>(batch, triangle, x, j);
    }
  });
}

#define K(name, T, family) \
  NUQ_PROCESSOR_CLONES void solve(const solves<T>& batch) { solve_all(batch); }
NUQ_SDCZ(, , )
#undef K

// Every case is one with a lower triangle from the left: X * A = B is A' * X' = B', and an upper triangle read backwards is a
// lower one.
template <class T>
void trsm(int layout, int side, int uplo, int transa, int diag, index_t m, index_t n, T alpha, const real_of<T>* a, index_t lda,
          real_of<T>* b, index_t ldb, int format, index_t count) {
  // X * op(A) = B is transposed as a whole, which cancels a transposition in op(A): from the
  // right, A itself has to be transposed and A' is taken as stored.
  const bool from_left = side == left, transposed = (transa != no_transpose) == from_left;
  const index_t order = from_left ? m : n;
  operand<T> triangle(layout, a, lda, order, order), x(layout, b, ldb, m, n);
  // The sign is independent of the transposition: from the right, a conjugate transpose leaves
  // conjugated elements in their stored places.
  if (transa == conjugate_transpose) triangle.sign = -1;
  if (transposed) triangle.transpose();
  if (!from_left) x.transpose();
  // True when the triangle is upper by now: lower and transposed, or upper and not. Its last
  // diagonal element then comes first, and the rows of x must turn round with it to stay beside
  // their equations.
  if ((uplo == lower) == transposed) {
    triangle.reverse_rows(order);
    triangle.reverse_columns(order);
    x.reverse_rows(order);
  }
  solve(solves<T>{order, from_left ? n : m, scalar<T>(alpha), triangle, x, diag == unit, format, count});
}

#define K(name, T, family) NUQ_KERNEL(nuq_blas_x##name##trsm_compact, trsm<T>),
const kernel_rows rows = {NUQ_SDCZ(, , )};
#undef K

}  // namespace
}  // namespace nuq
