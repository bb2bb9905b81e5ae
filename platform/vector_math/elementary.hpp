#pragma once

#include <limits>

#include "platform/kernels/vectors.hpp"

// Elementary functions of a vector of numbers: what leads to numbers of the size of 1 and back is nearly exact, between them
// stands a series whose coefficients are reciprocal factorials. They hold up to the sizes named here.
namespace nuq::vector_math {

using vectors::cvec;
using vectors::vec;

template <class R>
struct format;
template <>
struct format<double> {
  typedef std::int64_t bits __attribute__((vector_size(vectors::vector_bytes)));
  static constexpr int digits = 52, bias = 1023;
  static constexpr double ln2_high = 0x1.62e42feep-1, ln2_low = 0x1.a39ef35793c76p-33;
  static constexpr double largest_angle = 1 << 26;
  static constexpr double largest_power = 708;  // beyond it e^x or e^-x isn't a normal number
  // Terms of the series, by which their error is far below that of the last digit.
  static constexpr int last_of_exponential = 13, last_of_sine = 17;
};
template <>
struct format<float> {
  typedef std::int32_t bits __attribute__((vector_size(vectors::vector_bytes)));
  static constexpr int digits = 23, bias = 127;
  static constexpr float ln2_high = 0x1.62e4p-1f, ln2_low = 0x1.7f7d1cp-20f;
  static constexpr float largest_angle = 1 << 20, largest_power = 87;
  static constexpr int last_of_exponential = 7, last_of_sine = 11;
};
template <class R>
using bits = typename format<R>::bits;
template <class R>
inline constexpr bool is_single = sizeof(R) == 4;

// Added to a number, it leaves the nearest integer in the last bits.
template <class R>
inline constexpr R rounding = R(1.5) * static_cast<R>(std::int64_t{1} << format<R>::digits);

constexpr double reciprocal_factorial(int n) { return n < 2 ? 1 : reciprocal_factorial(n - 1) / n; }

// 1 / first! + x / (first + step)! + ... up to `last`; with steps of 2 the signs alternate.
template <int first, int step, int last, class V>
NUQ_INLINE_IN_CLONES V series(V x) {
  constexpr auto coefficient = static_cast<std::remove_cvref_t<decltype(x[0])>>(reciprocal_factorial(first));
  if constexpr (first == last)
    return V{} + coefficient;
  else if constexpr (step == 1)
    return coefficient + series<first + step, step, last>(x) * x;
  else
    return coefficient - series<first + step, step, last>(x) * x;
}

// e^x = scale (1 + rest), with a power of 2 as scale.
template <class R>
struct exponential {
  vec<R> scale, rest;

