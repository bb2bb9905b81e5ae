/*
 * Transforms short lines of reals to the first half of their frequencies and back, by plain sums
 * of products with constants found at compile time. `direct` tells which constant a number meets
 * in a result, and `coefficients` keeps them in two orders for two kernels. transform_line fills
 * vectors with the results of one line; transform_columns takes several lines side by side, one to
 * a lane. The functions made by the macros turn the length into a constant first, so that the sums
 * can be unrolled.
 */
#include <bit>

#include "platform/kernels/fft/at_once.hpp"
#include "platform/kernels/fft/pairs.hpp"
#include "platform/kernels/fft/sums.hpp"
#include "platform/kernels/own_registers.hpp"

// Reals by sums with constants. Each number of a line meets a column of them, one for each result.
namespace nuq::fft {
namespace {

// Results side by side in vectors, the last ones twice if need be.
template <class R, int length, bool backward>
struct direct {
  // Forward a line gives length / 2 + 1 complex numbers of two reals each: 6 reals for length 5, 8
  // for length 6.
  static constexpr int results = backward ? length : length / 2 * 2 + 2;
  // Vectors are never wider than the results: 6 results take 4 lanes, whether a register has 4 or
  // 8.
  static constexpr int lanes = std::bit_floor(std::min<unsigned>(results, width<R>));
  static constexpr int vectors = (results + lanes - 1) / lanes;
  // The last vector is moved back to end with the last result. 6 results in 4 lanes take vectors
  // from 0 and from 2; results 2 and 3 are in both, with the same values.
  static constexpr int first_of(int vector) { return std::min(vector * lanes, results - lanes); }
  typedef R vector __attribute__((vector_size(lanes * sizeof(R))));

