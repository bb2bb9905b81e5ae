/*
 * Turns rows of reals into their n / 2 + 1 frequencies, or back, with one complex transform for
 * two rows and several such pairs side by side in a vector. Forward, load_reals joins the rows,
 * transform works on them and split_rows takes the frequencies apart; backward the order is
 * join_rows, transform, store_reals. A group passes through a local array of n elements, so it has
 * read all its rows before it writes one. The direction sits in the turn that the elements get on
 * loading, and transform itself isn't told.
 */
#include <algorithm>

#include "platform/kernels/fft/pairs.hpp"
#include "platform/kernels/fft/short_lines.hpp"
#include "platform/kernels/own_registers.hpp"

// The rows of a small plane of reals. Two of them are the parts of one complex line, whose frequencies k and n - k have what
// belongs to either row.
namespace nuq::fft {
namespace {

template <class R, int lines>
struct row_vector {
  typedef R type __attribute__((vector_size(lines * sizeof(R))));
};

// For lines = 2 the indices are 0, 2, 1, 3: the even row's reals take the real places, the odd
// row's the imaginary ones.
template <class V, class H, std::size_t... i>
NUQ_INLINE_IN_CLONES V interleaved(H even, H odd, std::index_sequence<i...>) {
  return __builtin_shufflevector(even, odd, (i / 2 + i % 2 * (sizeof...(i) / 2))...);
}
template <int part, class H, class V, std::size_t... i>
NUQ_INLINE_IN_CLONES H every_second(V v, std::index_sequence<i...>) {
  return __builtin_shufflevector(v, v, (2 * i + part)...);
}
template <class R, int lines>
NUQ_INLINE_IN_CLONES pairs<R, lines> real_part(pairs<R, lines> a) {
  return (a + conj(a)) * R(0.5);
}

// `lines` pairs of rows from `row` on. Where there are fewer, the last row stands in for the others.
template <class R>
struct plane_rows {
  R* at;
  // `line` is the distance between rows in reals, and `last` the highest row that exists.
  index_t line, last;
  // The limit keeps a group wider than the remaining rows inside the plane. A repeated row gives
  // the same result up to rounding, so the last row may be stored more than once.
  NUQ_INLINE_IN_CLONES R* operator()(index_t row) const { return at + std::min(row, last) * line; }
};

template <int n, int lines, class R>
NUQ_INLINE_IN_CLONES void load_reals(const plane_rows<const R>& from, index_t row, pairs<R, lines>* x) {
  using vector = typename pairs<R, lines>::vector;
  using reals = typename row_vector<R, lines>::type;
  const auto turn = turn_of<R, lines>(false);
  vector parts[n];
  // What is loaded for l and i has neighbouring elements of one pair of rows. Turned, parts[i] has
  // element i of all pairs, as transform needs it.
  load_turned<n, lines>(parts, [&](int l, int i) __attribute__((always_inline)) {
    const reals even = load_vector<reals>(from(row + 2 * l) + i), odd = load_vector<reals>(from(row + 2 * l + 1) + i);
    return interleaved<vector>(even, odd, std::make_index_sequence<2 * lines>());
  });
#pragma clang loop unroll(full)
  for (int i = 0; i < n; ++i) x[i] = {parts[i], turn};
}
template <int n, int lines, class R>
NUQ_INLINE_IN_CLONES void store_reals(const pairs<R, lines>* x, const plane_rows<R>& to, index_t row, R scale) {
  using vector = typename pairs<R, lines>::vector;
  using reals = typename row_vector<R, lines>::type;
  vector parts[n];
#pragma clang loop unroll(full)
  for (int i = 0; i < n; ++i) parts[i] = x[i].parts * scale;
  store_turned<n, lines>(parts, [&](int l, int i, vector v) __attribute__((always_inline)) {
    store_vector(to(row + 2 * l) + i, every_second<0, reals>(v, std::make_index_sequence<lines>()));
    store_vector(to(row + 2 * l + 1) + i, every_second<1, reals>(v, std::make_index_sequence<lines>()));
  });
}

// Frequencies of every second row from `row` on.
template <int count, class V, class R>
NUQ_INLINE_IN_CLONES void load_frequencies(const plane_rows<const R>& from, index_t row, V* x) {
  load_turned<count, sizeof(V) / (2 * sizeof(R))>(
      x, [&](int l, int i) __attribute__((always_inline)) { return load_vector<V>(from(row + 2 * l) + 2 * i); });
}
template <int count, class V, class R>
NUQ_INLINE_IN_CLONES void store_frequencies(const V* x, const plane_rows<R>& to, index_t row) {
  store_turned<count, sizeof(V) / (2 * sizeof(R))>(
      x, [&](int l, int i, V v) __attribute__((always_inline)) { store_vector(to(row + 2 * l) + 2 * i, v); });
}

// An even row's frequencies plus i times an odd one's. Backward, i takes the place of -i.
template <int n, int lines, class R>
NUQ_INLINE_IN_CLONES void join_rows(const plane_rows<const R>& from, index_t row, pairs<R, lines>* x) {
  // n = 8 has five frequencies: k = 1, 2, 3 also fill 7, 6, 5, while 0 and 4 stand alone. n = 5
  // has three: k = 1, 2 also fill 4, 3.
  constexpr int count = n / 2 + 1;
  const auto turn = turn_of<R, lines>(true);
  typename pairs<R, lines>::vector even[count], odd[count];
  load_frequencies<count>(from, row, even);
  load_frequencies<count>(from, row + 1, odd);
#pragma clang loop unroll(full)
  for (int k = 0; k < count; ++k) {
    // These frequencies are their own mirror images and real for a real row. An imaginary part
    // left in one row would, after the factor i, leak into the other row's reals.
    const bool is_real = 2 * k % n == 0;
    const pairs<R, lines> a{even[k], turn}, b{odd[k], turn}, i_b = times_minus_i(is_real ? real_part(b) : b);
    x[k] = (is_real ? real_part(a) : a) + i_b;
    // conj(a - i b) is conj(a) + i conj(b), the joined frequency n - k of two real rows.
    if (!is_real) x[n - k] = conj(a - i_b);
  }
}
template <int n, int lines, class R>
NUQ_INLINE_IN_CLONES void split_rows(const pairs<R, lines>* x, const plane_rows<R>& to, index_t row, R scale) {
  constexpr int count = n / 2 + 1;
  typename pairs<R, lines>::vector even[count], odd[count];
#pragma clang loop unroll(full)
  for (int k = 0; k < count; ++k) {
    // The remainder takes k = 0 to x[0], as x[n] doesn't exist. With x[k] = a + i b, `mirrored` is
    // a - i b, so the sum is 2a and the difference 2i b; hence half the scale.
    const pairs<R, lines> mirrored = conj(x[(n - k) % n]);
    even[k] = (x[k] + mirrored).parts * (scale / 2);
    odd[k] = times_minus_i(x[k] - mirrored).parts * (scale / 2);
  }
  store_frequencies<count>(even, to, row);
  store_frequencies<count>(odd, to, row + 1);
}

template <int n, int lines, class R>
NUQ_INLINE_IN_CLONES void transform_group(const plane_rows<const R>& from, const plane_rows<R>& to, index_t row, bool backward,
                                          R scale) {
  pairs<R, lines> x[n];
  backward ? join_rows<n, lines>(from, row, x) : load_reals<n, lines>(from, row, x);
  transform<n>(x);
  backward ? store_reals<n, lines>(x, to, row, scale) : split_rows<n, lines>(x, to, row, scale);
}

// Groups as wide as a vector or a row allows, the last one as narrow as the rest.
template <int n, int lines, class R>
NUQ_INLINE_IN_CLONES void transform_rows(const plane_rows<const R>& from, const plane_rows<R>& to, index_t row, bool backward,
                                         R scale) {
  // A vector of `lines` frequencies must fit into a row. n = 5 has 3 of them, so groups of 4 pairs
  // are left out and those of 2 do the work.
  if constexpr (n / 2 + 1 >= lines) {
    // A group runs if more than half of its 2 * lines rows exist; otherwise half the width is
    // enough. With 13 rows and lines = 4, the group at row 8 has 12 - 8 >= 4 and repeats row 12
    // three times; with 12 rows, lines = 2 takes rows 8 to 11.
    for (; to.last - row >= lines || (lines == 1 && row <= to.last); row += 2 * lines)
      transform_group<n, lines>(from, to, row, backward, scale);
  }
  if constexpr (lines > 1) transform_rows<n, lines / 2>(from, to, row, backward, scale);
}

template <class R>
struct row_pairs {
  template <int register_bytes>
  NUQ_INLINE_IN_CLONES static void run(int n, const R* from, index_t from_line, R* to, index_t to_line, index_t rows,
                                       bool backward, R scale) {
    const plane_rows<const R> source{from, from_line, rows - 1};
    const plane_rows<R> target{to, to_line, rows - 1};
    with_constant(n, row_lengths(), [&](auto length) __attribute__((always_inline)) {
      transform_rows<length, register_bytes / (2 * sizeof(R))>(source, target, 0, backward, scale);
    });
  }
};

}  // namespace

void transform_row_pairs(int n, const float* from, index_t from_line, float* to, index_t to_line, index_t rows, bool backward,
                         float scale) {
  own_registers<row_pairs<float>>::run(n, from, from_line, to, to_line, rows, backward, scale);
}
void transform_row_pairs(int n, const double* from, index_t from_line, double* to, index_t to_line, index_t rows, bool backward,
                         double scale) {
  own_registers<row_pairs<double>>::run(n, from, from_line, to, to_line, rows, backward, scale);
}

}  // namespace nuq::fft
