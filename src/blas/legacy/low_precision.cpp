/*
 * Multiplies matrices of low-precision elements on a team, cutting C into a grid of blocks that
 * each take the whole depth, so no two threads add to the same element. Integer products on
 * processors that fail the nuq_serv_cpuisqxm test are widened to double, multiplied by xgemm and
 * rounded back into C. The others run the low-precision kernel block by block, after a bf16
 * product has been offered to multiply_vector. Each pass over a matrix goes through for_each_block
 * and must be finished before the next reads its results.
 */
#include <nuq/service.h>

#include "blas/low_precision/gemm.hpp"
#include "blas/low_precision/rounding.hpp"
#include "blas/low_precision/vector_shapes.hpp"
#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "blas/threads.hpp"
#include "threading/team.hpp"

namespace nuq {
namespace {

// Counts of blocks, not their sizes. Both must be at least 1, since for_each_block divides by
// rows.
struct block_grid {
  index_t rows;
  index_t columns;
};

// Runs body(rows, columns) for every block of a matrix, on whatever team is granted.
template <class Body>
void for_each_block(index_t m, index_t n, const block_grid& grid, const Body& body) {
  const index_t blocks = grid.rows * grid.columns;
  // Blocks are numbered down the columns: in a grid of 2 rows and 3 columns, block 3 is row 1,
  // column 1.
  run_parts(static_cast<int>(blocks), blocks, [&](index_t block) {
    body(split::last_takes_rest(m, grid.rows, block % grid.rows), split::last_takes_rest(n, grid.columns, block / grid.rows));
  });
}

// For work that touches each element once: at least 50 rows and columns in a block.
block_grid grid_for_copies(index_t m, index_t n) {
  constexpr index_t least = 50;
  const index_t threads = std::max(blas_threads(0, 9.0 * static_cast<double>(m * n)), 1);
  const index_t columns = std::clamp<index_t>(n / least, 1, threads);
  // Columns are served first and rows get the threads left over: 1000 by 120 on 8 threads gives 2
  // columns and 4 rows. A matrix under 50 either way still gets one block there.
  return {std::clamp<index_t>(m / least, 1, threads / columns), columns};
}

// Columns first; rows are cut in two or four when the columns run out and the blocks stay tall.
block_grid grid_for_products(index_t m, index_t n, index_t k) {
  const index_t threads = std::max(blas_threads(product_work<double>(m, n, k)), 1), weight = m < 144 ? 1 : m < 288 ? 2 : 4;
  index_t columns = weight * n >= 4 * threads ? threads : std::max<index_t>(weight * n / 4, 1);
  if (const index_t stripes = nuq_serv_get_num_stripes(); stripes >= 1) {
    // The setting fixes the rows, capped so that a column remains. Division may idle threads: 8
    // columns and 3 stripes become 3 by 2.
    const index_t rows = std::min(stripes, columns);
    return {rows, columns / rows};
  }
  index_t rows = 1;
  // Judged once, before any halving. With m = 1000 and 16 threads, n = 800 starts 50 wide and
  // stops at 2 by 8, where blocks are 100 wide; n = 3200 starts 200 wide, escapes that limit and
  // reaches 4 by 4.
  const bool narrow = n / columns <= 192;
  while (columns % 2 == 0 && rows < 4 && m / rows >= 144 && !(narrow && n / columns > 96)) {
    rows *= 2;
    columns /= 2;
  }
  return {rows, columns};
}

// A matrix in double precision. Its columns don't fall on the same cache sets.
struct image {
  // Must be declared before elements, whose initializer uses it. 512 rows give 520, so each column
  // starts 64 bytes further into its page than the one before.
  index_t ld;
  work_array<double> elements;