  // The first frequency is real, and so is an even length's highest one: numbers are counted without their imaginary parts.
  static constexpr int place_of(int number) { return backward && number > 0 ? number + 1 : number; }
  // The factor of a number in a result. On the way back the numbers of length 4 are at places 0,
  // 2, 3 and 4: the real part of frequency 0, both parts of frequency 1 and the real part of
  // frequency 2.
  static constexpr R coefficient(int number, int result) {
    // `part` counts reals among the frequencies, so k is the frequency, an odd part is an
    // imaginary one, and j is the position among the reals.
    const int part = backward ? place_of(number) : result, k = part / 2, j = backward ? result : number;
    const root w = roots_of<length>[j * k % length];
    // On the way back a frequency also stands for its mirror image, which isn't in the input, and
    // so counts twice. Frequency 0 and an even length's middle one are their own images: for
    // length 6, 2 k % 6 is 0 just for k = 0 and k = 3.
    const bool is_doubled = backward && 2 * k % length != 0;
    // Imaginary parts meet -sin both ways: forward it is the imaginary part of exp(-i a), on the
    // way back the real part of i exp(i a).
    return static_cast<R>((is_doubled ? 2 : 1) * (part % 2 == 0 ? w.cos : 0 - w.sin));
  }
};

// The same constants twice: `by_number` has whole vectors for transform_line, `by_result` has
// single factors for transform_columns. The alignment keeps vectors of up to 64 bytes at multiples
// of their own size.
template <class S, class R, int length>
struct alignas(64) sum_table {
  R by_number[length][S::vectors][S::lanes], by_result[S::results][length];
};
template <class R, int length, bool backward>
inline constexpr auto coefficients = [] {
  using sums = direct<R, length, backward>;
  sum_table<sums, R, length> t{};
  for (int i = 0; i < length; ++i) {
    for (int v = 0; v < sums::vectors; ++v) {
      for (int l = 0; l < sums::lanes; ++l) t.by_number[i][v][l] = sums::coefficient(i, sums::first_of(v) + l);
    }
    for (int result = 0; result < sums::results; ++result) t.by_result[result][i] = sums::coefficient(i, result);
  }
  return t;
}();

template <int length, bool backward, class R>
NUQ_INLINE_IN_CLONES void transform_line(const R* from, R* to, R scale) {
  using sums = direct<R, length, backward>;
  using vector = typename sums::vector;
  // Two running sums, of even and of odd numbers, so that an addition need not wait for the one
  // just before it.
  vector even[sums::vectors]{}, odd[sums::vectors]{};
#pragma clang loop unroll(full)
  for (int i = 0; i < length; ++i) {
    const R number = from[sums::place_of(i)];
#pragma clang loop unroll(full)
    for (int v = 0; v < sums::vectors; ++v) {
      const vector column = load_vector<vector>(coefficients<R, length, backward>.by_number[i][v]);
      if (i % 2 == 0)
        even[v] += column * number;
      else
        odd[v] += column * number;
    }
  }
#pragma clang loop unroll(full)
  // Nothing is stored until the whole line has been read, so the results may take its place.
  // Scaling the finished sum costs one multiplication for a vector instead of one for each number.
  for (int v = 0; v < sums::vectors; ++v) store_vector(to + sums::first_of(v), (even[v] + odd[v]) * scale);
}

// The same element of `lines` lines side by side.
template <class R, int lines>
struct neighbours {
  typedef R type __attribute__((vector_size(lines * sizeof(R))));
};
// A single line goes by plain numbers. load_elements and store_elements recognise this by V being
// R itself.
template <class R>
struct neighbours<R, 1> {
  using type = R;
};
template <class V, class R>
NUQ_INLINE_IN_CLONES cvec<R, V> load_elements(const R* from) {
  if constexpr (std::is_same_v<V, R>) {
    return {from[0], from[1]};
  } else {
    constexpr int lines = sizeof(V) / sizeof(R);
    const V a = load_vector<V>(from), b = load_vector<V>(from + lines);
    return [=]<std::size_t... i>(std::index_sequence<i...>) __attribute__((always_inline)) {
      return cvec<R, V>{__builtin_shufflevector(a, b, (2 * i)...), __builtin_shufflevector(a, b, (2 * i + 1)...)};
    }(std::make_index_sequence<lines>());
  }
}
template <class V, class R>
NUQ_INLINE_IN_CLONES void store_elements(R* to, V re, V im) {
  if constexpr (std::is_same_v<V, R>) {
    to[0] = re, to[1] = im;
  } else {
    constexpr int lines = sizeof(V) / sizeof(R);
    // The reverse of load_elements. With 4 lines the first vector takes lanes 0, 4, 1, 5 of `re`
    // followed by `im`, the second 2, 6, 3, 7. This needs an even number of lines.
    [=]<std::size_t... i>(std::index_sequence<i...>) __attribute__((always_inline)) {
      store_vector(to, __builtin_shufflevector(re, im, (i / 2 + i % 2 * lines)...));
      store_vector(to + lines, __builtin_shufflevector(re, im, ((lines + i) / 2 + i % 2 * lines)...));
    }(std::make_index_sequence<lines>());
  }
}

template <int length, bool backward, class V, class R>
NUQ_INLINE_IN_CLONES void transform_columns(const R* from, index_t from_step, R* to, index_t to_step, R scale) {
  using sums = direct<R, length, backward>;
  // The frequencies are length / 2 + 1 pairs, at most length + 2 reals. On the way back the
  // imaginary parts of frequency 0 and of an even length's highest one are loaded too, but
  // place_of skips them in the sums.
  V x[length + 2];
#pragma clang loop unroll(full)
  // As `backward` is a constant, just one of these two loops remains, and one of the two at the
  // end that store. All elements are loaded before the first store.
  for (int i = 0; i < length && !backward; ++i) x[i] = load_vector<V>(from + i * from_step);
#pragma clang loop unroll(full)
  for (int k = 0; k <= length / 2 && backward; ++k) {
    const cvec<R, V> element = load_elements<V>(from + k * from_step);
    x[2 * k] = element.re;
    x[2 * k + 1] = element.im;
  }
  const auto sum = [&](int result) __attribute__((always_inline)) {
    const auto& factors = coefficients<R, length, backward>.by_result[result];
    // The two sums start with numbers 0 and 1, so a length has to be at least 2.
    V even = x[0] * factors[0], odd = x[sums::place_of(1)] * factors[1];
#pragma clang loop unroll(full)
    for (int i = 2; i < length; ++i) (i % 2 == 0 ? even : odd) += x[sums::place_of(i)] * factors[i];
    return (even + odd) * scale;
  };
#pragma clang loop unroll(full)
  for (int j = 0; j < length && backward; ++j) store_vector(to + j * to_step, sum(j));
#pragma clang loop unroll(full)
  for (int k = 0; k <= length / 2 && !backward; ++k) store_elements<V>(to + k * to_step, sum(2 * k), sum(2 * k + 1));
}

// In vectors of `lines` lines, the last of which meets some again. Short ones may stand in each other's place, and be fewer
// than four: then the rest goes by smaller vectors.
template <int length, bool backward, int lines, class R>
NUQ_INLINE_IN_CLONES void transform_all_columns(const R* from, index_t from_step, R* to, index_t to_step, index_t count,
                                                R scale) {
  using V = typename neighbours<R, lines>::type;
  // Reals from one line to its neighbour: one where the elements are real, two where they are
  // complex.
  constexpr index_t in = backward ? 2 : 1, out = backward ? 1 : 2;
  constexpr bool may_be_single = go_as_columns(length, 1, true);
  // Meeting a line again means reading its input a second time, so results must not have replaced
  // it by then.
  const bool may_meet_again = count >= lines && (!may_be_single || from != to);
  index_t line = 0;
  for (; may_meet_again ? line < count : count - line >= lines; line += lines) {
    const index_t first = std::min(line, count - lines);
    transform_columns<length, backward, V>(from + in * first, from_step, to + out * first, to_step, scale);
  }
  // The width is halved down to 4, then come single lines: 3 lines don't fill a vector of 8 or of
  // 4 and go one by one. Lengths that may not be single stop before that, so they need at least as
  // many lines as the narrowest vector tried.
  constexpr int fewer = lines > 4 ? lines / 2 : 1;
  if constexpr (fewer < lines && (fewer > 1 || may_be_single)) {
    if (line < count)
      transform_all_columns<length, backward, fewer>(from + in * line, from_step, to + out * line, to_step, count - line,
                                                     scale);
  }
}

template <class R>
struct direct_columns_of {
  template <int register_bytes>
  NUQ_INLINE_IN_CLONES static void run(int length, const R* from, index_t from_step, R* to, index_t to_step, index_t lines,
                                       bool backward, R scale) {
    // As many lines as a register has reals, since each lane belongs to another line.
    constexpr int together = register_bytes / sizeof(R);
    with_constant(length, direct_columns(), [&](auto n) __attribute__((always_inline)) {
      backward ? transform_all_columns<n, true, together>(from, from_step, to, to_step, lines, scale)
               : transform_all_columns<n, false, together>(from, from_step, to, to_step, lines, scale);
    });
  }
};

}  // namespace

// The direction is tested once, outside the loops over the lines, and each length gets loops of
// its own with n as a constant.
#define NUQ_DIRECT_REALS(R)                                                                                              \
  NUQ_PROCESSOR_CLONES void transform_direct_reals(int length, const R* from, index_t from_line, R* to, index_t to_line, \
                                                   index_t lines, bool backward, R scale) {                              \
    with_constant(length, direct_lengths(), [&](auto n) __attribute__((always_inline)) {                                 \
      if (backward)                                                                                                      \
        for (index_t l = 0; l < lines; ++l) transform_line<n, true>(from + l * from_line, to + l * to_line, scale);      \
      else                                                                                                               \
        for (index_t l = 0; l < lines; ++l) transform_line<n, false>(from + l * from_line, to + l * to_line, scale);     \
    });                                                                                                                  \
  }
#define NUQ_DIRECT_COLUMNS(R)                                                                                        \
  void transform_direct_columns(int length, const R* from, index_t from_step, R* to, index_t to_step, index_t lines, \
                                bool backward, R scale) {                                                            \
    own_registers<direct_columns_of<R>>::run(length, from, from_step, to, to_step, lines, backward, scale);          \
  }

// To hand on longer ones with all these arguments takes a few percent of their time.
using shortest_reals = std::integer_sequence<int, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12>;
// Entry points that take everything from the descriptor. The distances there count elements, so
// those on the complex side are doubled to count reals. A length outside shortest_reals is handed
// on, the others are transformed right here.
#define NUQ_DIRECT_LINES(name, R, backward)                                                                              \
  NUQ_PROCESSOR_CLONES int name(void* input, void* output, dfti_descriptor* d) {                                         \
    const R* from = static_cast<const R*>(input);                                                                        \
    R* to = static_cast<R*>(target(input, output, d));                                                                   \
    const R scale = d->scale<R>(backward);                                                                               \
    const int length = static_cast<int>(d->length);                                                                      \
    const index_t from_line = d->input_distance * (backward ? 2 : 1), to_line = d->output_distance * (backward ? 1 : 2); \
    if (!is_one_of(length, shortest_reals())) {                                                                          \
      transform_direct_reals(length, from, from_line, to, to_line, d->transforms, backward, scale);                      \
      return 0;                                                                                                          \
    }                                                                                                                    \
    with_constant(length, shortest_reals(), [&](auto n) __attribute__((always_inline)) {                                 \
      for (index_t l = 0; l < d->transforms; ++l, from += from_line, to += to_line)                                      \
        transform_line<n, backward>(from, to, scale);                                                                    \
    });                                                                                                                  \
    return 0;                                                                                                            \
  }
NUQ_DIRECT_REALS(float)
NUQ_DIRECT_REALS(double)
NUQ_DIRECT_COLUMNS(float)
NUQ_DIRECT_COLUMNS(double)
NUQ_DIRECT_LINES(direct_lines_forward_32, float, false)
NUQ_DIRECT_LINES(direct_lines_backward_32, float, true)
NUQ_DIRECT_LINES(direct_lines_forward, double, false)
NUQ_DIRECT_LINES(direct_lines_backward, double, true)

const dft_functions<dft_whole_fn> direct_lines{
    {direct_lines_backward_32, direct_lines_forward_32, direct_lines_backward, direct_lines_forward}};

}  // namespace nuq::fft
