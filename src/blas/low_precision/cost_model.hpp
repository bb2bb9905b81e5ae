#pragma once

#include "blas/gemm/engine/cost_model.hpp"
#include "threading/processor.hpp"

// Products of narrow elements are split without shared copies: each thread widens what it multiplies on the way, which measured
// faster than packing panels together. And an integer sum that leaves the range of C is only known to do so while it is whole.
namespace nuq {

template <class T>
  requires is_low_precision<T>
void ask_cost_model(const gemm_params<T>&, const blas_matrix&, const blas_matrix&, const blas_matrix& c, thread_info* ti) {
  const index_t m = c.rows, n = c.cols;
  const index_t team = ti->team;
  const bool avx512 = ti->cpu_class == processor::avx512, tall = m >= 1000;
  bool square;
  if (avx512) {
    const bool uneven = m % team != 0 || m / team % 16 != 0 || n >= 256 || n <= 8;
    square = !(tall && n >= 68 * team) && 256 * m > n * team && m * team < 256 * n && uneven;
  } else {
    square = !(tall && n >= 500) && 256 * m > 20 * n && 20 * m < 256 * n;
  }
  ti->copy = copy_none;
  ti->rounding = 0;
  if (!square) {
    const index_t rows_a_thread = avx512 ? 16 : 8;
    ti->partition = m > n && (m / team >= rows_a_thread || n < team) ? partition_m : partition_n;
    return;
  }
  index_t rows = 1, columns = team;
  const auto too_narrow = [&] { return avx512 && columns > 1 && n / columns < 8 && m / rows >= 96; };
  const auto too_tall = [&] {
    const bool wide_enough = n / team <= 384 && n / columns > 192;
    return columns % 2 == 0 && rows < 4 && m / rows >= 768 && !wide_enough;
  };
  while (too_narrow() || too_tall()) {
    rows *= 2;
    columns /= 2;
  }
  ti->partition = partition_grid;
  ti->grid_rows = static_cast<std::int32_t>(rows);
  ti->grid_columns = static_cast<std::int32_t>(columns);
}

}  // namespace nuq
