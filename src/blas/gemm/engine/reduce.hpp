#pragma once

#include <algorithm>
#include <array>

#include "blas/gemm/engine/records.hpp"
#include "blas/round_up.hpp"
#include "blas/split.hpp"

// Sums of partial results. The order in which they are added is fixed, so that a split of k gives the same bits whatever the
// threads' timing.
namespace nuq {

// What a matrix C consists of as far as adding goes: complex numbers are pairs, integers wrap around.
template <class T>
struct summand {
  using type = real_of<T>;
  static constexpr index_t per_element = sizeof(T) / sizeof(type);
};
template <>
struct summand<bf16bf16f32> : summand<float> {};
template <>
struct summand<s16s16s32> : summand<std::uint32_t> {};
template <>
struct summand<s8u8s32> : summand<std::uint32_t> {};

// Leading dimension of a work matrix: whole 512 bytes and a cache line more, so that columns don't fall on the same cache sets.
constexpr index_t padded_ld(index_t rows, index_t element_size) {
  const index_t unit = 512 / element_size;
  return round_up(rows, unit) + 64 / element_size;
}

// A block of a work matrix as a result of the product that C belongs to.
inline blas_matrix work_view(const blas_matrix& c, char* base, index_t rows, index_t cols, index_t ld) {
  return {base, rows, cols, ld, 0, 0, rows, c.element_size, flag_notrans, address_as_stored, nullptr, nullptr, nullptr};
}

// `count` matrices of one shape, `stride` apart. All lengths count summands.
template <class R>
struct partial_results {
  const R* first;
  index_t ld;
  index_t stride;
  index_t count;
};

inline constexpr index_t sum_strip = 128;  // rows whose running sums stay in the first cache

template <class R>
void add_strip(R* sum, const R* part, index_t rows) {
  for (index_t i = 0; i < rows; ++i) sum[i] += part[i];
}

template <class R>
void sum_in_order(R* sum, const R* part, index_t stride, index_t count, index_t rows) {
  std::copy_n(part, rows, sum);
  for (index_t p = 1; p < count; ++p) add_strip(sum, part + p * stride, rows);
}

// Eight sums grow side by side; what is left after whole eights follows in order.
inline void sum_by_eights(double* sum, const double* part, index_t stride, index_t count, index_t rows) {
  std::array<std::array<double, sum_strip>, 8> u{};
  std::copy_n(part, rows, u[0].data());
  const index_t whole = (count - 1) / 8 * 8;
  for (index_t p = 1; p <= whole; ++p) add_strip(u[(p - 1) % 8].data(), part + p * stride, rows);
  for (index_t i = 0; i < rows; ++i) {
    sum[i] = ((u[0][i] + u[2][i]) + (u[4][i] + u[6][i])) + ((u[1][i] + u[3][i]) + (u[5][i] + u[7][i]));
  }
  for (index_t p = whole + 1; p < count; ++p) add_strip(sum, part + p * stride, rows);
}

// Calls store(c, sum, length) for each strip of the given columns of C, with the sum of the partial results there.
template <class R, class Store>
void for_each_sum(index_t rows, range columns, R* c, index_t ldc, const partial_results<R>& parts, Store&& store) {
  std::array<R, sum_strip> sum;
  const bool many_doubles = std::is_same_v<R, double> && parts.count >= 9;
  for (index_t j = columns.start; j < columns.end(); ++j) {
    for (index_t i = 0; i < rows; i += sum_strip) {
      const index_t strip = std::min(sum_strip, rows - i);
      const R* part = parts.first + i + j * parts.ld;
      if constexpr (std::is_same_v<R, double>) {
        if (many_doubles) sum_by_eights(sum.data(), part, parts.stride, parts.count, strip);
      }
      if (!many_doubles) sum_in_order(sum.data(), part, parts.stride, parts.count, strip);
      store(c + i + j * ldc, sum.data(), strip);
    }
  }
}

// C := sum + C
template <class R>
void add_partial_results(index_t rows, range columns, R* c, index_t ldc, const partial_results<R>& parts) {
  for_each_sum(rows, columns, c, ldc, parts, add_strip<R>);
}

// C := C * beta + sum, the product rounded before the sum. Beta 0 doesn't read C.
inline void scale_and_add_partial_results(index_t rows, range columns, float beta, float* c, index_t ldc,
                                          const partial_results<float>& parts) {
  if (beta == 1) return add_partial_results(rows, columns, c, ldc, parts);
  for_each_sum(rows, columns, c, ldc, parts, [&](float* to, const float* sum, index_t strip) {
    if (beta == 0)
      std::copy_n(sum, strip, to);
    else
      for (index_t i = 0; i < strip; ++i) to[i] = static_cast<float>(to[i] * beta) + sum[i];
  });
}

}  // namespace nuq
