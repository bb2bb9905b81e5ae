#include "platform/kernels/fft/steps.hpp"

#include <algorithm>

#include "platform/kernels/fft/butterflies.hpp"

namespace nuq::fft {
namespace {

template <class R>
NUQ_INLINE_IN_CLONES void load_all(const place<R>& p, index_t length, int lines, cvec<R>* x) {
  constexpr int w = width<R>, together = w / 2;
  index_t i = 0;
  if (lines == width<R> && p.line == 2 && are_pairs(p)) {
    const R* const first = start_of_pairs(p);
    if (p.im > 0) {
      for (; i < length; ++i) x[i] = load_pairs(first + i * p.step);
    } else {
      for (; i < length; ++i) x[i] = exchanged_parts(load_pairs(first + i * p.step));
    }
  } else if (lines == w && p.line == 1) {
    for (; i < length; ++i) x[i] = {load(p.at + i * p.step), load(p.at + i * p.step + p.im)};
  } else if (lines == w && p.step == 2 && are_pairs(p)) {
    const R* const first = start_of_pairs(p);
    for (; i + together <= length; i += together) {
      vec<R> rows[w];
#pragma clang loop unroll(full)
      for (int l = 0; l < w; ++l) rows[l] = load(first + l * p.line + 2 * i);
      transpose<R>(rows);
#pragma clang loop unroll(full)
      for (int e = 0; e < together; ++e) {
        x[i + e] = p.im > 0 ? cvec<R>{rows[2 * e], rows[2 * e + 1]} : cvec<R>{rows[2 * e + 1], rows[2 * e]};
      }
    }
  }
  for (; i < length; ++i) {
    cvec<R> v{};
    for (int l = 0; l < lines; ++l) {
      const R* const element = p.at + i * p.step + l * p.line;
      v.re[l] = element[0];
      v.im[l] = element[p.im];
    }
    x[i] = v;
  }
}

template <class R>
NUQ_INLINE_IN_CLONES void store_all(const cvec<R>* x, const place<R>& p, index_t length, int lines, R scale) {
  constexpr int w = width<R>, together = w / 2;
  index_t i = 0;
  if (lines == width<R> && p.line == 2 && are_pairs(p)) {
    R* const first = start_of_pairs(p);
    if (p.im > 0) {
      for (; i < length; ++i) store_pairs(first + i * p.step, x[i] * scale);
    } else {
      for (; i < length; ++i) store_pairs(first + i * p.step, exchanged_parts(x[i] * scale));
    }
  } else if (lines == w && p.line == 1) {
    for (; i < length; ++i) {
      store(p.at + i * p.step, x[i].re * scale);
      store(p.at + i * p.step + p.im, x[i].im * scale);
    }
  } else if (lines == w && p.step == 2 && are_pairs(p)) {
    R* const first = start_of_pairs(p);
    for (; i + together <= length; i += together) {
      vec<R> rows[w];
#pragma clang loop unroll(full)
      for (int e = 0; e < together; ++e) {
        const cvec<R> v = x[i + e] * scale;
        rows[2 * e] = p.im > 0 ? v.re : v.im;
        rows[2 * e + 1] = p.im > 0 ? v.im : v.re;
      }
      transpose<R>(rows);
#pragma clang loop unroll(full)
      for (int l = 0; l < w; ++l) store(first + l * p.line + 2 * i, rows[l]);
    }
  }
  for (; i < length; ++i) {
    const cvec<R> v = x[i] * scale;
    for (int l = 0; l < lines; ++l) {
      R* const element = p.at + i * p.step + l * p.line;
      element[0] = v.re[l];
      element[p.im] = v.im[l];
    }
  }
}

// The ends of a pass: a buffer, or columns of complex elements with their parts in place or exchanged.
template <class C>
struct from_buffer {
  const C* x;
  NUQ_INLINE_IN_CLONES C operator()(index_t i) const { return x[i]; }
};
template <class C>
struct to_buffer {
  C* x;
  NUQ_INLINE_IN_CLONES void operator()(index_t i, C v) const { x[i] = v; }
};
template <class R, bool exchange>
struct from_columns {
  const R* first;
  index_t step;
  NUQ_INLINE_IN_CLONES cvec<R> operator()(index_t i) const {
    const cvec<R> v = load_pairs(first + i * step);
    return exchange ? exchanged_parts(v) : v;
  }
};
template <class R, bool exchange>
struct to_columns {
  R* first;
  index_t step;
  R scale;
  NUQ_INLINE_IN_CLONES void operator()(index_t i, cvec<R> v) const {
    store_pairs(first + i * step, (exchange ? exchanged_parts(v) : v) * scale);
  }
};

template <int radix, bool is_last, class R, class Get, class Put>
NUQ_INLINE_IN_CLONES void pass(const pass_plan<R>& p, const Get& get, const Put& put) {
  const std::complex<R>* factors = p.factors;
  const index_t places = is_last ? 1 : p.m;
  for (index_t i = 0; i < places; ++i, factors += radix - 1) {
    for (index_t q = 0; q < p.s; ++q) {
      decltype(get(0)) a[radix];
#pragma clang loop unroll(full)
      for (int j = 0; j < radix; ++j) a[j] = get(q + p.s * (i + places * j));
      butterfly<radix>(a);
      put(q + p.s * radix * i, a[0]);
#pragma clang loop unroll(full)
      for (int k = 1; k < radix; ++k) put(q + p.s * (radix * i + k), is_last ? a[k] : a[k] * factors[k - 1]);
    }
  }
}

template <bool is_last, class R, class Get, class Put>
NUQ_INLINE_IN_CLONES void any_pass(const pass_plan<R>& p, const Get& get, const Put& put) {
  with_constant(p.radix, radices(), [&](auto radix) __attribute__((always_inline)) { pass<radix, is_last>(p, get, put); });
}

template <class R>
NUQ_INLINE_IN_CLONES cvec<R>* all_passes(const pass_plan<R>* passes, int count, int first, int end, cvec<R>* x, cvec<R>* y) {
  for (int i = first; i < end; ++i) {
    const from_buffer<cvec<R>> get{x};
    const to_buffer<cvec<R>> put{y};
    i + 1 < count ? any_pass<false>(passes[i], get, put) : any_pass<true>(passes[i], get, put);
    cvec<R>* const before = x;
    x = y;
    y = before;
  }
  return x;
}

template <bool exchange, class R>
NUQ_INLINE_IN_CLONES void pass_from_columns(const pass_plan<R>& p, const place<R>& from, cvec<R>* x) {
  const from_columns<R, exchange> get{start_of_pairs(from), from.step};
  p.radix == 8 ? pass<8, false>(p, get, to_buffer<cvec<R>>{x}) : pass<4, false>(p, get, to_buffer<cvec<R>>{x});
}
template <bool exchange, class R>
NUQ_INLINE_IN_CLONES void pass_to_columns(const pass_plan<R>& p, const cvec<R>* x, const place<R>& to, R scale) {
  const to_columns<R, exchange> put{start_of_pairs(to), to.step, scale};
  p.radix == 8 ? pass<8, true>(p, from_buffer<cvec<R>>{x}, put) : pass<4, true>(p, from_buffer<cvec<R>>{x}, put);
}

template <class R>
NUQ_INLINE_IN_CLONES void turn(const cvec<R>* columns, const cvec<R>* factors, index_t rows, int lines, cvec<R>* to,
                               index_t distance) {
  constexpr int w = width<R>;
  for (index_t first = 0; first < rows; first += w, to += distance) {
    vec<R> re[w], im[w];
#pragma clang loop unroll(full)
    for (int i = 0; i < w; ++i) {
      const cvec<R> v = first + i < rows ? columns[first + i] * factors[first + i] : cvec<R>{};
      re[i] = v.re;
      im[i] = v.im;
    }
    transpose<R>(re);
    transpose<R>(im);
    if (lines == w) {
#pragma clang loop unroll(full)
      for (int l = 0; l < w; ++l) to[l] = {re[l], im[l]};
    } else {
      for (int l = 0; l < lines; ++l) to[l] = {re[l], im[l]};
    }
  }
}

template <class R>
NUQ_INLINE_IN_CLONES void turn_one(const cvec<R>* column, const R* factors, index_t rows, cvec<R>* to, index_t distance) {
  constexpr index_t w = width<R>;
  for (index_t i = 0; i < rows; ++i, factors += 2 * w) to[i * distance] = column[i] * std::complex<R>(factors[0], factors[w]);
}

// The steps lack their 1, so that c·(1 + step) is rounded once only.
template <class R>
NUQ_INLINE_IN_CLONES void turn_all_steps(const root_parts<R>* firsts, const cvec<R>* steps, index_t count, cvec<R>* factors) {
  for (index_t i = 0; i < count; ++i) {
    const std::complex<R> first = firsts[i].rounded, rest = firsts[i].rest;
    const cvec<R> step = steps[i];
    factors[i] = {first.real() + (rest.real() + step.re * first.real() - step.im * first.imag()),
                  first.imag() + (rest.imag() + step.re * first.imag() + step.im * first.real())};
  }
}

template <class R>
NUQ_INLINE_IN_CLONES void multiply_all(cvec<R>* x, const std::complex<R>* factors, index_t length, bool before, bool after) {
  for (index_t i = 0; i < length; ++i) {
    const cvec<R> v = (before ? exchanged_parts(x[i]) : x[i]) * factors[i];
    x[i] = after ? exchanged_parts(v) : v;
  }
}

template <class R>
NUQ_INLINE_IN_CLONES void multiply_line(R* x, const R* factors, index_t length) {
  constexpr index_t w = width<R>;
  index_t i = 0;
  for (; i + w <= length; i += w) store_pairs(x + 2 * i, load_pairs(x + 2 * i) * load_pairs(factors + 2 * i));
  for (; i < length; ++i) {
    const cvec<R, R> product = cvec<R, R>{x[2 * i], x[2 * i + 1]} * cvec<R, R>{factors[2 * i], factors[2 * i + 1]};
    x[2 * i] = product.re;
    x[2 * i + 1] = product.im;
  }
}

template <class R>
NUQ_INLINE_IN_CLONES void multiply_lanes(cvec<R>* x, const cvec<R>* factors, index_t length, int skipped) {
  if (skipped == 0) {
    for (index_t i = 0; i < length; ++i) x[i] = x[i] * factors[i];
    return;
  }
  for (index_t i = 0; i < length; ++i) {
    cvec<R> own{};
    for (int lane = skipped; lane < width<R>; ++lane) {
      own.re[lane - skipped] = factors[i].re[lane];
      own.im[lane - skipped] = factors[i].im[lane];
    }
    x[i] = x[i] * own;
  }
}

// Even reals have the frequencies a + b, odd ones c (a - b), where b is the conjugate of the mirrored element.
template <class V, class F>
NUQ_INLINE_IN_CLONES void split_two(V& a, V& b, F factor) {
  const V mirrored = conj(b), even = a + mirrored, odd = times_minus_i(a - mirrored) * factor;
  a = even + odd;
  b = conj(even - odd);
}
template <class V, class F>
NUQ_INLINE_IN_CLONES void join_two(V& a, V& b, F conjugated_factor) {
  const V mirrored = conj(b), even = a + mirrored, odd = times_minus_i((a - mirrored) * conjugated_factor);
  a = even - odd;
  b = conj(even + odd);
}

template <bool split, class R>
NUQ_INLINE_IN_CLONES void convert_group(cvec<R>* x, const std::complex<R>* factors, index_t length) {
  for (index_t k = 1; k <= length - k; ++k) {
    cvec<R> a = x[k], b = x[length - k];
    if (split)
      split_two(a, b, factors[k]);
    else
      join_two(a, b, std::complex<R>(factors[k].real(), -factors[k].imag()));
    x[k] = a;
    x[length - k] = b;
  }
}

template <class R, std::size_t... i>
NUQ_INLINE_IN_CLONES cvec<R> reversed(cvec<R> v, std::index_sequence<i...>) {
  constexpr std::size_t last = sizeof...(i) - 1;
  return {__builtin_shufflevector(v.re, v.re, (last - i)...), __builtin_shufflevector(v.im, v.im, (last - i)...)};
}

// Neighbouring elements go side by side, until they would meet.
template <bool split, class R>
NUQ_INLINE_IN_CLONES void convert_line(R* low, R* high, const R* factors, index_t count) {
  constexpr index_t w = width<R>;
  constexpr auto lanes = std::make_index_sequence<w>();
  const index_t apart = std::min(count, ((high - low) / 2 + 1) / 2);
  index_t i = 0;
  for (; i + w <= apart; i += w) {
    R *const first = low + 2 * i, *const last = high - 2 * (i + w - 1);
    cvec<R> a = load_pairs(first), b = reversed<R>(load_pairs(last), lanes);
    const cvec<R> factor = load_pairs(factors + 2 * i);
    split ? split_two(a, b, factor) : join_two(a, b, conj(factor));
    store_pairs(first, a);
    store_pairs(last, reversed<R>(b, lanes));
  }
  using element = cvec<R, R>;
  for (; i < count; ++i) {
    R *const first = low + 2 * i, *const last = high - 2 * i;
    element a{first[0], first[1]}, b{last[0], last[1]};
    const element factor{factors[2 * i], factors[2 * i + 1]};
    split ? split_two(a, b, factor) : join_two(a, b, conj(factor));
    first[0] = a.re, first[1] = a.im, last[0] = b.re, last[1] = b.im;
  }
}

}  // namespace

#define NUQ_DEFINE_STEPS(R)                                                                                                    \
  NUQ_PROCESSOR_CLONES void load_lines(const place<R>& from, index_t length, int lines, cvec<R>* x) {                          \
    load_all(from, length, lines, x);                                                                                          \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void store_lines(const cvec<R>* x, const place<R>& to, index_t length, int lines, R scale) {            \
    store_all(x, to, length, lines, scale);                                                                                    \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES cvec<R>* run_passes(const pass_plan<R>* passes, int count, int first, int end, cvec<R>* x,              \
                                           cvec<R>* y) {                                                                       \
    return all_passes(passes, count, first, end, x, y);                                                                        \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void first_pass(const pass_plan<R>& pass, const place<R>& from, cvec<R>* x) {                           \
    from.im > 0 ? pass_from_columns<false>(pass, from, x) : pass_from_columns<true>(pass, from, x);                            \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void last_pass(const pass_plan<R>& pass, const cvec<R>* x, const place<R>& to, R scale) {               \
    to.im > 0 ? pass_to_columns<false>(pass, x, to, scale) : pass_to_columns<true>(pass, x, to, scale);                        \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void turn_columns(const cvec<R>* columns, const cvec<R>* factors, index_t rows, int lines, cvec<R>* to, \
                                         index_t distance) {                                                                   \
    turn(columns, factors, rows, lines, to, distance);                                                                         \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void turn_column(const cvec<R>* column, const cvec<R>* factors, int lane, index_t rows, cvec<R>* to,    \
                                        index_t distance) {                                                                    \
    turn_one(column, reinterpret_cast<const R*>(factors) + lane, rows, to, distance);                                          \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void turn_steps(const root_parts<R>* firsts, const cvec<R>* steps, index_t count, cvec<R>* factors) {   \
    turn_all_steps(firsts, steps, count, factors);                                                                             \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void multiply(cvec<R>* x, const std::complex<R>* factors, index_t length, bool exchange_before,         \
                                     bool exchange_after) {                                                                    \
    multiply_all(x, factors, length, exchange_before, exchange_after);                                                         \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void multiply(cvec<R>* x, const cvec<R>* factors, index_t length, int skipped) {                        \
    multiply_lanes(x, factors, length, skipped);                                                                               \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void multiply(std::complex<R>* x, const std::complex<R>* factors, index_t length) {                     \
    multiply_line(reinterpret_cast<R*>(x), reinterpret_cast<const R*>(factors), length);                                       \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void exchange_parts(cvec<R>* x, index_t length) {                                                       \
    for (index_t i = 0; i < length; ++i) x[i] = exchanged_parts(x[i]);                                                         \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void split_frequencies(cvec<R>* x, const std::complex<R>* factors, index_t length) {                    \
    convert_group<true>(x, factors, length);                                                                                   \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void join_frequencies(cvec<R>* x, const std::complex<R>* factors, index_t length) {                     \
    convert_group<false>(x, factors, length);                                                                                  \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void split_frequencies(std::complex<R>* low, std::complex<R>* high, const std::complex<R>* factors,     \
                                              index_t count) {                                                                 \
    convert_line<true>(reinterpret_cast<R*>(low), reinterpret_cast<R*>(high), reinterpret_cast<const R*>(factors), count);     \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void join_frequencies(std::complex<R>* low, std::complex<R>* high, const std::complex<R>* factors,      \
                                             index_t count) {                                                                  \
    convert_line<false>(reinterpret_cast<R*>(low), reinterpret_cast<R*>(high), reinterpret_cast<const R*>(factors), count);    \
  }
NUQ_FOR_EACH_REAL(NUQ_DEFINE_STEPS)

}  // namespace nuq::fft
