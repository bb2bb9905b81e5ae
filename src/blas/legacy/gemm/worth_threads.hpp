#pragma once

#include <algorithm>

#include "blas/scalar.hpp"

// Whether a product pays for a team on the older kernels.
namespace nuq {

// One thread's share, half of the rows by `columns`, must have this much work or data, or the product this depth. Limits
// marked `shared` are for the whole team.
struct threading_costs {
  index_t work_unit, work;
  index_t data_unit, data;
  index_t depth;
  bool shared;
};
template <class T>
inline constexpr threading_costs threading_costs_of{};
template <>
inline constexpr threading_costs threading_costs_of<float>{512, 18, 256, 24, 256, false};
template <>
inline constexpr threading_costs threading_costs_of<double>{512, 36, 128, 48, 512, true};
template <>
inline constexpr threading_costs threading_costs_of<cfloat>{128, 48, 128, 48, 256, true};
template <>
inline constexpr threading_costs threading_costs_of<cdouble>{128, 24, 64, 24, 256, true};

// More than 8 threads may leave too little for each of them.
template <class T>
bool too_thin_for_many(index_t m, index_t n, index_t k, index_t threads) {
  const index_t rows = m / threads, columns = n / threads;
  if (m >= n * threads && n <= 100) {
    if ((rows <= 8 && n <= 3) || k * (rows + n) < 225) return true;
    if (!is_complex<T>) return rows < 4 && columns == 0;
  }
  if constexpr (!is_complex<T>) {
    if (rows < 4 && columns == 0) return true;
    const bool wide = n >= threads * m;
    const index_t half = wide ? m : m / 2, parts = wide ? threads : threads / 2;
    return n / parts <= 1 && m <= 300 && half * k < 2450;
  }
  constexpr bool single = sizeof(real_of<T>) == 4;
  if (rows == 0 && columns == 0 && m * k < (single ? 16400 : 4000)) return true;
  if (single) return rows <= 2 && ((n < 4 && k * rows < 8000) || (n < 6 && k * n < 2800));
  if (rows > 7 || n > 10) return false;
  return m * n * k < 12800 || (rows <= 2 && n <= 8 && k * n * rows < 1536);
}

template <class T>
bool worth_threads(index_t m, index_t n, index_t k, index_t threads) {
  constexpr threading_costs costs = threading_costs_of<T>;
  const index_t parts = std::max<index_t>(threads / 2, 1), rows = m / 2, columns = n / parts;
  if constexpr (std::is_same_v<T, float>) {
    const bool one_column = n >= 6 && columns == 1 && k >= 256 && m >= 256;
    if (k <= 4 || rows <= 4 || (columns <= 1 && !one_column)) return false;
  } else if constexpr (std::is_same_v<T, double>) {
    if (columns == 0 && threads <= 8) return false;
  } else {
    if (k <= 4 || rows <= 2) return false;
  }
  const index_t share = costs.shared ? parts : 1;
  const index_t work = k * rows * columns, data = (rows + columns) * k + rows * columns;
  if (work / costs.work_unit <= costs.work / share && data / costs.data_unit <= costs.data / share &&
      k <= costs.depth / share) {
    return false;
  }
  return threads <= 8 || !too_thin_for_many<T>(m, n, k, threads);
}

}  // namespace nuq
