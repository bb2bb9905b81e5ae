#include <algorithm>

#include "platform/kernels/fft/pairs.hpp"
#include "platform/kernels/fft/short_lines.hpp"

// The rows of a small plane of reals. Two of them are the parts of one complex line, whose frequencies k and n - k have what
// belongs to either row.
namespace nuq::fft {
namespace {

template <class R, int lines>
struct row_vector {
  typedef R type __attribute__((vector_size(lines * sizeof(R))));
};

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
  index_t line, last;
  NUQ_INLINE_IN_CLONES R* operator()(index_t row) const { return at + std::min(row, last) * line; }
};

template <int n, int lines, class R>
NUQ_INLINE_IN_CLONES void transform_group(const plane_rows<const R>& from, const plane_rows<R>& to, index_t row, bool backward,
                                          R scale) {
  using element = pairs<R, lines>;
  using vector = typename element::vector;
  using reals = typename row_vector<R, lines>::type;
  constexpr int count = n / 2 + 1;
  constexpr auto all = std::make_index_sequence<2 * lines>();
  constexpr auto half = std::make_index_sequence<lines>();
  const auto turn = turn_of<R, lines>(backward);
  element x[n];
  vector parts[n], even[count], odd[count];
  if (backward) {
    load_turned<count, lines>(
        even, [&](int l, int i) __attribute__((always_inline)) { return load_vector<vector>(from(row + 2 * l) + 2 * i); });
    load_turned<count, lines>(
        odd, [&](int l, int i) __attribute__((always_inline)) { return load_vector<vector>(from(row + 2 * l + 1) + 2 * i); });
#pragma clang loop unroll(full)
    for (int k = 0; k < count; ++k) {
      const bool is_real = 2 * k % n == 0;
      const element a{even[k], turn}, b{odd[k], turn};
      const element i_b = times_minus_i(is_real ? real_part(b) : b);  // backward, i takes the place of -i
      x[k] = (is_real ? real_part(a) : a) + i_b;
      if (!is_real) x[n - k] = conj(a - i_b);
    }
  } else {
    load_turned<n, lines>(parts, [&](int l, int i) __attribute__((always_inline)) {
      return interleaved<vector>(load_vector<reals>(from(row + 2 * l) + i), load_vector<reals>(from(row + 2 * l + 1) + i), all);
    });
#pragma clang loop unroll(full)
    for (int i = 0; i < n; ++i) x[i] = {parts[i], turn};
  }
  transform<n>(x);
  if (backward) {
#pragma clang loop unroll(full)
    for (int i = 0; i < n; ++i) parts[i] = x[i].parts * scale;
    store_turned<n, lines>(parts, [&](int l, int i, vector v) __attribute__((always_inline)) {
      store_vector(to(row + 2 * l) + i, every_second<0, reals>(v, half));
      store_vector(to(row + 2 * l + 1) + i, every_second<1, reals>(v, half));
    });
    return;
  }
#pragma clang loop unroll(full)
  for (int k = 0; k < count; ++k) {
    const element mirrored = conj(x[(n - k) % n]);
    even[k] = (x[k] + mirrored).parts * (scale / 2);
    odd[k] = times_minus_i(x[k] - mirrored).parts * (scale / 2);
  }
  store_turned<count, lines>(
      even, [&](int l, int i, vector v) __attribute__((always_inline)) { store_vector(to(row + 2 * l) + 2 * i, v); });
  store_turned<count, lines>(
      odd, [&](int l, int i, vector v) __attribute__((always_inline)) { store_vector(to(row + 2 * l + 1) + 2 * i, v); });
}

// Groups as wide as a vector or a row allows, the last one as narrow as the rest.
template <int n, int lines, class R>
NUQ_INLINE_IN_CLONES void transform_rows(const plane_rows<const R>& from, const plane_rows<R>& to, index_t row, bool backward,
                                         R scale) {
  if constexpr (n / 2 + 1 >= lines) {
    for (; to.last - row >= lines || (lines == 1 && row <= to.last); row += 2 * lines)
      transform_group<n, lines>(from, to, row, backward, scale);
  }
  if constexpr (lines > 1) transform_rows<n, lines / 2>(from, to, row, backward, scale);
}

}  // namespace

#define NUQ_ROW_PAIRS(R)                                                                                                       \
  NUQ_PROCESSOR_CLONES void transform_row_pairs(int n, const R* from, index_t from_line, R* to, index_t to_line, index_t rows, \
                                                bool backward, R scale) {                                                      \
    with_constant(n, row_lengths(), [&](auto length) __attribute__((always_inline)) {                                          \
      transform_rows<length, vector_bytes / (2 * sizeof(R))>(plane_rows<const R>{from, from_line, rows - 1},                   \
                                                             plane_rows<R>{to, to_line, rows - 1}, 0, backward, scale);        \
    });                                                                                                                        \
  }
NUQ_ROW_PAIRS(float)
NUQ_ROW_PAIRS(double)

}  // namespace nuq::fft
