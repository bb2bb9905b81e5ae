/*
 * Applies one reflector to a few columns and sums squares, both with vectors of 32 bytes. The two
 * public functions ask the processor on each call and run either a version built for x86-64-v3 or
 * a plain one, both from the same inlined templates. Products are summed in short slices, whose
 * results are added up in a wider type. Whole vectors are read and written even at the end, so the
 * arrays need room up to there, and what stands behind the last row enters the sums unless it is
 * zero.
 */
#include "sparse_handle/qr/columns.hpp"

#include <algorithm>
#include <array>

#include "platform/core/services.h"
#include "threading/processor.hpp"

// Vectors stay inside inlined functions, so that no calling convention is concerned.
#pragma GCC diagnostic ignored "-Wpsabi"

namespace nuq {
namespace {

template <class T>
struct lanes {
  static constexpr int count = 32 / sizeof(T);
  typedef T type __attribute__((vector_size(32)));
  // Aligned like a single element, so that a vector may be loaded from or stored to the address of
  // any element; may_alias allows that through pointers to T.
  typedef T in_memory __attribute__((vector_size(32), aligned(sizeof(T)), may_alias));
};

template <class T>
[[gnu::always_inline]] inline T sum(typename lanes<T>::type v) {
  T total = v[0];
  for (int i = 1; i < lanes<T>::count; ++i) total += v[i];
  return total;
}

// Several sums at once: sums_of(first, end) has them for a slice.
template <class Sums, class SumsOf>
[[gnu::always_inline]] inline Sums sum_in_slices(index_t count, const SumsOf& sums_of) {
  // Up to 64 rows need no wider total. With 150 rows the slices are 0 to 64, 64 to 128 and 128 to
  // 150. As 64 is a multiple of both vector lengths, only the last slice is rounded up, here to
  // 152, and no row counts twice.
  if (count <= summed_at_once) return sums_of(0, count);
  std::array<total_of<typename Sums::value_type>, std::tuple_size_v<Sums>> totals{};
  for (index_t first = 0; first < count; first += summed_at_once) {
    const Sums sums = sums_of(first, std::min(count, first + summed_at_once));
    for (std::size_t j = 0; j < totals.size(); ++j) totals[j] += sums[j];
  }
  Sums result;
  std::copy(totals.begin(), totals.end(), result.begin());
  return result;
}

// v' C
template <class T, int columns>
[[gnu::always_inline]] inline std::array<T, columns> products(index_t first, index_t end, const T* v, const T* c, index_t ldc) {
  using V = typename lanes<T>::type;
  using stored = typename lanes<T>::in_memory;
  V sums[columns] = {};
  for (index_t i = first; i < end; i += lanes<T>::count) {
    const V part = *reinterpret_cast<const stored*>(v + i);
    for (int j = 0; j < columns; ++j) sums[j] += part * *reinterpret_cast<const stored*>(c + i + j * ldc);
  }
  std::array<T, columns> result;
  for (int j = 0; j < columns; ++j) result[j] = sum<T>(sums[j]);
  return result;
}

template <class T, int columns>
[[gnu::always_inline]] inline void reflect(index_t rows, const T* v, T tau, T* c, index_t ldc) {
  using V = typename lanes<T>::type;
  using stored = typename lanes<T>::in_memory;
  constexpr index_t width = lanes<T>::count;
  // All factors must be known before the loop below changes C, since they are products with the
  // old columns.
  std::array<T, columns> factors = sum_in_slices<std::array<T, columns>>(
      rows, [&](index_t first, index_t end) { return products<T, columns>(first, end, v, c, ldc); });
  for (T& factor : factors) factor *= tau;
  for (index_t i = 0; i < rows; i += width) {
    const V part = *reinterpret_cast<const stored*>(v + i);
    for (int j = 0; j < columns; ++j) *reinterpret_cast<stored*>(c + i + j * ldc) -= part * factors[j];
  }
}

template <class T>
[[gnu::always_inline]] inline void reflect_all(index_t rows, const T* v, T tau, index_t columns, T* c, index_t ldc) {
  // Seven columns are done as 4, 2 and 1: the row loop then loads each part of v once for several
  // columns.
  for (; columns >= 4; columns -= 4, c += 4 * ldc) reflect<T, 4>(rows, v, tau, c, ldc);
  if (columns >= 2) {
    reflect<T, 2>(rows, v, tau, c, ldc);
    columns -= 2;
    c += 2 * ldc;
  }
  if (columns > 0) reflect<T, 1>(rows, v, tau, c, ldc);
}

template <class T>
[[gnu::always_inline]] inline T squares(index_t rows, const T* x) {
  // The vector is multiplied by itself. With a single column the leading dimension is only
  // multiplied by zero, so 0 will do.
  return sum_in_slices<std::array<T, 1>>(rows,
                                         [&](index_t first, index_t end) { return products<T, 1>(first, end, x, x, 0); })[0];
}

// Which of two versions runs is decided here and not by the loader: that would be before a thread sanitizer is ready.
bool has_fused_operations() { return nuq_core_runs_class(processor::avx2); }

// The templates called here must stay always_inline: only inside this function are they compiled
// for the newer instructions.
template <class T>
[[gnu::target("arch=x86-64-v3")]] void reflect_fused(index_t rows, const T* v, T tau, index_t columns, T* c, index_t ldc) {
  reflect_all(rows, v, tau, columns, c, ldc);
}
template <class T>
[[gnu::target("arch=x86-64-v3")]] T squares_fused(index_t rows, const T* x) {
  return squares(rows, x);
}

}  // namespace

template <class T>
void reflect_columns(index_t rows, const T* v, T tau, index_t columns, T* c, index_t ldc) {
  if (has_fused_operations()) return reflect_fused(rows, v, tau, columns, c, ldc);
  reflect_all(rows, v, tau, columns, c, ldc);
}
template <class T>
T sum_of_squares(index_t rows, const T* x) {
  return has_fused_operations() ? squares_fused(rows, x) : squares(rows, x);
}

template void reflect_columns(index_t, const float*, float, index_t, float*, index_t);
template void reflect_columns(index_t, const double*, double, index_t, double*, index_t);
template float sum_of_squares(index_t, const float*);
template double sum_of_squares(index_t, const double*);

}  // namespace nuq
