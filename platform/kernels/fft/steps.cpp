/*
 * Carries a group of lines through a Fourier transform, one line in each lane of the vectors.
 * Lines are loaded into a buffer, go through passes that read one buffer and write the other, and
 * are stored with a scale. Where lines are cut into columns and rows, factors and a transposition
 * come in between. If whole complex columns stand side by side, the first and the last pass can
 * read or write memory themselves. Further helpers multiply by factors or convert between
 * transformed pairs of reals and their frequencies, which doubles the values. A macro at the end
 * wraps these templates for each real type.
 */
#include "platform/kernels/fft/steps.hpp"

#include <algorithm>

#include "platform/kernels/fft/butterflies.hpp"

namespace nuq::fft {
namespace {

// Elements that follow each other along the lines go in blocks, the last one of which meets some elements again. Fewer than
// these are taken one by one.
constexpr index_t shortest_rest = 3;

// Neighbouring elements of several lines. With a constant number of them, a copy is a few instructions.
template <int lines, class R>
NUQ_INLINE_IN_CLONES cvec<R> load_neighbours(const R* from) {
  // Only 2 * lines numbers are read, so nothing behind the last line is touched. The zeros set
  // here stay in the lanes that have no line.
  vec<R> pairs[2] = {};
  __builtin_memcpy(pairs, from, 2 * lines * sizeof(R));
  return parted<R>(pairs[0], pairs[1], std::make_index_sequence<width<R>>());
}
// The way back of load_neighbours: the parts are interleaved again and the lanes past `lines` are
// dropped, so whatever they hold does not reach memory.
template <int lines, class R>
NUQ_INLINE_IN_CLONES void store_neighbours(R* to, cvec<R> v) {
  constexpr auto lanes = std::make_index_sequence<width<R>>();
  const vec<R> pairs[2] = {joined<R>(v, 0, lanes), joined<R>(v, 1, lanes)};
  __builtin_memcpy(to, pairs, 2 * lines * sizeof(R));
}
// Unlike are_columns this asks for no full group, because the copies above can handle fewer lines.
template <class R>
NUQ_INLINE_IN_CLONES bool are_neighbours(const place<R>& p) {
  return p.line == 2 && are_pairs(p);
}

// The counts 0 to width, among which with_constant finds the number of lines, so that the copies
// have a constant size.
template <class R>
using line_counts = std::make_integer_sequence<int, width<R> + 1>;

// call(lines), with a constant for a whole group.
template <class R, class Call>
NUQ_INLINE_IN_CLONES void with_whole_group(int lines, const Call& call) {
  // With the constant, loops over the lines and tests such as lines == w are settled at compile
  // time. Other counts run through the same code as a plain int.
  lines == width<R> ? call(std::integral_constant<int, width<R>>()) : call(lines);
}

// Element i of line l stands at p.at + i * p.step + l * p.line, counted in real numbers, and its
// imaginary part p.im further on. A branch that fits the layout leaves i at the first element not
// yet loaded, where the loop at the end goes on. Lanes without a line get zeros on some ways and
// copies of the last line on others, so nothing may depend on them. With p.im = 0 both parts
// receive the same real number, which makes x (1 + i), the form that split_odd_frequencies needs.
template <class R, class Lines>
NUQ_INLINE_IN_CLONES void load_all(const place<R>& p, index_t length, Lines lines, cvec<R>* x) {
  constexpr int w = width<R>, together = w / 2;
  index_t i = 0;
  if (are_neighbours(p)) {
    const R* const first = start_of_pairs(p);
    with_constant(lines, line_counts<R>(), [&](auto count) __attribute__((always_inline)) {
      if (p.im > 0) {
        for (; i < length; ++i) x[i] = load_neighbours<count>(first + i * p.step);
      } else {
        // With p.im = -1 the place begins at the second number of a pair, so vectors loaded from
        // the lower address have their parts the other way round.
        for (; i < length; ++i) x[i] = exchanged_parts(load_neighbours<count>(first + i * p.step));
      }
    });
  } else if (lines == w && p.line == 1) {
    // Here the lines already lie in memory as a vector does, so one load for each part is enough,
    // whatever the step and the distance of the parts.
    for (; i < length; ++i) x[i] = {load(p.at + i * p.step), load(p.at + i * p.step + p.im)};
  } else if (p.step == 2 && are_pairs(p)) {
    const R* const first = start_of_pairs(p);
    for (; i + shortest_rest <= length && length >= together; i += together) {
      // The last block moves back to end with the line. With 8 lanes a block has 4 elements: of 7
      // elements the first takes 0 to 3, and the second, due at 4, takes 3 to 6 and loads element
      // 3 again. Of 6 elements the last two are too few for a block and go to the loop at the end.
      i = std::min(i, length - together);
      vec<R> rows[w];
#pragma clang loop unroll(full)
      // Missing lines are replaced by the last one, since a load at their own address would read
      // numbers that belong to none of the lines.
      for (int l = 0; l < w; ++l) rows[l] = load(first + std::min<int>(l, lines - 1) * p.line + 2 * i);
      transpose<R>(rows);
#pragma clang loop unroll(full)
      for (int e = 0; e < together; ++e) {
        // After the transposition row 2 * e has the lower number of element i + e for every lane,
        // and the next row has the upper one.
        x[i + e] = p.im > 0 ? cvec<R>{rows[2 * e], rows[2 * e + 1]} : cvec<R>{rows[2 * e + 1], rows[2 * e]};
      }
    }
  } else if (p.step == 1 && p.im == 0) {
    // Reals that follow each other: a square of w lines by w elements is transposed at once, and
    // each resulting row serves as both parts.
    for (; i + shortest_rest <= length && length >= w; i += w) {
      i = std::min<index_t>(i, length - w);
      vec<R> rows[w];
#pragma clang loop unroll(full)
      for (int l = 0; l < w; ++l) rows[l] = load(p.at + std::min<int>(l, lines - 1) * p.line + i);
      transpose<R>(rows);
#pragma clang loop unroll(full)
      for (int e = 0; e < w; ++e) x[i + e] = {rows[e], rows[e]};
    }
  }
  // Takes what the blocks left, or everything if no branch fits, for example a few lines of reals
  // with a wide step.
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

// Chooses its ways as load_all does, but writes only to lines that exist. For p.im = 0 both parts
// share one address and the imaginary one has to win: the ways that write both write it last, and
// the way for consecutive reals takes it alone. Exchanging the two stores would therefore change
// the result for reals.
template <class R, class Lines>
NUQ_INLINE_IN_CLONES void store_all(const cvec<R>* x, const place<R>& p, index_t length, Lines lines, R scale) {
  constexpr int w = width<R>, together = w / 2;
  index_t i = 0;
  if (are_neighbours(p)) {
    R* const first = start_of_pairs(p);
    with_constant(lines, line_counts<R>(), [&](auto count) __attribute__((always_inline)) {
      if (p.im > 0) {
        for (; i < length; ++i) store_neighbours<count>(first + i * p.step, x[i] * scale);
      } else {
        for (; i < length; ++i) store_neighbours<count>(first + i * p.step, exchanged_parts(x[i] * scale));
      }
    });
  } else if (lines == w && p.line == 1) {
    for (; i < length; ++i) {
      store(p.at + i * p.step, x[i].re * scale);
      store(p.at + i * p.step + p.im, x[i].im * scale);
    }
  } else if (p.step == 2 && are_pairs(p)) {
    R* const first = start_of_pairs(p);
    for (; i + shortest_rest <= length && length >= together; i += together) {
      // Where blocks overlap, the shared elements are stored twice with the same values, because x
      // itself is not scaled.
      i = std::min(i, length - together);
      vec<R> rows[w];
#pragma clang loop unroll(full)
      for (int e = 0; e < together; ++e) {
        const cvec<R> v = x[i + e] * scale;
        // The rows follow the order in memory, where for p.im = -1 the imaginary part has the
        // lower address.
        rows[2 * e] = p.im > 0 ? v.re : v.im;
        rows[2 * e + 1] = p.im > 0 ? v.im : v.re;
      }
      transpose<R>(rows);
#pragma clang loop unroll(full)
      for (int l = 0; l < w; ++l) {
        // The transposition yields w rows in any case. This test keeps those without a line from
        // overwriting what stands behind the last one.
        if (l < lines) store(first + l * p.line + 2 * i, rows[l]);
      }
    }
  } else if (p.step == 1 && p.im == 0) {
    for (; i + shortest_rest <= length && length >= w; i += w) {
      i = std::min<index_t>(i, length - w);
      vec<R> rows[w];
#pragma clang loop unroll(full)
      for (int e = 0; e < w; ++e) rows[e] = x[i + e].im * scale;
      transpose<R>(rows);
#pragma clang loop unroll(full)
      for (int l = 0; l < w; ++l) {
        if (l < lines) store(p.at + l * p.line + i, rows[l]);
      }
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
// One vector holds the same row of width<R> neighbouring columns, and `step` is the distance of
// two rows in real numbers. The index is that of an element within its column, so a pass can use
// this in place of a buffer.
template <class R, bool exchange>
struct from_columns {
  const R* first;
  index_t step;
  NUQ_INLINE_IN_CLONES cvec<R> operator()(index_t i) const {
    const cvec<R> v = load_pairs(first + i * step);
    return exchange ? exchanged_parts(v) : v;
  }
};
// Scales while it stores, which saves a further run over the data after the last pass.
template <class R, bool exchange>
struct to_columns {
  R* first;
  index_t step;
  R scale;
  NUQ_INLINE_IN_CLONES void operator()(index_t i, cvec<R> v) const {
    store_pairs(first + i * step, (exchange ? exchanged_parts(v) : v) * scale);
  }
};

// The inputs of one butterfly stand p.s * places apart, its outputs only p.s. This regrouping in
// each pass spares a separate reordering at the end, but an inner pass needs two buffers: with
// radix 4, m = 4 and s = 1, place 0 writes elements 0 to 3 while place 1 has yet to read element
// 1.
template <int radix, bool is_last, class R, class Get, class Put>
NUQ_INLINE_IN_CLONES void pass(const pass_plan<R>& p, const Get& get, const Put& put) {
  const std::complex<R>* factors = p.factors;
  // The last pass has a single place, whose factors would all be 1, so it does not read p.factors.
  const index_t places = is_last ? 1 : p.m;
  for (index_t i = 0; i < places; ++i, factors += radix - 1) {
    for (index_t q = 0; q < p.s; ++q) {
      decltype(get(0)) a[radix];
#pragma clang loop unroll(full)
      for (int j = 0; j < radix; ++j) a[j] = get(q + p.s * (i + places * j));
      butterfly<radix>(a);
      put(q + p.s * radix * i, a[0]);
#pragma clang loop unroll(full)
      // A place owns radix - 1 factors, for outputs 1 to radix - 1. Output 0 would be multiplied
      // by 1 and has none, hence k - 1.
      for (int k = 1; k < radix; ++k) put(q + p.s * (radix * i + k), is_last ? a[k] : a[k] * factors[k - 1]);
    }
  }
}

template <bool is_last, class R, class Get, class Put>
NUQ_INLINE_IN_CLONES void any_pass(const pass_plan<R>& p, const Get& get, const Put& put) {
  // Makes the radix a template argument, without which the loops of a pass could not unroll. It
  // has to be one of radices().
  with_constant(p.radix, radices(), [&](auto radix) __attribute__((always_inline)) { pass<radix, is_last>(p, get, put); });
}

// The buffers change roles after each pass, so the result lies in the caller's y after an odd
// number of passes and in x after an even one. An empty range returns x untouched. Callers must go
// on with the returned pointer.
template <class R>
NUQ_INLINE_IN_CLONES cvec<R>* all_passes(const pass_plan<R>* passes, int count, int first, int end, cvec<R>* x, cvec<R>* y) {
  for (int i = first; i < end; ++i) {
    const from_buffer<cvec<R>> get{x};
    const to_buffer<cvec<R>> put{y};
    // Being last depends on count, not on end. With count = 3 a run up to end = 2 does two passes
    // with factors, and a later run from first = 2 can finish the work.
    i + 1 < count ? any_pass<false>(passes[i], get, put) : any_pass<true>(passes[i], get, put);
    cvec<R>* const before = x;
    x = y;
    y = before;
  }
  return x;
}

// Any radix but 8 is taken as 4, so callers must not come with others. The pass multiplies by its
// factors as an inner one does, so another has to follow.
template <bool exchange, class R>
NUQ_INLINE_IN_CLONES void pass_from_columns(const pass_plan<R>& p, const place<R>& from, cvec<R>* x) {
  const from_columns<R, exchange> get{start_of_pairs(from), from.step};
  p.radix == 8 ? pass<8, false>(p, get, to_buffer<cvec<R>>{x}) : pass<4, false>(p, get, to_buffer<cvec<R>>{x});
}
// The same limits on the radix hold here. This pass is the final one: it has no factors and
// applies the scale.
template <bool exchange, class R>
NUQ_INLINE_IN_CLONES void pass_to_columns(const pass_plan<R>& p, const cvec<R>* x, const place<R>& to, R scale) {
  const to_columns<R, exchange> put{start_of_pairs(to), to.step, scale};
  p.radix == 8 ? pass<8, true>(p, from_buffer<cvec<R>>{x}, put) : pass<4, true>(p, from_buffer<cvec<R>>{x}, put);
}

// Multiplies w rows at a time by their factors and transposes them, so that lanes stand for rows
// instead of columns: element first + i of column l ends in lane i of to[l]. With 4 lanes and 6
// rows, the second round writes at to + distance and has rows 4 and 5 in lanes 0 and 1.
template <class R>
NUQ_INLINE_IN_CLONES void turn(const cvec<R>* columns, const cvec<R>* factors, index_t rows, int lines, cvec<R>* to,
                               index_t distance) {
  constexpr int w = width<R>;
  for (index_t first = 0; first < rows; first += w, to += distance) {
    vec<R> re[w], im[w];
#pragma clang loop unroll(full)
    for (int i = 0; i < w; ++i) {
      // Rows past the end become zeros, lanes 2 and 3 in that example, instead of being read from
      // behind both arrays.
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
  // Each vector has one element of several lines, so all its lanes take the same factor. `factors`
  // already points at the wanted lane: the real part is there, the imaginary part w numbers on and
  // the next row 2 * w on. This relies on a cvec being its real vector followed directly by its
  // imaginary one.
  for (index_t i = 0; i < rows; ++i, factors += 2 * w) to[i * distance] = column[i] * std::complex<R>(factors[0], factors[w]);
}

// The steps lack their 1, so that c·(1 + step) is rounded once only.
template <class R>
NUQ_INLINE_IN_CLONES void turn_all_steps(const root_parts<R>* firsts, const cvec<R>* steps, index_t count, cvec<R>* factors) {
  for (index_t i = 0; i < count; ++i) {
    // The root counts as rounded + rest. Times 1 + step it is rounded + (rest + step * rounded),
    // with the tiny rest * step left out. The brackets below matter: the small terms are added up
    // first, and only the last addition rounds at full size.
    const std::complex<R> first = firsts[i].rounded, rest = firsts[i].rest;
    const cvec<R> step = steps[i];
    factors[i] = {first.real() + (rest.real() + step.re * first.real() - step.im * first.imag()),
                  first.imag() + (rest.imag() + step.re * first.imag() + step.im * first.real())};
  }
}

template <class R>
NUQ_INLINE_IN_CLONES void multiply_all(cvec<R>* x, const std::complex<R>* factors, index_t length, bool before, bool after) {
  for (index_t i = 0; i < length; ++i) {
    // One factor serves all lines. Exchanging both before and after gives x times the conjugated
    // factor: 1 becomes i, times a factor i that is -1, exchanged again -i.
    const cvec<R> v = (before ? exchanged_parts(x[i]) : x[i]) * factors[i];
    x[i] = after ? exchanged_parts(v) : v;
  }
}

template <class R>
NUQ_INLINE_IN_CLONES void multiply_line(R* x, const R* factors, index_t length) {
  constexpr index_t w = width<R>;
  index_t i = 0;
  for (; i + w <= length; i += w) store_pairs(x + 2 * i, load_pairs(x + 2 * i) * load_pairs(factors + 2 * i));
  // The remainder uses plain numbers in place of vectors, so nothing beyond length is read or
  // written. With 4 lanes and 10 elements two of them go this way.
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
    // Lane 0 of x meets lane `skipped` of the factors. With 8 lanes and skipped = 3, lanes 0 to 4
    // take factors 3 to 7. Lanes 5 to 7 are multiplied by zero, so they must not hold a line that
    // is still needed.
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
  // Nothing is halved, hence twice the frequencies. The reals 1, 2, 3, 4 as pairs 1 + 2i and 3 +
  // 4i transform to 4 + 6i and -2 - 2i. With a = b = -2 - 2i and the factor -i, even is -4 and odd
  // is 4i, so both become -4 + 4i, twice the frequency -2 + 2i.
  const V mirrored = conj(b), even = a + mirrored, odd = times_minus_i(a - mirrored) * factor;
  a = even + odd;
  b = conj(even - odd);
}
template <class V, class F>
NUQ_INLINE_IN_CLONES void join_two(V& a, V& b, F conjugated_factor) {
  // Inverts split_two but for the scale, as it doubles too. The frequency -2 + 2i with the
  // conjugated factor i gives even = -4 and odd = 4i, so a becomes -4 - 4i, twice the element -2 -
  // 2i that split_two began with.
  const V mirrored = conj(b), even = a + mirrored, odd = times_minus_i((a - mirrored) * conjugated_factor);
  a = even - odd;
  b = conj(even + odd);
}

template <bool split, class R>
NUQ_INLINE_IN_CLONES void convert_group(cvec<R>* x, const std::complex<R>* factors, index_t length) {
  // Element 0 carries two real frequencies and needs no factor. For the reals 1, 2, 3, 4 these are
  // 10 and -2, which become 12 and 8: twice 4 + 6i with exchanged parts, in line with the other
  // elements. Splitting leaves element 0 as it is.
  if (!split) x[0] = {x[0].re - x[0].im, x[0].re + x[0].im};
  // An even length has a middle element that mirrors itself. Since a and b are copies taken before
  // either store, it is converted once and not twice.
  for (index_t k = 1; k <= length - k; ++k) {
    cvec<R> a = x[k], b = x[length - k];
    if (split)
      split_two(a, b, factors[k]);
    else
      join_two(a, b, std::complex<R>(factors[k].real(), -factors[k].imag()));
    // Forward passes over exchanged parts give the backward transform with exchanged parts, so
    // joining prepares its output for them.
    x[k] = split ? a : exchanged_parts(a);
    x[length - k] = split ? b : exchanged_parts(b);
  }
}

// Elements k to k + count - 1 of a line and those that mirror them. Neighbours go side by side, until they would meet.
template <bool split, class R>
NUQ_INLINE_IN_CLONES void convert_line(const std::complex<R>* from, std::complex<R>* to, index_t length, index_t k,
                                       const std::complex<R>* conversion, index_t count) {
  constexpr index_t w = width<R>;
  constexpr auto lanes = std::make_index_sequence<w>();
  // `low` walks up from element k and `high` down from element length - k, both in real numbers.
  // conversion[0] belongs to element k, not to element 0.
  const R *const low = reinterpret_cast<const R*>(from + k), *const high = low + 2 * (length - 2 * k);
  R *const to_low = reinterpret_cast<R*>(to + k), *const to_high = to_low + 2 * (length - 2 * k);
  const R* const factors = reinterpret_cast<const R*>(conversion);
  // Counts the i with k + i < length - k - i, so that a block does not overlap its mirrored block.
  // With length = 16, k = 1, count = 8 and 4 lanes this is 7: one block joins 1 to 4 with 15 to
  // 12, then 5 to 8 go singly, and 8 meets itself.
  const index_t apart = std::min(count, (length - 2 * k + 1) / 2);
  index_t i = 0;
  for (; i + w <= apart; i += w) {
    const index_t mirrored = 2 * (i + w - 1);
    // The mirrored block is loaded from its lowest address and reversed, so that each lane holds
    // an element and its partner. The result has to be reversed again before it is stored.
    cvec<R> a = load_pairs(low + 2 * i), b = reversed<R>(load_pairs(high - mirrored), lanes);
    const cvec<R> factor = load_pairs(factors + 2 * i);
    split ? split_two(a, b, factor) : join_two(a, b, conj(factor));
    store_pairs(to_low + 2 * i, a);
    store_pairs(to_high - mirrored, reversed<R>(b, lanes));
  }
  using element = cvec<R, R>;
  // From here on i counts real numbers, not elements. `count` may reach the middle but not pass
  // it, since in place the elements beyond it are already converted. Unlike convert_group, joining
  // leaves the parts in their order here.
  for (i *= 2; i < 2 * count; i += 2) {
    element a{low[i], low[i + 1]}, b{high[-i], high[1 - i]};
    const element factor{factors[i], factors[i + 1]};
    split ? split_two(a, b, factor) : join_two(a, b, conj(factor));
    to_low[i] = a.re, to_low[i + 1] = a.im, to_high[-i] = b.re, to_high[1 - i] = b.im;
  }
}

}  // namespace

// The lambdas are forced inline, so that their loops are compiled within each function for its
// processor. split_odd_frequencies stops before length / 2, with length 5 after elements 1 and 2,
// and leaves element 0 as the lowest frequency times 1 + i, which has that frequency in both
// parts.
#define NUQ_DEFINE_STEPS(R)                                                                                                    \
  NUQ_PROCESSOR_CLONES void copy_columns(const R* from, index_t from_row, R* to, index_t to_row, int columns, index_t rows) {  \
    with_constant(columns, line_counts<R>(), [&](auto count) __attribute__((always_inline)) {                                  \
      for (index_t j = 0; j < rows; ++j) __builtin_memcpy(to + j * to_row, from + j * from_row, 2 * count * sizeof(R));        \
    });                                                                                                                        \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void load_lines(const place<R>& from, index_t length, int lines, cvec<R>* x) {                          \
    with_whole_group<R>(lines, [&](auto count) __attribute__((always_inline)) { load_all(from, length, count, x); });          \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void store_lines(const cvec<R>* x, const place<R>& to, index_t length, int lines, R scale) {            \
    with_whole_group<R>(lines, [&](auto count) __attribute__((always_inline)) { store_all(x, to, length, count, scale); });    \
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
  NUQ_PROCESSOR_CLONES void split_odd_frequencies(cvec<R>* x, index_t length) {                                                \
    for (index_t k = 1; 2 * k < length; ++k) x[k] = x[k] + times_minus_i(x[k]); /* (1 + i) (1 - i) = 2 */                      \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void split_frequencies(cvec<R>* x, const std::complex<R>* factors, index_t length) {                    \
    convert_group<true>(x, factors, length);                                                                                   \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void join_frequencies(cvec<R>* x, const std::complex<R>* factors, index_t length) {                     \
    convert_group<false>(x, factors, length);                                                                                  \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void split_frequencies(std::complex<R>* x, index_t length, index_t k, const std::complex<R>* factors,   \
                                              index_t count) {                                                                 \
    convert_line<true>(x, x, length, k, factors, count);                                                                       \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void join_frequencies(const std::complex<R>* from, std::complex<R>* to, index_t length, index_t k,      \
                                             const std::complex<R>* factors, index_t count) {                                  \
    convert_line<false>(from, to, length, k, factors, count);                                                                  \
  }
NUQ_FOR_EACH_REAL(NUQ_DEFINE_STEPS)

}  // namespace nuq::fft