  image(index_t rows, index_t columns) : ld(round_up(rows, 64) + 8), elements(make_work<double>(ld * columns, 4096)) {}
  double* at(index_t row, index_t column) const { return elements.get() + row + column * ld; }
};

template <class E>
void widen(const image& to, index_t rows, index_t columns, const E* x, index_t ld, bool as_stored, int offset) {
  // With ld = 10, element (2, 3) is x[32] as stored and x[23] when transposed.
  const index_t down = as_stored ? 1 : ld, across = as_stored ? ld : 1;
  for_each_block(rows, columns, grid_for_copies(rows, columns), [&](range i_range, range j_range) {
    for (index_t j = j_range.start; j < j_range.end(); ++j)
      for (index_t i = i_range.start; i < i_range.end(); ++i) *to.at(i, j) = x[i * down + j * across] + offset;
  });
}

// The sums are exact in double precision; they are rounded once, with everything else applied.
template <class T>
void multiply_images(const low_precision_call<T>& g) {
  const index_t m = *g.m, n = *g.n, k = *g.k;
  const image a(m, k), b(k, n), sums(m, n);
  // C is still untouched here, so the kernel can take over the entire product when memory runs
  // out.
  if (!a.elements || !b.elements || !sums.elements) return g.run_kernel();
  widen(a, m, k, g.a, *g.lda, g.a_as_stored(), *g.ao);
  widen(b, k, n, g.b, *g.ldb, g.b_as_stored(), *g.bo);
  for_each_block(m, n, grid_for_products(m, n, k), [&](range rows, range columns) {
    // A zero beta lets xgemm overwrite sums, whose memory has not been set.
    const double one = 1, zero = 0;
    xgemm("N", "N", &rows.length, &columns.length, &k, &one, a.at(rows.start, 0), &a.ld, b.at(0, columns.start), &b.ld, &zero,
          sums.at(rows.start, columns.start), &sums.ld);
  });
  const double alpha = *g.alpha, beta = *g.beta;
  const bool offsets = g.offset() != offset_none;
  for_each_block(m, n, grid_for_copies(m, n), [&](range rows, range columns) {
    for (index_t j = columns.start; j < columns.end(); ++j)
      for (index_t i = rows.start; i < rows.end(); ++i) {
        std::int32_t& target = g.c[i + j * *g.ldc];
        // With beta zero the old C is not read, as callers may leave it unset.
        const double before = beta == 0 ? 0 : beta * target;
        // For a sum of 5, alpha and beta of 0.5 and an old value of 1, this rounds 3.0; rounding
        // 2.5 and 0.5 separately to even would give 2.
        target = rounded(alpha * *sums.at(i, j) + before + (offsets ? *g.offsets_at(i, j) : 0));
      }
  });
}

// As many rows as columns of blocks, or nearly.
block_grid square_grid(index_t threads) {
  // Starts at the rounded-up square root and goes down to a divisor, so no thread is lost: 12
  // gives 4 by 3, 8 gives 2 by 4, and a prime such as 7 gives 1 by 7.
  index_t rows = 1;
  while (rows * rows < threads) ++rows;
  while (threads % rows != 0) --rows;
  return {rows, threads / rows};
}

}  // namespace

template <class T>
void gemm_low_precision_v1(const low_precision_call<T>& g) {
  if (*g.m < 1 || *g.n < 1) return;
  // Decided at compile time, because multiply_images stores std::int32_t results and must not be
  // instantiated for bf16.
  if constexpr (is_integer_product<T>) {
    if (!nuq_serv_cpuisqxm()) return multiply_images(g);
  } else {
    if (*g.k < 1) return g.run_kernel();
    if (multiply_vector(g)) return;
  }
  const block_grid grid = is_integer_product<T> ? grid_for_products(*g.m, *g.n, *g.k)
                                                : square_grid(std::max(blas_threads(product_work<T>(*g.m, *g.n, *g.k)), 1));
  for_each_block(*g.m, *g.n, grid, [&](range rows, range columns) { g.run_kernel(rows, columns); });
}

template void gemm_low_precision_v1(const low_precision_call<s8u8s32>&);
template void gemm_low_precision_v1(const low_precision_call<s16s16s32>&);
template void gemm_low_precision_v1(const low_precision_call<bf16bf16f32>&);

}  // namespace nuq

NUQ_EXPORT_LOW_PRECISION(_v1, gemm_low_precision_v1)
