#pragma once

#include "blas/scalar.hpp"
#include "threading/processor.hpp"

// Which rank-2k updates the older kernels do faster when every thread multiplies its own strips, instead of leaving them to the
// threaded product afterwards. Measured for the real types on two kinds of processor; no benchmark runs these kernels now.
namespace nuq {

struct rank_2k_shape {
  bool upper;
  bool as_stored;  // the factors are not transposed
  index_t n;
  index_t k;
};

namespace detail {

using processor::avx, processor::avx2;
inline constexpr int any_more = 1 << 30;
inline constexpr index_t any_order = index_t{1} << 62;

// Short updates with factors as stored, up to an order that depends on the team.
struct short_update {
  int cpu_class;
  char triangles;  // 'U', 'L', or 'B' for both
  int fewest_threads;
  int most_threads;
  index_t k_from;
  index_t k_to;
  index_t largest_n;
};
template <class T>
inline constexpr short_update short_updates[] = {
    {avx, 'L', 16, any_more, 64, 99, 7000},  {avx, 'L', 12, 12, 64, 99, 4600},  {avx, 'U', 17, any_more, 64, 99, 6000},
    {avx, 'U', 16, 16, 64, 99, 7000},        {avx, 'U', 12, 15, 64, 99, 4600},  {avx, 'B', 8, 8, 64, 99, any_order},
    {avx2, 'B', 28, any_more, 64, 99, 7000}, {avx2, 'B', 14, 27, 64, 99, 5000}, {avx2, 'B', 0, 4, 64, 99, any_order},
};
template <>
inline constexpr short_update short_updates<double>[] = {
    {avx, 'L', 8, 8, 0, 32, 1248},    {avx, 'U', 8, 8, 0, 32, 3168},     {avx, 'B', 12, 12, 0, 64, 3232},
    {avx, 'B', 16, 16, 0, 32, 3296},  {avx, 'B', 16, 16, 33, 99, 6368},  {avx, 'B', 24, 24, 0, 64, 4384},
    {avx2, 'B', 4, 4, 0, 32, 1376},   {avx2, 'B', 14, 14, 0, 32, 2656},  {avx2, 'B', 14, 14, 33, 64, 3680},
    {avx2, 'B', 28, 28, 0, 32, 3744}, {avx2, 'B', 28, 28, 33, 64, 5024},
};

template <class T>
constexpr bool long_update_in_strips(const rank_2k_shape& s, int cpu_class) {
  if (sizeof(T) == 8) return s.n >= 100;
  if (cpu_class == processor::avx && s.upper) return s.n <= 2300;
  if (cpu_class == processor::avx) return s.n >= 100 && (s.n <= 2500 || s.as_stored);
  return s.n >= 100 && (s.n <= 3600 || s.as_stored || !s.upper);
}

}  // namespace detail

template <class T>
constexpr bool rank_2k_in_strips(const rank_2k_shape& s, int cpu_class, int threads) {
  if (is_complex<T> || (cpu_class != processor::avx && cpu_class != processor::avx2)) return false;
  if (s.k >= 100) return detail::long_update_in_strips<T>(s, cpu_class);
  if (!s.as_stored) return false;
  for (const detail::short_update& row : detail::short_updates<T>) {
    if (row.cpu_class == cpu_class && (row.triangles == 'B' || row.triangles == (s.upper ? 'U' : 'L')) &&
        threads >= row.fewest_threads && threads <= row.most_threads && s.k >= row.k_from && s.k <= row.k_to) {
      return s.n <= row.largest_n;
    }
  }
  return false;
}

}  // namespace nuq
