#pragma once

#include <cstring>
#include <utility>

#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/sparse/meant.hpp"

// Elements that stand side by side in a row of a dense matrix, in vectors of the compiler's. Complex numbers are pairs of parts
// there. For functions that are compiled for several kinds of processor.
namespace nuq::sparse {

// Where short loops over entries begin. Those of real numbers just fit in one of the lines from which processors fetch code,
// and take up to twice as long in two. Those of complex numbers never fit, and are slower from a line's beginning on.
template <class T>
inline constexpr int code_line = is_complex<T> ? 32 : 64;

// c := alpha * sums + beta * c. Most callers have 1 and 0, which short rows would notice otherwise.
template <class T>
struct factors {
  T alpha, beta;
  bool alpha_is_one = alpha == T{1}, beta_is_zero = beta == T{}, beta_is_one = beta == T{1};
};

template <class T, int width>
struct side_by_side {
  using part = real_of<T>;
  static constexpr int parts = width * static_cast<int>(sizeof(T) / sizeof(part));
  typedef part numbers __attribute__((vector_size(width * sizeof(T)), aligned(sizeof(part)), may_alias));

  NUQ_INLINE_IN_CLONES static numbers& at(T* first) { return *reinterpret_cast<numbers*>(first); }
  NUQ_INLINE_IN_CLONES static const numbers& at(const T* first) { return *reinterpret_cast<const numbers*>(first); }

  // Elements that stand `distance` from each other, as those of a row do in a matrix by columns.
  NUQ_INLINE_IN_CLONES static void gather(numbers& to, const T* first, index_t distance) {
    if constexpr (width == 1) {
      to = at(first);
    } else {
      using half = side_by_side<T, width / 2>;
      typename half::numbers low, high;
      half::gather(low, first, distance);
      half::gather(high, first + width / 2 * distance, distance);
      join(to, low, high, std::make_integer_sequence<int, parts>());
    }
  }
  NUQ_INLINE_IN_CLONES static void scatter(const numbers& from, T* first, index_t distance) {
    for (int w = 0; w < width; ++w)
      std::memcpy(first + w * distance, reinterpret_cast<const char*>(&from) + w * sizeof(T), sizeof(T));
  }

  // Vectors are handed over by reference: by value they would ask the caller for the same kind of processor.
  // to += i * by * from
  NUQ_INLINE_IN_CLONES static void add_turned(numbers& to, const numbers& from, part by) {
    add_turned(to, from, by, std::make_integer_sequence<int, parts>());
  }
  NUQ_INLINE_IN_CLONES static void multiply(numbers& all, T by) {
    if constexpr (is_complex<T>) {
      const numbers old = all;
      all = by.real() * old;
      add_turned(all, old, by.imag());
    } else {
      all *= by;
    }
  }
  // sums += beta * old, which isn't read where beta is 0.
  NUQ_INLINE_IN_CLONES static void add_old(numbers& sums, const factors<T>& by, const numbers& old) {
    if (by.beta_is_zero) return;
    numbers kept = old;
    if (!by.beta_is_one) multiply(kept, by.beta);
    sums += kept;
  }

 private:
  template <class Half, int... i>
  NUQ_INLINE_IN_CLONES static void join(numbers& to, const Half& low, const Half& high, std::integer_sequence<int, i...>) {
    to = __builtin_shufflevector(low, high, i...);
  }
  template <int... i>
  NUQ_INLINE_IN_CLONES static void add_turned(numbers& to, const numbers& from, part by, std::integer_sequence<int, i...>) {
    const numbers signs = {part(i % 2 ? 1 : -1)...};
    to += by * signs * __builtin_shufflevector(from, from, (i ^ 1)...);
  }
};

}  // namespace nuq::sparse
