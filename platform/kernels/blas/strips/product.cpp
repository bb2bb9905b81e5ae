/*
 * Multiplies general matrices by cutting them into blocks, packing the blocks into strips and
 * handing them to multiply_strips. The outer loops choose columns and depth, and the block of B
 * packed there serves all blocks of rows of A. Beta is applied with the first block of the depth;
 * later ones add to what is in C. All memory is obtained before C is touched, so after a false
 * result the caller can still compute the product in another way.
 */
#include "platform/kernels/blas/strips/product.hpp"

#include <cstddef>

namespace nuq {

template <class T>
bool multiply_in_strips(index_t m, index_t n, index_t k, T alpha, const factor<T>& a, const factor<T>& b, T beta, T* c,
                        index_t ldc) {
  // For double a lane takes 3072 bytes, which gives limits of 682 columns of B in 2 MiB and 128
  // rows of A in 384 KiB.
  constexpr index_t high = strip_rows<T>, wide = strip_columns<T>, bytes_per_lane = strip_depth * sizeof(T);
  const index_t depth = depth_of_block(k), columns = block_length(n, 2048 * 1024 / bytes_per_lane, wide);
  // Fewer columns don't repay a copy of A, which can be read as if it lay in strips. Only the rows below the last are copied.
  const index_t direct = a.trans == 'N' && n <= 192 ? m / high * high : 0;
  // After the direct rows fewer than `high` are left, so one strip is room enough.
  const index_t rows = direct > 0 ? high : block_length(m, 384 * 1024 / bytes_per_lane, high);

  alignas(64) std::byte nearby[48 * 1024];  // threads that allocate at once wait for each other
  const index_t needed = (rows + columns) * depth;
  const work_array<T> memory = needed * sizeof(T) > sizeof nearby ? make_work<T>(needed, 4096) : nullptr;
  if (needed * sizeof(T) > sizeof nearby && !memory) return false;
  // Both factors share one piece of memory: A's strips first, B's from rows * depth on.
  T *const packed_a = memory ? memory.get() : reinterpret_cast<T*>(nearby), *const packed_b = packed_a + rows * depth;

  for (index_t j = 0; j < n; j += columns) {
    for (index_t l = 0; l < k; l += depth) {
      const index_t steps = std::min(depth, k - l), width = std::min(columns, n - j);
      pack_strips(columns_of_b(b.from(l, j), width, steps), T{1}, wide, packed_b, wide * steps);
      // Rows, A and C are left open here; the lambda sets them before each call.
      strip_product<T> block{0, width, steps, alpha, {}, {packed_b, wide * steps, wide}, l == 0 ? beta : T{1}, nullptr, ldc};
      const auto multiply = [&](index_t i, index_t height, const strips<T>& from) {
        block.rows = height;
        block.a = from;
        block.c = c + i + j * ldc;
        multiply_strips(block);
      };
      // Strips inside the matrix begin `high` elements apart, and their steps are a whole column
      // apart.
      if (direct > 0) multiply(0, direct, {a.at_column(l), high, a.ld});
      for (index_t i = direct; i < m; i += rows) {
        const index_t height = std::min(rows, m - i);
        pack_strips(rows_of_a(a.from(i, l), height, steps), T{1}, high, packed_a, high * steps);
        multiply(i, height, {packed_a, high * steps, high});
      }
    }
  }
  return true;
}

// The header only declares the template, so the types that callers may use are instantiated here.
template bool multiply_in_strips(index_t, index_t, index_t, float, const factor<float>&, const factor<float>&, float, float*,
                                 index_t);
template bool multiply_in_strips(index_t, index_t, index_t, double, const factor<double>&, const factor<double>&, double,
                                 double*, index_t);
template bool multiply_in_strips(index_t, index_t, index_t, cfloat, const factor<cfloat>&, const factor<cfloat>&, cfloat,
                                 cfloat*, index_t);
template bool multiply_in_strips(index_t, index_t, index_t, cdouble, const factor<cdouble>&, const factor<cdouble>&, cdouble,
                                 cdouble*, index_t);

}  // namespace nuq
