#pragma once

#include <algorithm>
#include <array>

#include "platform/kernels/fft/root_of_unity.hpp"
#include "platform/kernels/vectors.hpp"

// Transforms of a few elements, in registers: a(k) := sum of a(j) exp(-2 pi i j k / length).
namespace nuq::fft {

using namespace vectors;

// The lengths that have a butterfly of their own: others are divided by them in this order.
using radices = std::integer_sequence<int, 8, 4, 2, 3, 5, 7, 11, 13, 17, 19, 23, 29, 31, 37>;

template <int... lengths>
constexpr bool is_one_of(index_t length, std::integer_sequence<int, lengths...>) {
  return ((length == lengths) || ...);
}

// call(n) with the length as a constant.
template <int... lengths, class Call>
NUQ_INLINE_IN_CLONES void with_constant(int length, std::integer_sequence<int, lengths...>, const Call& call) {
  (void)((length == lengths && (call(std::integral_constant<int, lengths>()), true)) || ...);
}

// cos and sin of 2 pi k / length.
struct root {
  double cos, sin;
};
template <int length>
inline constexpr auto roots_of = [] {
  std::array<root, length> roots{};
  for (int k = 0; k < length; ++k) {
    const auto exact = root_of_unity(k, length);
    roots[k] = {static_cast<double>(exact.real()), static_cast<double>(-exact.imag())};
  }
  return roots;
}();

template <class C>
NUQ_INLINE_IN_CLONES void butterfly2(C& a, C& b) {
  const C sum = a + b;
  b = a - b;
  a = sum;
}

template <class C>
NUQ_INLINE_IN_CLONES void butterfly4(C& a0, C& a1, C& a2, C& a3) {
  butterfly2(a0, a2);
  butterfly2(a1, a3);
  a3 = times_minus_i(a3);
  butterfly2(a0, a1);
  butterfly2(a2, a3);
  const C second = a2;
  a2 = a1;
  a1 = second;
}

template <class C>
NUQ_INLINE_IN_CLONES void butterfly8(C* a) {
  using R = typename C::real;
  constexpr R half_root = R(0.70710678118654752440);
  butterfly4(a[0], a[2], a[4], a[6]);
  butterfly4(a[1], a[3], a[5], a[7]);
  a[3] = (a[3] + times_minus_i(a[3])) * half_root;
  a[5] = times_minus_i(a[5]);
  a[7] = (times_minus_i(a[7]) - a[7]) * half_root;
  const C x[] = {a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7]};
#pragma clang loop unroll(full)
  for (int k = 0; k < 4; ++k) {
    a[k] = x[2 * k] + x[2 * k + 1];
    a[k + 4] = x[2 * k] - x[2 * k + 1];
  }
}

// Elements j and length - j always go together: their sum meets a cosine, their difference a sine.
template <int length, class C>
NUQ_INLINE_IN_CLONES void butterfly_odd(C* a) {
  using R = typename C::real;
  constexpr int half = (length - 1) / 2;
  C sum[half], difference[half], whole = a[0];
#pragma clang loop unroll(full)
  for (int j = 0; j < half; ++j) {
    sum[j] = a[j + 1] + a[length - 1 - j];
    difference[j] = a[j + 1] - a[length - 1 - j];
    whole = whole + sum[j];
  }
#pragma clang loop unroll(full)
  for (int k = 1; k <= half; ++k) {
    C even = a[0] + sum[0] * R(roots_of<length>[k].cos), odd = difference[0] * R(roots_of<length>[k].sin);
#pragma clang loop unroll(full)
    for (int j = 2; j <= half; ++j) {
      const root w = roots_of<length>[j * k % length];
      even = even + sum[j - 1] * R(w.cos);
      odd = odd + difference[j - 1] * R(w.sin);
    }
    odd = times_minus_i(odd);
    a[k] = even + odd;
    a[length - k] = even - odd;
  }
  a[0] = whole;
}

// The same in loops: longer ones would take compilers long, and their elements don't fit into registers anyway. Some
// frequencies are summed side by side: the last ones meet some of the others again.
inline constexpr int longest_unrolled = 23, side_by_side = 4;
template <int length>
constexpr int first_of_group(int group) {
  return std::min(1 + group * side_by_side, (length + 1) / 2 - side_by_side);
}
// cos and sin of the angles between element j and frequency k, in the order in which they are read.
template <int length, class R>
inline constexpr auto ordered_roots = [] {
  constexpr int half = (length - 1) / 2, groups = (half + side_by_side - 1) / side_by_side;
  std::array<R, 2 * groups * half * side_by_side> roots{};
  int at = 0;
  for (int group = 0; group < groups; ++group) {
    for (int j = 1; j <= half; ++j) {
      for (int i = 0; i < side_by_side; ++i) {
        const root w = roots_of<length>[j * (first_of_group<length>(group) + i) % length];
        roots[at++] = R(w.cos);
        roots[at++] = R(w.sin);
      }
    }
  }
  return roots;
}();

template <int length, class C>
NUQ_INLINE_IN_CLONES void butterfly_long(C* a) {
  using R = typename C::real;
  constexpr int half = (length - 1) / 2;
  const C first = a[0];
  C sum[half], difference[half];
  for (int j = 0; j < half; ++j) {
    sum[j] = a[j + 1] + a[length - 1 - j];
    difference[j] = a[j + 1] - a[length - 1 - j];
    a[0] = a[0] + sum[j];
  }
  const R* w = ordered_roots<length, R>.data();
  for (int group = 0; group * side_by_side < half; ++group) {
    C even[side_by_side], odd[side_by_side];
#pragma clang loop unroll(full)
    for (int i = 0; i < side_by_side; ++i, w += 2) {
      even[i] = first + sum[0] * w[0];
      odd[i] = difference[0] * w[1];
    }
#pragma clang loop unroll(disable)
    for (int j = 1; j < half; ++j) {
#pragma clang loop unroll(full)
      for (int i = 0; i < side_by_side; ++i, w += 2) {
        even[i] = even[i] + sum[j] * w[0];
        odd[i] = odd[i] + difference[j] * w[1];
      }
    }
    const int k = first_of_group<length>(group);
#pragma clang loop unroll(full)
    for (int i = 0; i < side_by_side; ++i) {
      odd[i] = times_minus_i(odd[i]);
      a[k + i] = even[i] + odd[i];
      a[length - k - i] = even[i] - odd[i];
    }
  }
}

template <int length, class C>
NUQ_INLINE_IN_CLONES void butterfly(C* a) {
  if constexpr (length == 2)
    butterfly2(a[0], a[1]);
  else if constexpr (length == 4)
    butterfly4(a[0], a[1], a[2], a[3]);
  else if constexpr (length == 8)
    butterfly8(a);
  else if constexpr (length > longest_unrolled)
    butterfly_long<length>(a);
  else
    butterfly_odd<length>(a);
}

}  // namespace nuq::fft
