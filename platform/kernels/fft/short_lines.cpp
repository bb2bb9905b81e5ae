/*
 * Transforms many short complex lines, with one vector for each element and several lines side by
 * side in it. Both entries, for lines anywhere and for columns of a real plane's frequencies, end
 * in transform_group, which loads, lets its caller change the elements, transforms, scales and
 * stores. The number of lines together starts at what lines_together allows and halves down to
 * one, each width going on where the wider one stopped. load_all and store_all don't check the
 * layout for several lines at once; they rely on transform_lines_of to have done so.
 */
#include "platform/kernels/fft/short_lines.hpp"

#include "platform/kernels/fft/pairs.hpp"
#include "platform/kernels/own_registers.hpp"

namespace nuq::fft {
namespace {

// Neighbouring elements of one line, or of neighbouring lines, fill a vector.
template <class R>
NUQ_INLINE_IN_CLONES bool is_dense(const place<R>& p) {
  // Distances count reals, so 2 means neighbouring complex elements.
  return p.step == 2 || p.line == 2;
}

template <int length, int lines, class R>
NUQ_INLINE_IN_CLONES void load_all(const place<R>& from, typename pairs<R, lines>::vector* x) {
  using vector = typename pairs<R, lines>::vector;
  // Lines that stand apart are read along their length, at 2 * i rather than i * step, so their
  // step has to be 2. Turning them into one vector per element takes at least as many elements as
  // lines.
  if constexpr (lines > 1 && length >= lines) {
    if (from.line != 2) {
      return load_turned<length, lines>(
          x, [&](int l, int i) __attribute__((always_inline)) { return load_vector<vector>(from.at + l * from.line + 2 * i); });
    }
  }
#pragma clang loop unroll(full)
  // Left for a single line, or for neighbouring lines, where the vector at i * step already has
  // element i of each.
  for (int i = 0; i < length; ++i) x[i] = load_vector<vector>(from.at + i * from.step);
}
template <int length, int lines, class R>
NUQ_INLINE_IN_CLONES void store_all(const typename pairs<R, lines>::vector* x, const place<R>& to) {
  using vector = typename pairs<R, lines>::vector;
  // The choice is made apart from that in load_all, so lines may be read as rows and written as
  // columns.
  if constexpr (lines > 1 && length >= lines) {
    if (to.line != 2) {
      return store_turned<length, lines>(
          x, [&](int l, int i, vector v) __attribute__((always_inline)) { store_vector(to.at + l * to.line + 2 * i, v); });
    }
  }
#pragma clang loop unroll(full)
  for (int i = 0; i < length; ++i) store_vector(to.at + i * to.step, x[i]);
}

// `prepare` may change the elements once they are loaded.
template <int length, int lines, class R, class Prepare>
NUQ_INLINE_IN_CLONES void transform_group(const place<R>& from, const place<R>& to, bool backward, R scale,
                                          const Prepare& prepare) {
  using element = pairs<R, lines>;
  typename element::vector parts[length];
  load_all<length, lines>(from, parts);
  prepare(parts);
  element x[length];
  const auto turn = turn_of<R, lines>(backward);
#pragma clang loop unroll(full)
  for (int i = 0; i < length; ++i) x[i] = {parts[i], turn};
  transform<length>(x);
#pragma clang loop unroll(full)
  for (int i = 0; i < length; ++i) parts[i] = x[i].parts * scale;
  // The whole group has been loaded by now, so it may be written over the lines it came from.
  store_all<length, lines>(parts, to);
}

// As many lines side by side as fill a vector, then half as many, down to one.
template <int length, int together, class R>
NUQ_INLINE_IN_CLONES void transform_lines_of(place<R> from, place<R> to, index_t lines, bool backward, R scale) {
  const bool are_columns = from.line == 2 && to.line == 2;
  // Columns on both sides need no turning, so even a length below `together` fills vectors.
  // Otherwise length 3 has to wait until `together` has come down from 4 to 2. A single line goes
  // with any distances.
  const bool fill_vectors = together == 1 || are_columns || (length >= together && is_dense(from) && is_dense(to));
  // 13 lines from together = 8 on make groups of 8, 4 and 1.
  for (; fill_vectors && lines >= together; lines -= together) {
    transform_group<length, together>(from, to, backward, scale, [](auto*) {});
    from.at += together * from.line;
    to.at += together * to.line;
  }
  if constexpr (together > 1) transform_lines_of<length, together / 2>(from, to, lines, backward, scale);
}

// Twice the first half of a line that leads to reals has the same real parts as both halves. Elements that repeat themselves
// are real, whatever stands in the place of their imaginary parts.
template <int length, class V, class W>
NUQ_INLINE_IN_CLONES void double_first_half(V* x, W lines, W imaginary) {
#pragma clang loop unroll(full)
  for (int i = 0; i < length; ++i) {
    // Length 8: elements 0 and 4 lose their imaginary parts, 1 to 3 are doubled, 5 to 7 become
    // zero. Length 5: only 0 is real, 1 and 2 are doubled, 3 and 4 become zero.
    if (2 * i % length == 0) {
      x[i] = (V)((W)x[i] & ~(lines & imaginary));
    } else if (2 * i < length) {
      // `lines` is all ones in the columns concerned and zero in the others, which thus get zero
      // added and keep their values.
      x[i] += (V)((W)x[i] & lines);
    } else {
      x[i] = (V)((W)x[i] & ~lines);
    }
  }
}

template <int length, int together, class R>
NUQ_INLINE_IN_CLONES void transform_columns_of(const R* from, index_t from_line, R* to, index_t to_line, index_t column,
                                               index_t columns, index_t highest, R scale) {
  using words = typename pairs<R, together>::words;
  using word = typename pairs<R, together>::word;
  words numbers, imaginary;
#pragma clang loop unroll(full)
  // For two columns, `numbers` is 0, 0, 1, 1 and `imaginary` is 0, -1, 0, -1, where -1 is a mask
  // of ones.
  for (int i = 0; i < 2 * together; ++i) numbers[i] = i / 2, imaginary[i] = -(i % 2);
  for (; columns - column >= together; column += together) {
    // Groups without the first or the highest column skip the masking.
    const bool has_edge = column == 0 || (column <= highest && highest < column + together);
    // The first test can hold only for column = 0. For column = 8, highest = 10 and together = 4,
    // the second one marks number 2, which is words 4 and 5. If `highest` is 0, both mark the same
    // column, which is still doubled just once.
    const words edges = (numbers == static_cast<word>(-column)) | (numbers == static_cast<word>(highest - column));
    // A place has no const pointer, but `start` is only loaded from. Its line of 2 keeps load_all
    // from turning, whatever the length.
    const place<R> start{const_cast<R*>(from) + 2 * column, from_line, 1, 2}, end{to + 2 * column, to_line, 1, 2};
    transform_group<length, together>(start, end, true, scale, [=](auto* x) __attribute__((always_inline)) {
      if (has_edge) double_first_half<length>(x, edges, imaginary);
    });
  }
  // `column` goes on counting from the plane's first column, because the edges are found by it.
  if constexpr (together > 1)
    transform_columns_of<length, together / 2>(from, from_line, to, to_line, column, columns, highest, scale);
}

// Elements of the shortest lines fill the registers only if a vector lies in several.
template <class R>
constexpr int lines_together(int length, int register_bytes) {
  // Registers of 64 bytes take 8 lines of float or 4 of double. The lower limit of 1 is where the
  // halving ends.
  return std::max<int>((length <= 4 ? vector_bytes : register_bytes) / (2 * sizeof(R)), 1);
}

template <class R>
struct short_lines {
  template <int register_bytes>
  NUQ_INLINE_IN_CLONES static void run(int length, const place<R>& from, const place<R>& to, index_t lines, bool backward,
                                       R scale) {
    // The length becomes a constant here, which the array sizes and the unrolled loops need.
    with_constant(length, short_lengths(), [&](auto n) __attribute__((always_inline)) {
      transform_lines_of<n, lines_together<R>(n, register_bytes)>(from, to, lines, backward, scale);
    });
  }
};
template <class R>
struct short_columns {
  template <int register_bytes>
  NUQ_INLINE_IN_CLONES static void run(int length, const R* from, index_t from_line, R* to, index_t to_line, index_t columns,
                                       index_t highest, R scale) {
    with_constant(length, short_lengths(), [&](auto n) __attribute__((always_inline)) {
      transform_columns_of<n, lines_together<R>(n, register_bytes)>(from, from_line, to, to_line, 0, columns, highest, scale);
    });
  }
};

}  // namespace

#define NUQ_SHORT_LINES(R)                                                                                                  \
  void transform_short_lines(int length, const place<R>& from, const place<R>& to, index_t lines, bool backward, R scale) { \
    own_registers<short_lines<R>>::run(length, from, to, lines, backward, scale);                                           \
  }                                                                                                                         \
  void transform_short_columns(int length, const R* from, index_t from_line, R* to, index_t to_line, index_t columns,       \
                               index_t highest, R scale) {                                                                  \
    own_registers<short_columns<R>>::run(length, from, from_line, to, to_line, columns, highest, scale);                    \
  }
NUQ_SHORT_LINES(float)
NUQ_SHORT_LINES(double)

}  // namespace nuq::fft
