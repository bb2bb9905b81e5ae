/*
 * Transforms short lines directly, one after the other, by multiplying their elements with a
 * table. The outer functions work out how many vectors hold the lower half of the frequencies and
 * make that number a constant. The inner ones then add up one line in so many running vectors,
 * walking through the table strictly in order, and store only after the whole line has been read.
 * The last vector is moved back to end at the middle frequency, so the table must be laid out for
 * the same overlap.
 */
#include "platform/kernels/fft/sums.hpp"

#include "blas/round_up.hpp"

// Sums with a table of cosines and sines. An element and its mirror image meet the same cosines and opposite sines: so their
// sum meets the former, their difference the latter. In vectors a complex element stands in every place, or of reals, a pair of
// such numbers. With longer lines of reals each frequency is the sum of two halves: the rounding errors of one sum would be a
// third larger.
namespace nuq::fft {
namespace {

// `in_memory` asks only for the alignment of a single number and may alias, so a pair can be read
// from any place in an array of R.
template <class R>
struct pair_of {
  typedef R type __attribute__((vector_size(2 * sizeof(R))));
  typedef R in_memory __attribute__((vector_size(2 * sizeof(R)), aligned(sizeof(R)), may_alias));
};
template <class R>
NUQ_INLINE_IN_CLONES typename pair_of<R>::type pair_at(const R* from) {
  return *reinterpret_cast<const typename pair_of<R>::in_memory*>(from);
}
template <class R, std::size_t... i>
NUQ_INLINE_IN_CLONES vec<R> everywhere(typename pair_of<R>::type pair, std::index_sequence<i...>) {
  return __builtin_shufflevector(pair, pair, (i % 2)...);
}
template <class R>
NUQ_INLINE_IN_CLONES vec<R> everywhere(typename pair_of<R>::type pair) {
  return everywhere<R>(pair, std::make_index_sequence<width<R>>());
}
// i ^ 1 exchanges the lanes 0 and 1, 2 and 3 and so on, that is, the two parts of each complex
// element.
template <class R, std::size_t... i>
NUQ_INLINE_IN_CLONES vec<R> with_exchanged_parts(vec<R> v, std::index_sequence<i...>) {
  return __builtin_shufflevector(v, v, (i ^ 1)...);
}
// Reverses the elements but not their parts: with 8 lanes the order is 6, 7, 4, 5, 2, 3, 0, 1.
template <class R, std::size_t... i>
NUQ_INLINE_IN_CLONES vec<R> with_elements_reversed(vec<R> v, std::index_sequence<i...>) {
  return __builtin_shufflevector(v, v, (sizeof...(i) - 2 - i / 2 * 2 + i % 2)...);
}

// Backward, the real element j and its mirror image are the sum and the difference of a pair.
template <class R>
NUQ_INLINE_IN_CLONES void store_mirrored(const R* pairs, index_t length, R* to) {
  constexpr index_t w = width<R>;
  for (index_t next = 0; next <= length / 2; next += w) {
    // The last vector moves back to end at length / 2. With 8 lanes and length = 20 the blocks
    // cover 0 to 7 and 3 to 10.
    const index_t j = std::min(next, length / 2 + 1 - w);
    const cvec<R> v = load_pairs(pairs + 2 * j);
    store(to + j, v.re + v.im);
  }
  for (index_t next = 1; 2 * next < length; next += w) {
    // j must not become 0 here, or the store would reach to[length]. It stays at 1 or more because
    // sum_reals works with at least three vectors, which means length / 2 + 1 > w.
    const index_t j = std::min(next, length / 2 + 1 - w);
    const cvec<R> v = load_pairs(pairs + 2 * j);
    store(to + length - j - w + 1, reversed<R>({v.re - v.im, v.re}, std::make_index_sequence<w>()).re);
  }
}

// Even lanes gather the products with cosines, odd lanes those with sines. Forward these are the
// two parts of a frequency. Backward they are two sums over the frequencies, which store_mirrored
// joins into reals.
template <int vectors, bool backward, class R>
NUQ_INLINE_IN_CLONES void sum_real_line(const R* table, index_t length, const R* from, R* to, R scale) {
  using pair = typename pair_of<R>::type;
  constexpr index_t w = width<R>;
  const index_t half = length / 2;
  // Backward, a frequency also stands for its conjugate, so the result is doubled when it is
  // stored. The first and, for even lengths, the middle one occur only once and are halved
  // beforehand. Their imaginary parts are not read.
  const vec<R> signs = everywhere<R>(pair{1, -1}), first = everywhere<R>(pair{backward ? from[0] / 2 : from[0], 0});
  vec<R> total[vectors], first_half[vectors];
#pragma clang loop unroll(full)
  for (int v = 0; v < vectors; ++v) total[v] = first;
  const auto add = [&](vec<R> numbers) __attribute__((always_inline)) {
#pragma clang loop unroll(full)
    for (int v = 0; v < vectors; ++v) total[v] += numbers * load(table + v * w);
    // The table has no index: each call takes the next row, so the terms must come in the order of
    // j, with the middle element last.
    table += vectors * w;
  };
  const auto add_all = [&](index_t j, index_t end) __attribute__((always_inline)) {
    for (; j < end; ++j) add(backward ? everywhere<R>(pair_at(from + 2 * j)) : from[j] + signs * from[length - j]);
  };
  constexpr bool is_long = vectors * w / 2 > 24;
  // The two halves are summed separately and joined at the end. For shorter lines the first range
  // is empty and first_half stays unused.
  const index_t middle = is_long ? length / 4 : 1;
  add_all(1, middle);
#pragma clang loop unroll(full)
  for (int v = 0; v < vectors && is_long; ++v) first_half[v] = total[v], total[v] = vec<R>{};
  add_all(middle, (length + 1) / 2);
  if (length % 2 == 0) add(everywhere<R>(pair{backward ? from[length] / 2 : from[half], 0}));
#pragma clang loop unroll(full)
  for (int v = 0; v < vectors && is_long; ++v) total[v] += first_half[v];
  R pairs[vectors * w];
  R* const target = backward ? pairs : to;
#pragma clang loop unroll(full)
  for (int v = 0; v < vectors; ++v)
    store(target + 2 * std::min<index_t>(v * w / 2, half + 1 - w / 2), total[v] * (backward ? 2 * scale : scale));
  if (backward) store_mirrored(pairs, length, to);
}

template <int vectors, class R>
NUQ_INLINE_IN_CLONES void sum_line(const R* table, index_t length, const R* from, R* to, bool backward, R scale) {
  using element = typename pair_of<R>::type;
  constexpr index_t w = width<R>, together = w / 2;
  constexpr auto lanes = std::make_index_sequence<w>();
  const index_t half = length / 2;
  // Frequency 0 is the plain sum of all elements. It is kept apart, as the vectors begin with
  // frequency 1.
  element whole = pair_at(from);
  vec<R> even[vectors], odd[vectors];
#pragma clang loop unroll(full)
  for (int v = 0; v < vectors; ++v) even[v] = everywhere<R>(whole), odd[v] = vec<R>{};
  // For each j the table has a vector of cosines and one of sines for every running vector, in
  // turn. A complex element needs the same cosine for both parts, so each stands there twice.
  for (index_t j = 1; 2 * j < length; ++j, table += 2 * vectors * w) {
    const element a = pair_at(from + 2 * j), b = pair_at(from + 2 * (length - j));
    const vec<R> sum = everywhere<R>(a + b), difference = everywhere<R>(a - b);
    whole += a + b;
#pragma clang loop unroll(full)
    for (int v = 0; v < vectors; ++v) {
      even[v] += sum * load(table + 2 * v * w);
      odd[v] += difference * load(table + (2 * v + 1) * w);
    }
  }
  // The middle element has no partner and its sines are zero, so it meets only the cosines of the
  // next row.
  if (length % 2 == 0) {
    const element middle = pair_at(from + length);
    whole += middle;
#pragma clang loop unroll(full)
    for (int v = 0; v < vectors; ++v) even[v] += everywhere<R>(middle) * load(table + 2 * v * w);
  }
  // Together with the exchange of parts this multiplies by -i forward and by i backward, and by
  // the scale: forward, (re, im) becomes (im, -re).
  const vec<R> turn = everywhere<R>(backward ? element{-scale, scale} : element{scale, -scale});
  whole *= scale;
  to[0] = whole[0], to[1] = whole[1];
#pragma clang loop unroll(full)
  for (int v = 0; v < vectors; ++v) {
    // With 8 lanes and length = 11 the first vector has frequencies 1 to 4 and, mirrored, 10 to 7.
    // The second begins at 1 + min(4, 1) = 2 and adds 5 and 6. length / 2 must be at least w / 2,
    // or k would fall below 1.
    const index_t k = 1 + std::min(v * together, half - together);
    const vec<R> a = even[v] * scale, b = with_exchanged_parts<R>(odd[v], lanes) * turn;
    store(to + 2 * (length - k - together + 1), with_elements_reversed<R>(a - b, lanes));
    store(to + 2 * k, a + b);
  }
}

}  // namespace

// The length must lead to a number of vectors in the lists: with 8 lanes, 20 reals have 11
// frequencies and need 3, while 11 complex elements have 5 pairs and need 2. Each line starts
// again at the beginning of the table, since the inner functions advance only their own copy of
// the pointer.
#define NUQ_SUMS(R)                                                                                            \
  NUQ_PROCESSOR_CLONES void sum_reals(const R* table, index_t length, const R* from, index_t from_line, R* to, \
                                      index_t to_line, index_t lines, bool backward, R scale) {                \
    const auto vectors = static_cast<int>(quotient_up<index_t>(length / 2 + 1, width<R> / 2));                 \
    with_constant(vectors, std::integer_sequence<int, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12>(),                      \
                  [&](auto count) __attribute__((always_inline)) {                                             \
                    for (index_t l = 0; l < lines; ++l, from += from_line, to += to_line) {                    \
                      backward ? sum_real_line<count, true>(table, length, from, to, scale)                    \
                               : sum_real_line<count, false>(table, length, from, to, scale);                  \
                    }                                                                                          \
                  });                                                                                          \
  }                                                                                                            \
  NUQ_PROCESSOR_CLONES void sum_lines(const R* table, index_t length, const R* from, index_t from_line, R* to, \
                                      index_t to_line, index_t lines, bool backward, R scale) {                \
    const auto vectors = static_cast<int>(quotient_up<index_t>(length / 2, width<R> / 2));                     \
    with_constant(vectors, std::integer_sequence<int, 1, 2, 3, 4, 5, 6, 7, 8>(),                               \
                  [&](auto count) __attribute__((always_inline)) {                                             \
                    for (index_t l = 0; l < lines; ++l, from += from_line, to += to_line)                      \
                      sum_line<count>(table, length, from, to, backward, scale);                               \
                  });                                                                                          \
  }
NUQ_SUMS(float)
NUQ_SUMS(double)

}  // namespace nuq::fft