  NUQ_INLINE_IN_CLONES static exponential of(vec<R> x) {
    using own = format<R>;
    constexpr R log2_e = static_cast<R>(0x1.71547652b82fep0);
    const vec<R> rounded = x * log2_e + rounding<R>, power = rounded - rounding<R>;
    const vec<R> high = x - power * own::ln2_high, r = high - power * own::ln2_low, lost = high - r - power * own::ln2_low;
    const bits<R> exponent = reinterpret_cast<bits<R>>(rounded) + own::bias;
    return {reinterpret_cast<vec<R>>(exponent << own::digits), r + (r * r * series<2, 1, own::last_of_exponential>(r) + lost)};
  }
  NUQ_INLINE_IN_CLONES vec<R> value() const { return (1 + rest) * scale; }
  NUQ_INLINE_IN_CLONES vec<R> times(vec<R> x) const {
    const vec<R> scaled = x * scale;  // first, since a tiny x has few digits
    return scaled == 0 ? scaled : scaled + scaled * rest;
  }
};

template <class R>
struct sine_and_cosine {
  vec<R> sine, cosine;
};

// sinh x and cosh x, from e^|x|. What this is above 1 keeps all digits of a small x.
template <class R>
NUQ_INLINE_IN_CLONES sine_and_cosine<R> hyperbolic_of(vec<R> x) {
  const auto e = exponential<R>::of(__builtin_elementwise_abs(x));
  const vec<R> above_1 = e.scale - 1 + e.scale * e.rest, whole = e.value(), inverse = 1 / whole;
  return {__builtin_elementwise_copysign((above_1 + above_1 * inverse) / 2, x), (whole + inverse) / 2};
}

// x = quarter turns + rest + lost, where |rest| is an eighth of a turn at most.
template <class R>
struct angle {
  vec<R> rest, lost;
  bits<R> quarters;
};
inline constexpr double quarters_in_1 = 0x1.45f306dc9c883p-1;
// Products with the first three parts, of 27 bits each, are exact up to the largest angle.
inline constexpr double quarter[] = {0x1.921fb54p0, 0x1.10b462p-30, -0x1.cb3b398p-55, -0x1.d747f23e32ed7p-83};

NUQ_INLINE_IN_CLONES angle<double> split_angle(vec<double> x) {
  const vec<double> rounded = x * quarters_in_1 + rounding<double>, quarters = rounded - rounding<double>;
  const vec<double> near = x - quarters * quarter[0] - quarters * quarter[1];  // exact, too: a multiple of 2^-53 below 1
  const vec<double> third = quarters * quarter[2], rest = near - third;
  return {rest, near - rest - third - quarters * quarter[3], reinterpret_cast<bits<double>>(rounded)};
}
template <std::size_t... i>
NUQ_INLINE_IN_CLONES angle<float> split_angle(vec<float> x, std::index_sequence<i...>) {
  const vec<float> rounded = x * static_cast<float>(quarters_in_1) + rounding<float>, quarters = rounded - rounding<float>;
  const auto wide = [](vec<float> v, int half) __attribute__((always_inline)) {
    return half == 0 ? __builtin_convertvector(__builtin_shufflevector(v, v, i...), vec<double>)
                     : __builtin_convertvector(__builtin_shufflevector(v, v, (i + sizeof...(i))...), vec<double>);
  };
  typedef float half_vector __attribute__((vector_size(vectors::vector_bytes / 2)));
  half_vector rest[2], lost[2];
#pragma clang loop unroll(full)
  for (int half = 0; half < 2; ++half) {
    const vec<double> turns = wide(quarters, half), r = wide(x, half) - turns * quarter[0] - turns * (quarter[1] + quarter[2]);
    rest[half] = __builtin_convertvector(r, half_vector);
    lost[half] = __builtin_convertvector(r - __builtin_convertvector(rest[half], vec<double>), half_vector);
  }
  return {__builtin_shufflevector(rest[0], rest[1], i..., (i + sizeof...(i))...),
          __builtin_shufflevector(lost[0], lost[1], i..., (i + sizeof...(i))...), reinterpret_cast<bits<float>>(rounded)};
}
NUQ_INLINE_IN_CLONES angle<float> split_angle(vec<float> x) { return split_angle(x, std::make_index_sequence<8>()); }

// A product with a single sine needs what the angle has lost; the sine itself is wrong by 1.5 units of its last digit at most.
template <class R, bool with_lost = true>
NUQ_INLINE_IN_CLONES sine_and_cosine<R> turn_by(vec<R> x) {
  constexpr int last = format<R>::last_of_sine;
  const angle<R> a = split_angle(x);
  // Smaller squares change nothing, but lead to products that are no normal numbers, which take processors many times as long.
  constexpr R least = is_single<R> ? R(0x1p-30) : R(0x1p-60);
  const vec<R> r = a.rest, square = __builtin_elementwise_max(r * r, vec<R>{} + least), half = square / 2, rest = 1 - half;
  const vec<R> of_sine = r * square * series<3, 2, last>(square), of_cosine = square * square * series<4, 2, last - 1>(square);
  const vec<R> sine = r + (with_lost ? a.lost * rest - of_sine : -of_sine);
  const vec<R> cosine = rest + ((1 - rest - half) + (with_lost ? of_cosine - r * a.lost : of_cosine));

  const bits<R> is_odd = (a.quarters & 1) != 0;
  const auto negated = [](vec<R> value, bits<R> if_second_bit) __attribute__((always_inline)) {
    constexpr int to_sign = sizeof(R) * 8 - 2;
    return reinterpret_cast<vec<R>>(reinterpret_cast<bits<R>>(value) ^ ((if_second_bit & 2) << to_sign));
  };
  return {x == 0 ? x : negated(is_odd ? cosine : sine, a.quarters), negated(is_odd ? sine : cosine, a.quarters + 1)};
}

template <class R>
struct squares {
  vec<R> larger, smaller, square, sum;

  NUQ_INLINE_IN_CLONES static squares of(const cvec<R>& x) {
    const vec<R> re = __builtin_elementwise_abs(x.re), im = __builtin_elementwise_abs(x.im);
    const vec<R> larger = re > im ? re : im, smaller = re > im ? im : re, square = larger * larger;
    return {larger, smaller, square, square + smaller * smaller};
  }
};
// The absolute value. What the sum of squares and its root have lost is added to the root by a step of Newton's method. That
// may be off by an eighth, and so may a reciprocal that is a difference of exponents.
template <class R>
NUQ_INLINE_IN_CLONES vec<R> length_of(const squares<R>& x) {
  const vec<R> root = __builtin_elementwise_sqrt(x.sum);
  const vec<R> lost = x.larger * x.larger - x.square + (x.square - x.sum + x.smaller * x.smaller);
  const vec<R> rest = x.sum - root * root + lost;
  const bits<R> exponents = (bits<R>{} + 2 * format<R>::bias - 1) << format<R>::digits;
  return root + rest * reinterpret_cast<vec<R>>(exponents - reinterpret_cast<bits<R>>(root));
}

}  // namespace nuq::vector_math
