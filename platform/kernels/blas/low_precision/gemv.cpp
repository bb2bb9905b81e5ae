// Low-precision matrix-vector products. Vectors step from the address given, also backwards.

#include "blas/kernels/stubs.hpp"
#include "platform/kernels/blas/copy.hpp"
#include "platform/kernels/blas/low_precision/products.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// So many products of 8-bit numbers with their offsets stay inside of 32 bits.
constexpr index_t most_terms = 16384;

// n must not exceed most_terms. A signed number with its offset lies within -256 to 254 and an
// unsigned one within -128 to 382, so a product is at most 97792 in size, and 16384 of them stay
// below 2^31.
NUQ_PROCESSOR_CLONES std::int32_t dot(index_t n, const std::int8_t* x, index_t incx, int offset_x, const std::uint8_t* y,
                                      index_t incy, int offset_y) {
  std::int32_t sum = 0;
  if (incx == 1 && incy == 1)
    for (index_t i = 0; i < n; ++i) sum += (x[i] + offset_x) * (y[i] + offset_y);
  else
    for (index_t i = 0; i < n; ++i) sum += (x[i * incx] + offset_x) * (y[i * incy] + offset_y);
  return sum;
}

// The one column, or with exchanged operands the one row, of an integer product.
void gemv_s8u8s32(const char* trans, const char* offsetc, const index_t* m, const index_t* n, const float* alpha, const void* a,
                  const index_t* lda, const void* ao, const void* x, const index_t* incx, const void* bo, const float* beta,
                  std::int32_t* y, const index_t* incy, const std::int32_t* co, index_t swapped, int, int) {
  const bool transposed = !same_letter(trans, 'N'), offset_for_each = same_letter(offsetc, swapped ? 'R' : 'C');
  // m and n are the sizes of op(A) here, so transposing merely exchanges the two steps through
  // memory.
  const index_t next_row = transposed ? *lda : 1, next_column = transposed ? 1 : *lda;
  const int offset_a = *static_cast<const std::int8_t*>(ao), offset_x = *static_cast<const std::int8_t*>(bo);
  const auto part = [&](index_t first, index_t count, index_t row) {
    const index_t at_a = row * next_row + first * next_column, at_x = first * *incx;
    // With exchanged operands the matrix holds the unsigned numbers and the vector the signed
    // ones, so they change places in the call.
    if (swapped)
      return dot(count, static_cast<const std::int8_t*>(x) + at_x, *incx, offset_x, static_cast<const std::uint8_t*>(a) + at_a,
                 next_column, offset_a);
    return dot(count, static_cast<const std::int8_t*>(a) + at_a, next_column, offset_a,
               static_cast<const std::uint8_t*>(x) + at_x, *incx, offset_x);
  };
  for (index_t i = 0; i < *m; ++i) {
    double sum = 0;
    // Each part is exact in 32 bits, and double adds the parts exactly. With n = 0 the sum is 0,
    // and y still gets its beta and offset.
    for (index_t first = 0; first < *n; first += most_terms) sum += part(first, std::min(most_terms, *n - first), i);
    std::int32_t& target = y[i * *incy];
    // Everything is added in double and rounded once. With beta 0 the old y takes no part.
    target = rounded(static_cast<double>(*alpha) * sum + (*beta == 0 ? 0 : static_cast<double>(*beta) * target) +
                     co[offset_for_each ? i : 0]);
  }
}

void gemv_bf16bf16f32(const char* trans, const index_t* m, const index_t* n, const float* alpha, const std::uint16_t* a,
                      const index_t* lda, const std::uint16_t* x, const index_t* incx, const float* beta, float* y,
                      const index_t* incy, int) {
  const bool as_stored = same_letter(trans, 'N');
  // beta is applied once, up front, since the blocks below come back to the same part of y and
  // just add to it.
  scale_matrix(index_t{1}, as_stored ? *m : *n, *beta, y, *incy);
  if (*alpha == 0) return;
  square_blocks<float> blocks(1);
  const index_t edge = blocks.edge(), unit = 1;
  const float zero = 0;
  for (index_t j = 0; j < *n; j += edge)
    for (index_t i = 0; i < *m; i += edge) {
      const index_t rows = std::min(edge, *m - i), columns = std::min(edge, *n - j);
      // m and n are the sizes of A as stored here. Transposed, the block at row i and column j
      // reads x from i on and adds to y from j on.
      const index_t from = as_stored ? j : i, to = as_stored ? i : j;
      float part_of_x[square_blocks<float>::largest_edge], part_of_y[square_blocks<float>::largest_edge];
      widen(false, rows, columns, a + i + j * *lda, *lda, 0, blocks[0], edge);
      // x is taken as a matrix of one row whose columns are incx apart, and comes out contiguous.
      widen(true, as_stored ? columns : rows, 1, x + from * *incx, *incx, 0, part_of_x, edge);
      // beta is 0 in this call because part_of_y has no values yet.
      reference::gemv(trans, &rows, &columns, alpha, blocks[0], &edge, part_of_x, &unit, &zero, part_of_y, &unit);
      for (index_t r = 0; r < (as_stored ? rows : columns); ++r) y[(to + r) * *incy] += part_of_y[r];
    }
}

const kernel_rows rows = {
    NUQ_KERNEL(nuq_blas_xgemv_s8u8s32, gemv_s8u8s32),
    NUQ_KERNEL(nuq_blas_xgemv_bf16bf16f32, gemv_bf16bf16f32),
};

}  // namespace
}  // namespace nuq
