#include "platform/kernels/fft/pairs.hpp"
#include "platform/kernels/fft/short_lines.hpp"

namespace nuq::fft {
namespace {

constexpr int together = 4;  // elements in a vector
constexpr int columns_of(int length) { return length % 4 == 0 ? 4 : 3; }

// Element j1 + columns·j2 of a line of columns·rows stands in column j1 of row j2, and each column is transformed. For each
// frequency k2 of these: the factors of the columns, once for the real and once for the imaginary part.
template <class R>
struct alignas(64) column_factors {
  R cos[2 * together], sin[2 * together];
};
template <class R, int rows, int columns>
inline constexpr auto factors_of = [] {
  std::array<column_factors<R>, rows> factors{};
  for (int k2 = 0; k2 < rows; ++k2) {
    for (int i = 0; i < 2 * columns; ++i) {
      const auto exact = root_of_unity(i / 2 * k2, columns * rows);
      factors[k2].cos[i] = static_cast<R>(exact.real());
      factors[k2].sin[i] = static_cast<R>(-exact.imag());
    }
  }
  return factors;
}();

// A row of three with the next row's first element, or the last one with the element before it, which then goes behind it.
template <int columns, class V, class R>
NUQ_INLINE_IN_CLONES V load_row(const R* row, bool is_last) {
  if (columns == together || !is_last) return load_vector<V>(row);
  const V shifted = load_vector<V>(row - 2);
  return __builtin_shufflevector(shifted, shifted, 2, 3, 4, 5, 6, 7, 0, 1);
}

template <int rows, int columns, class R>
NUQ_INLINE_IN_CLONES void transform_line(const R* from, R* to, bool backward, R scale) {
  using element = pairs<R, together>;
  using vector = typename element::vector;
  const auto turn = turn_of<R, together>(backward);
  element x[rows];
#pragma clang loop unroll(full)
  for (int j = 0; j < rows; ++j) x[j] = {load_row<columns, vector>(from + 2 * columns * j, j == rows - 1) * scale, turn};
  transform<rows>(x);
#pragma clang loop unroll(full)
  for (int k = 1; k < rows; ++k) {
    const column_factors<R>& factors = factors_of<R, rows, columns>[k];
    x[k].parts = x[k].parts * load_vector<vector>(factors.cos) + times_minus_i(x[k]).parts * load_vector<vector>(factors.sin);
  }
  // Four frequencies of the columns at once, the last ones twice if need be. Frequency k1 of a row goes to k2 + rows·k1.
#pragma clang loop unroll(full)
  for (int group = 0; group < rows; group += together) {
    const int k2 = group + together <= rows ? group : rows - together;
    vector v[together];
#pragma clang loop unroll(full)
    for (int i = 0; i < together; ++i) v[i] = x[k2 + i].parts;
    turn_square<together>(v);
    element y[columns];
#pragma clang loop unroll(full)
    for (int i = 0; i < columns; ++i) y[i] = {v[i], turn};
    butterfly<columns>(y);
#pragma clang loop unroll(full)
    for (int k1 = 0; k1 < columns; ++k1) store_vector(to + 2 * (k2 + rows * k1), y[k1].parts);
  }
}

}  // namespace

#define NUQ_QUARTERED_LINES(R)                                                                                             \
  NUQ_PROCESSOR_CLONES void transform_quartered_lines(int length, const place<R>& from, const place<R>& to, index_t lines, \
                                                      bool backward, R scale) {                                            \
    with_constant(length, quartered_lengths(), [&](auto n) __attribute__((always_inline)) {                                \
      for (index_t l = 0; l < lines; ++l)                                                                                  \
        transform_line<n / columns_of(n), columns_of(n)>(from.at + l * from.line, to.at + l * to.line, backward, scale);   \
    });                                                                                                                    \
  }
NUQ_QUARTERED_LINES(float)
NUQ_QUARTERED_LINES(double)

}  // namespace nuq::fft
