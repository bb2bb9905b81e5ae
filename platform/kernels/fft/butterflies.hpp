#pragma once

#include "platform/kernels/fft/vectors.hpp"

// Transforms of 2 to 13 elements, in registers: a(k) := sum of a(j) exp(-2 pi i j k / length).
namespace nuq::fft {

// cos and sin of 2 pi j / length for j = 1 ... (length - 1) / 2.
struct root {
  double cos, sin;
};
template <int length>
inline constexpr root roots_of[1] = {};
template <>
inline constexpr root roots_of<3>[] = {{-0.5, 0.8660254037844386}};
template <>
inline constexpr root roots_of<5>[] = {{0.30901699437494745, 0.9510565162951535}, {-0.8090169943749475, 0.5877852522924731}};
template <>
inline constexpr root roots_of<7>[] = {{0.6234898018587335, 0.7818314824680298},
                                       {-0.2225209339563144, 0.9749279121818236},
                                       {-0.9009688679024191, 0.4338837391175581}};
template <>
inline constexpr root roots_of<11>[] = {{0.8412535328311812, 0.5406408174555976},
                                        {0.41541501300188644, 0.9096319953545183},
                                        {-0.14231483827328514, 0.9898214418809327},
                                        {-0.6548607339452851, 0.7557495743542583},
                                        {-0.9594929736144974, 0.28173255684142967}};
template <>
inline constexpr root roots_of<13>[] = {{0.8854560256532099, 0.46472317204376856}, {0.5680647467311558, 0.8229838658936564},
                                        {0.12053668025532305, 0.992708874098054},  {-0.3546048870425356, 0.9350162426854148},
                                        {-0.7485107481711011, 0.6631226582407952}, {-0.970941817426052, 0.23931566428755777}};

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
  a[3] = C{a[3].re + a[3].im, a[3].im - a[3].re} * half_root;
  a[5] = times_minus_i(a[5]);
  a[7] = C{a[7].im - a[7].re, -(a[7].re + a[7].im)} * half_root;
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
    C even = a[0], odd{};
#pragma clang loop unroll(full)
    for (int j = 1; j <= half; ++j) {
      const int angle = j * k % length;
      const root w = angle <= half ? roots_of<length>[angle - 1] : roots_of<length>[length - angle - 1];
      even = even + sum[j - 1] * R(w.cos);
      odd = odd + difference[j - 1] * R(angle <= half ? w.sin : -w.sin);
    }
    odd = times_minus_i(odd);
    a[k] = even + odd;
    a[length - k] = even - odd;
  }
  a[0] = whole;
}

template <int length, class C>
NUQ_INLINE_IN_CLONES void butterfly(C* a) {
  if constexpr (length == 2)
    butterfly2(a[0], a[1]);
  else if constexpr (length == 4)
    butterfly4(a[0], a[1], a[2], a[3]);
  else if constexpr (length == 8)
    butterfly8(a);
  else
    butterfly_odd<length>(a);
}

}  // namespace nuq::fft
