#pragma once

#include "platform/kernels/sparse/in_registers/side_by_side.hpp"

// What products with rows and with slices of them have in common, for functions that are compiled for several kinds of
// processor.
namespace nuq {

// Only numbers lose nothing when they are subtracted from themselves.
template <class T>
NUQ_INLINE_IN_CLONES bool is_number(T sum) {
  return sum - sum == T{};
}

// Storages are read from end to end, which processors don't foresee far enough by themselves.
template <class T>
NUQ_INLINE_IN_CLONES void fetch_ahead(const T* eight) {
  constexpr std::size_t distance = 4096, line = 64;
  for (std::size_t byte = 0; byte < 8 * sizeof(T); byte += line)
    __builtin_prefetch(reinterpret_cast<const char*>(eight) + distance + byte);
}

// Eight sums side by side, in vectors of the compiler's, which stay in registers. Complex numbers are pairs of parts there.
template <class T>
struct eight_sums {
  using part = real_of<T>;
  static constexpr int parts = sizeof(T) / sizeof(part);
  using eight = sparse::side_by_side<T, 8>;
  using numbers = typename eight::numbers;

  // Two for each, so that additions needn't wait for each other. For complex ones the second has the products with x's
  // imaginary parts, real and imaginary parts exchanged.
  numbers sums[2];

  template <int which>
  NUQ_INLINE_IN_CLONES void add(const T* values, const T* x) {
    fetch_ahead(values);
    const numbers &a = *reinterpret_cast<const numbers*>(values), &b = *reinterpret_cast<const numbers*>(x);
    if constexpr (is_complex<T>) {
      sums[0] += a * __builtin_shufflevector(b, b, 0, 0, 2, 2, 4, 4, 6, 6, 8, 8, 10, 10, 12, 12, 14, 14);
      sums[1] += a * __builtin_shufflevector(b, b, 1, 1, 3, 3, 5, 5, 7, 7, 9, 9, 11, 11, 13, 13, 15, 15);
    } else {
      sums[which] += a * b;
    }
  }
  template <int which, class I>
  NUQ_INLINE_IN_CLONES void add(const T* values, const T* x, const I* columns, index_t base = 0) {
    fetch_ahead(columns);
    part met[8 * parts];
    for (index_t i = 0; i < 8; ++i) {
      index_t column = columns[i] - base;
      asm("" : "+r"(column));  // one load each: the instruction that gathers eight takes longer
      __builtin_memcpy(met + i * parts, x + column, sizeof(T));
    }
    add<which>(values, reinterpret_cast<const T*>(met));
  }
  NUQ_INLINE_IN_CLONES void join() {
    if constexpr (is_complex<T>)
      eight::add_turned(sums[0], sums[1], part{1});
    else
      sums[0] += sums[1];
  }

  // All eight together, of complex numbers, to be called after `join`.
  NUQ_INLINE_IN_CLONES void add_total(part* to) const {
    const numbers& all = sums[0];
    const auto four = __builtin_shufflevector(all, all, 0, 1, 2, 3, 4, 5, 6, 7) +
                      __builtin_shufflevector(all, all, 8, 9, 10, 11, 12, 13, 14, 15);
    const auto two = __builtin_shufflevector(four, four, 0, 1, 2, 3) + __builtin_shufflevector(four, four, 4, 5, 6, 7);
    to[0] += two[0] + two[2], to[1] += two[1] + two[3];
  }

  NUQ_INLINE_IN_CLONES bool are_numbers() const {
    bool all = true;
    for (index_t i = 0; i < 8 * parts; ++i) all &= is_number(part(sums[0][i]));
    return all;
  }
  NUQ_INLINE_IN_CLONES void write(T* y, const sparse::factors<T>& by) {
    numbers& old = *reinterpret_cast<numbers*>(y);
    eight::multiply(sums[0], by.alpha);
    eight::add_old(sums[0], by, old);
    old = sums[0];
  }
};

}  // namespace nuq
