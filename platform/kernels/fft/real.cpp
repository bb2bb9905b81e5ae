#include <algorithm>
#include <cstdlib>

#include "blas/round_up.hpp"
#include "platform/kernels/fft/chirps.hpp"
#include "platform/kernels/fft/long_factors.hpp"
#include "platform/kernels/fft/short_lines.hpp"
#include "platform/kernels/fft/steps.hpp"
#include "platform/kernels/fft/sums.hpp"

// Real lines. Of an even length: neighbouring reals are the parts of half as many complex elements, and one more pass takes
// their frequencies apart. Of an odd one: the reals are both parts of complex elements, x (1 + i).
namespace nuq::fft {
namespace {

template <class R>
place<R> moved(place<R> p, index_t line) {
  p.at += line * p.line;
  return p;
}
template <class R>
half_spectrum<R> moved(half_spectrum<R> p, index_t line) {
  const index_t distance = line * p.at.line;
  return {p.zero + distance, p.last + distance, p.end_im, moved(p.at, line)};
}

template <class R>
place<R> parts_of(const real_place<R>& p, bool even) {
  return even ? place<R>{p.at, 2 * p.step, p.step, p.line} : place<R>{p.at, p.step, 0, p.line};
}

template <class R>
void store_end(R* at, index_t end_im, R value) {
  at[0] = value;
  if (end_im != 0) at[end_im] = 0;
}

// One line, or several in vectors: `lane` tells the lines of the latter apart.
template <class R>
R real_at(const cvec<R>& v, int lane) {
  return v.re[lane];
}
template <class R>
R imag_at(const cvec<R>& v, int lane) {
  return v.im[lane];
}
template <class R>
R real_at(const std::complex<R>& v, int) {
  return v.real();
}
template <class R>
R imag_at(const std::complex<R>& v, int) {
  return v.imag();
}

// Of complex elements that follow each other.
template <class R>
bool is_array(const place<R>& p) {
  return p.step == 2 && p.im == 1;
}

template <class R>
void store(const cvec<R>* x, const place<R>& to, index_t length, int lines, R scale) {
  store_lines(x, to, length, lines, scale);
}
template <class R>
void store(const std::complex<R>* x, const place<R>& to, index_t length, int, R scale) {
  if (is_array(to)) {  // a loop for the compiler's vectors
    const R* const parts = reinterpret_cast<const R*>(x);
    if (parts == to.at && scale == 1) return;
    for (index_t i = 0; i < 2 * length; ++i) to.at[i] = parts[i] * scale;
    return;
  }
  for (index_t i = 0; i < length; ++i) {
    R* const element = to.at + i * to.step;
    element[0] = x[i].real() * scale;
    element[to.im] = x[i].imag() * scale;
  }
}
template <class R>
void load(const place<R>& from, index_t length, std::complex<R>* x) {
  if (is_array(from)) {
    std::copy_n(from.at, 2 * length, reinterpret_cast<R*>(x));
    return;
  }
  for (index_t i = 0; i < length; ++i) {
    const R* const element = from.at + i * from.step;
    x[i] = {element[0], element[from.im]};
  }
}

template <class R>
void split(const line_plan<R>& plan, cvec<R>* x) {
  split_frequencies(x, plan.combining.data(), plan.length);
}
template <class R>
void split(const line_plan<R>& plan, std::complex<R>* x) {
  for_combining_factors(plan, [&](index_t k, index_t count, const std::complex<R>* factors) {
    split_frequencies(x, plan.length, k, factors, count);
  });
}
using fft::split_odd_frequencies;  // those of vectors
template <class R>
void split_odd_frequencies(std::complex<R>* x, index_t length) {
  for (index_t k = 1; 2 * k < length; ++k) x[k] *= std::complex<R>(1, -1);
}

// x: the transform of the complex elements.
template <class R, class V>
void store_half(const line_plan<R>& plan, index_t length, V* x, const half_spectrum<R>& to, int lines, R scale) {
  const index_t inner = (length - 1) / 2;
  const bool even = length % 2 == 0;
  for (int l = 0; l < lines; ++l) {
    const R re = real_at(x[0], l), im = imag_at(x[0], l);
    store_end(to.zero + l * to.at.line, to.end_im, (even ? re + im : re) * scale);
    if (even) store_end(to.last + l * to.at.line, to.end_im, (re - im) * scale);
  }
  even ? split(plan, x) : split_odd_frequencies(x, length);
  store(x + 1, to.at, inner, lines, scale / 2);
}

// Leaves elements whose backward transform is the reals, or of an odd length, has half of each as its real part: then the
// frequencies that mirror others count as 0. Those of several lines have exchanged parts.
template <class R>
void load_half(const line_plan<R>& plan, index_t length, const half_spectrum<R>& from, int lines, cvec<R>* x) {
  const bool even = length % 2 == 0;
  // Mostly the others fill whole blocks with the first one, where it stands before them.
  const int in_front = from.at.at - from.zero == from.at.step;
  const index_t count = (length + 1) / 2;
  const place<R> others{from.at.at - in_front * from.at.step, from.at.step, from.at.im, from.at.line};
  load_lines(even ? others : exchanged(others), count - 1 + in_front, lines, x + 1 - in_front);
  const bool has_pair = in_front && from.last == from.zero + from.at.im;  // then the highest came along as well
  if (even ? !has_pair : !in_front) load_lines({from.zero, 0, even ? from.last - from.zero : 0, from.at.line}, 1, lines, x);
  if (even) return join_frequencies(x, plan.combining.data(), plan.length);
  x[0] = {{}, x[0].im / 2};
  std::fill(x + count, x + length, cvec<R>{});
}
template <class R>
void load_half(const line_plan<R>& plan, index_t length, const half_spectrum<R>& from, std::complex<R>* x) {
  const R zero = from.zero[0];
  if (length % 2 != 0) {
    x[0] = zero / 2;
    load(from.at, (length - 1) / 2, x + 1);
    std::fill(x + (length + 1) / 2, x + length, std::complex<R>{});
    return;
  }
  const R last = from.last[0];
  // Frequencies that follow each other are read where they stand, unless the elements go to another place among them.
  const auto* source = reinterpret_cast<const std::complex<R>*>(from.at.at) - 1;
  const index_t distance = from.at.at - 2 - reinterpret_cast<const R*>(x);
  if (!is_array(from.at) || (distance != 0 && std::abs(distance) <= length)) {
    load(from.at, length / 2 - 1, x + 1);
    source = x;
  }
  x[0] = {zero + last, zero - last};
  for_combining_factors(plan, [&](index_t k, index_t count, const std::complex<R>* factors) {
    join_frequencies(source, x, plan.length, k, factors, count);
  });
}

template <class R>
cvec<R>* all_passes(const line_plan<R>& plan, cvec<R>* x) {
  const int count = static_cast<int>(plan.passes.size());
  return run_passes(plan.passes.data(), count, 0, count, x, x + plan.length);
}

// A line by itself, or a group whose length has a large prime factor, stands in a complex array between its two steps.
template <class R>
bool needs_array(const line_plan<R>& plan, const place<R>& from, index_t lines) {
  return plan.convolution || go_alone(plan, from, lines);
}

template <class R>
cvec<R>* behind(std::complex<R>* array, index_t length) {
  return reinterpret_cast<cvec<R>*>(array) + quotient_up<index_t>(length + 1, width<R>);
}

// Of complex elements from the first frequency to the highest.
template <class R>
bool is_array(const half_spectrum<R>& p) {
  return is_array(p.at) && p.at.at == p.zero + 2 && p.end_im == 1;
}

// The first frequency as an element before the others, if it stands like one.
template <class R>
bool has_first_element(const half_spectrum<R>& p) {
  return p.end_im == p.at.im && p.at.at == p.zero + p.at.step;
}

// One line whose convolution has the frequencies of reals only, at one end. They stand in their places already, or go through
// an array.
template <class R>
void long_reals_forward(const line_plan<R>& plan, const real_place<R>& from, const half_spectrum<R>& to, R scale,
                        std::complex<R>* own) {
  const place<R> reals{from.at, from.step, 0, 0};
  if (has_first_element(to)) {
    transform_long_chirp(plan, reals, {to.zero, to.at.step, to.at.im, 0}, scale, behind(own, 0));
    to.zero[to.end_im] = 0;
    return;
  }
  transform_long_chirp(plan, reals, complex_place<R>(own, 1, 0), scale, behind(own, plan.half));
  store_end(to.zero, to.end_im, own[0].real());
  store(own + 1, to.at, plan.half - 1, 1, R(1));
}
template <class R>
void long_reals_backward(const line_plan<R>& plan, const half_spectrum<R>& from, const real_place<R>& to, R scale,
                         std::complex<R>* own) {
  const place<R> reals = exchanged(place<R>{to.at, to.step, 0, 0});
  if (has_first_element(from))
    return transform_long_chirp(plan, exchanged(place<R>{from.zero, from.at.step, from.at.im, 0}), reals, 2 * scale,
                                behind(own, 0));
  own[0] = from.zero[0];
  load(from.at, plan.half - 1, own + 1);
  transform_long_chirp(plan, exchanged(complex_place<R>(own, 1, 0)), reals, 2 * scale, behind(own, plan.half));
}

// A line that stands in other threads' caches is on its way while the one before is transformed: of 512 x 512 elements that
// saves a twelfth of the time on eight threads. One thread alone loses by it.
template <class R>
void fetch_line(const R* line, index_t length) {
  constexpr index_t cache_line = 64 / sizeof(R), longest = 16384 / sizeof(R);
  if (length > longest) return;
  for (index_t i = 0; i <= length; i += cache_line) __builtin_prefetch(line + i, 1);
}

}  // namespace

template <class R>
void real_forward(const line_plan<R>& plan, index_t length, real_place<R> from, const half_spectrum<R>& to, index_t lines,
                  R scale, void* work) {
  if (go_by_sums(length, lines) && from.step == 1 && is_array(to))
    return sum_reals(plan.sums.data(), length, from.at, from.line, to.zero, to.at.line, lines, false, scale);
  if (go_directly(length, lines) && from.step == 1 && is_array(to))
    return transform_direct_reals(static_cast<int>(length), from.at, from.line, to.zero, to.at.line, lines, false, scale);
  if (go_as_columns(length, lines, from.at == to.zero) && from.line == 1 && to.at.line == 2 && to.at.im == 1 &&
      has_first_element(to))
    return transform_direct_columns(static_cast<int>(length), from.at, from.step, to.zero, to.at.step, lines, false, scale);
  const place<R> parts = parts_of(from, length % 2 == 0);
  for (index_t line = 0; line < lines;) {
    const half_spectrum<R> target = moved(to, line);
    if (needs_array(plan, parts, lines - line)) {
      auto* const own = static_cast<std::complex<R>*>(work);
      if (plan.half > 0) {
        long_reals_forward(plan, {from.at + line * from.line, from.step, 0}, target, scale, own);
        ++line;
        continue;
      }
      // The array may stand where its frequencies will.
      const bool has_room = length % 2 == 0 && is_array(target.at) && target.at.at == target.zero + 2;
      auto* const array = has_room ? reinterpret_cast<std::complex<R>*>(target.zero) : own;
      transform_lines(plan, moved(parts, line), complex_place<R>(array, 1, 0), 1, false, scale / 2, behind(own, plan.length));
      store_half(plan, length, array, target, 1, R(2));
      ++line;
      continue;
    }
    const int together = static_cast<int>(std::min<index_t>(width<R>, lines - line));
    auto* const x = static_cast<cvec<R>*>(work);
    load_lines(moved(parts, line), plan.length, together, x);
    store_half(plan, length, all_passes(plan, x), target, together, scale);
    line += together;
  }
}

template <class R>
void real_backward(const line_plan<R>& plan, index_t length, const half_spectrum<R>& from, real_place<R> to, index_t lines,
                   R scale, void* work, bool from_other_threads) {
  // Backward the sums take longer than whole groups of lines whose length has small factors only.
  const bool fill_groups = lines >= 16 && !has_large_prime(length);
  if (!fill_groups && go_by_sums(length, lines) && to.step == 1 && is_array(from))
    return sum_reals(plan.sums.data(), length, from.zero, from.at.line, to.at, to.line, lines, true, scale);
  if (go_directly(length, lines) && to.step == 1 && is_array(from))
    return transform_direct_reals(static_cast<int>(length), from.zero, from.at.line, to.at, to.line, lines, true, scale);
  if (go_as_columns(length, lines, from.zero == to.at) && to.line == 1 && from.at.line == 2 && from.at.im == 1 &&
      has_first_element(from))
    return transform_direct_columns(static_cast<int>(length), from.zero, from.at.step, to.at, to.step, lines, true, scale);
  const place<R> parts = parts_of(to, length % 2 == 0);
  for (index_t line = 0; line < lines;) {
    const half_spectrum<R> source = moved(from, line);
    if (needs_array(plan, parts, lines - line)) {
      auto* const own = static_cast<std::complex<R>*>(work);
      if (plan.half > 0) {
        long_reals_backward(plan, source, {to.at + line * to.line, to.step, 0}, scale, own);
        ++line;
        continue;
      }
      // A short line's elements had better stay in the cache, unless the frequencies stand in their place.
      constexpr index_t longest_cached = 1 << 16;
      R* const target = to.at + line * to.line;
      const bool has_room = length % 2 == 0 && to.step == 1 && is_array(source.at);
      const bool is_first_touch = source.zero != target && length <= longest_cached;
      auto* const array = has_room && !is_first_touch ? reinterpret_cast<std::complex<R>*>(target) : own;
      load_half(plan, length, source, array);
      if (from_other_threads && to.step == 1 && line + 1 < lines) fetch_line(target + to.line, length);
      const place<R> all = complex_place<R>(array, 1, 0);
      if (length % 2 == 0) {
        transform_lines(plan, all, moved(parts, line), 1, true, scale, behind(own, plan.length));
      } else {
        transform_lines(plan, all, all, 1, true, 2 * scale, behind(array, plan.length));
        for (index_t i = 0; i < length; ++i) to.at[line * to.line + i * to.step] = array[i].real();
      }
      ++line;
      continue;
    }
    const int together = static_cast<int>(std::min<index_t>(width<R>, lines - line));
    auto* const x = static_cast<cvec<R>*>(work);
    load_half(plan, length, source, together, x);
    // Of an odd line's elements the parts are stored in the same place, the real one last.
    store_lines(all_passes(plan, x), exchanged(moved(parts, line)), plan.length, together, length % 2 == 0 ? scale : 2 * scale);
    line += together;
  }
}

#define NUQ_REAL_LINES(R)                                                                                              \
  template void real_forward(const line_plan<R>&, index_t, real_place<R>, const half_spectrum<R>&, index_t, R, void*); \
  template void real_backward(const line_plan<R>&, index_t, const half_spectrum<R>&, real_place<R>, index_t, R, void*, bool);
NUQ_FOR_EACH_REAL(NUQ_REAL_LINES)

}  // namespace nuq::fft
