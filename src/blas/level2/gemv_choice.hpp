#pragma once

#include <algorithm>

#include "blas/level2/gate.hpp"
#include "threading/processor.hpp"

// How a matrix-vector product is threaded: by how many, and whether each thread takes rows (columns, when transposed) of
// the result, or a part of the sum for the whole result. One row a type, measured: bench/blas/level2/level2_bench.cpp.
namespace nuq {

struct gemv_limits {
  index_t small_rows, small_work;   // one kernel call while (m + small_rows) * n < small_work
  index_t small_order;              // the same on old processors: m and n below this
  index_t broad_share;              // a thread with fewer rows is worth starting for half the work
  index_t work, transposed_work;    // multiply-adds that pay for a thread
  index_t tall_rows, tall_columns;  // transposed: sums are split from so many rows on, up to so many columns
};

inline constexpr gemv_limits gemv_limits_by_type[] = {
    {288, 41700, 128, 32, 3072, 4096, 20000, 200},
    {64, 17600, 64, 64, 3072, 4096, 10000, 100},
    {16, 13000, 256, 64, 2048, 2048, 10000, 100},
    {8, 13000, 64, 32, 1024, 1024, 5000, 50},
};
template <class T>
inline constexpr gemv_limits gemv_limits_of = gemv_limits_by_type[type_index<T>];

template <class T>
constexpr bool is_small(index_t m, index_t n, int cpu_class) {
  constexpr gemv_limits limits = gemv_limits_of<T>;
  if (cpu_class < processor::avx) return m < limits.small_order && n < limits.small_order;
  if (type_letter<T> == 'c' && m > 40 && m < 70 && n < 256) return true;
  return (m + limits.small_rows) * n < limits.small_work;
}

// Few rows, many columns: the columns are split, and with them the sum behind every element of the result.
template <class T>
constexpr bool is_wide(index_t m, index_t n, index_t threads, int cpu_class) {
  if constexpr (is_complex<T>) {
    const index_t rows = cpu_class == processor::avx512 ? 436 : 340;
    return m <= rows && n > m && n > (type_letter<T> == 'c' ? rows - 80 : 4);
  } else {
    return m / threads <= 500 && n >= (type_letter<T> == 's' ? 128 : 64) * threads;
  }
}

// Many rows, few columns, transposed: the rows are split.
template <class T>
constexpr bool is_tall(index_t m, index_t n) {
  return m >= gemv_limits_of<T>.tall_rows && n <= gemv_limits_of<T>.tall_columns;
}

template <class T>
constexpr bool splits_sums(bool transposed, index_t m, index_t n, index_t threads, int cpu_class) {
  if (transposed) return is_tall<T>(m, n);
  const bool rows_are_faster = !is_complex<T> && m > 40 && m < 70 && n > 150 && n < 1000;
  return is_wide<T>(m, n, threads, cpu_class) && !rows_are_faster;
}

template <class T>
constexpr index_t gemv_threads(bool transposed, index_t m, index_t n, const machine_state& machine, bool dynamic) {
  constexpr gemv_limits limits = gemv_limits_of<T>;
  const index_t threads = machine.threads;
  if (is_small<T>(m, n, machine.cpu_class) || !machine.known_maker || machine.cpu_class < processor::older || threads <= 1)
    return 1;
  if (transposed ? is_tall<T>(m, n) : is_wide<T>(m, n, threads, machine.cpu_class)) return threads;

  index_t share = (transposed ? n : m) / threads;
  const index_t depth = transposed ? m : n;
  const index_t enough = transposed ? limits.transposed_work : limits.work;
  if (threads <= 12) {
    if (!transposed) share = share / 8 * 8;
    if (type_letter<T> == 's' && !transposed && share == 8) share = 0;
    return share * depth >= (share >= limits.broad_share ? enough : enough / 2) ? threads : 1;
  }
  if (share * depth >= limits.transposed_work) return threads;
  if (share == 0 || !dynamic) return 1;
  return std::min(std::max<index_t>(m * n / limits.work, 1), threads);
}

}  // namespace nuq
