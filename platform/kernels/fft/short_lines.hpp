#pragma once

#include <algorithm>
#include <utility>

#include "platform/kernels/fft/butterflies.hpp"
#include "platform/kernels/fft/lines.hpp"

// Lines so short that their elements fit into the processor's registers, any number of them. They are complex: `im` is 1 in
// both places.
namespace nuq::fft {

using short_lengths =
    std::integer_sequence<int, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 18, 20, 21, 22, 24, 25, 26, 27, 30>;
// Rows of reals in small planes.
using row_lengths =
    std::integer_sequence<int, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 18, 20, 21, 22, 24, 25, 27, 30>;
// Somewhat longer lines have a vector for every four elements, or three, which must follow each other.
using quartered_lengths = std::integer_sequence<int, 28, 32, 33, 36, 39, 40, 48, 60, 64, 80, 96, 100, 128>;

constexpr bool is_short(index_t length) { return is_one_of(length, short_lengths()); }
constexpr bool is_quartered(index_t length) { return is_one_of(length, quartered_lengths()); }
// The rows and columns of a folded line fit into registers themselves.
using folded_sides =
    std::integer_sequence<int, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 18, 20, 21, 24, 25, 27, 30, 32, 40>;
template <int... sides>
constexpr int longest_side(std::integer_sequence<int, sides...>) {
  return std::max({sides...});
}

#define NUQ_DECLARE_SHORT_LINES(R)                                                                                             \
  void transform_short_lines(int length, const place<R>& from, const place<R>& to, index_t lines, bool backward, R scale);     \
  /* Backward, columns of a real plane's frequencies, which follow each other in its rows. Of the first one and of */          \
  /* `highest`, which may be 0, only the first half counts; the imaginary parts of their results mean nothing. */              \
  void transform_short_columns(int length, const R* from, index_t from_line, R* to, index_t to_line, index_t columns,          \
                               index_t highest, R scale);                                                                      \
  /* Rows of n reals and their n / 2 + 1 frequencies, whose elements follow each other. What is read isn't written. */         \
  void transform_row_pairs(int n, const R* from, index_t from_line, R* to, index_t to_line, index_t rows, bool backward,       \
                           R scale);                                                                                           \
  void transform_quartered_lines(int length, const place<R>& from, const place<R>& to, index_t lines, bool backward, R scale); \
  void transform_folded_lines(const fold_plan<R>& plan, const place<R>& from, const place<R>& to, index_t lines,               \
                              bool backward, R scale);

NUQ_DECLARE_SHORT_LINES(float)
NUQ_DECLARE_SHORT_LINES(double)

// Fewer lines than that fill too few groups.
template <class R>
bool go_folded(const fold_plan<R>& fold, index_t lines) {
  return fold.rows > 0 && (fold.fills_lanes || lines < 4 * width<R>);
}

// Whether the lines were of one of these kinds, and are done.
template <class R>
bool transform_if_short(const line_plan<R>& plan, const place<R>& from, const place<R>& to, index_t lines, bool backward,
                        R scale) {
  if (from.im != 1 || to.im != 1) return false;
  const bool follow_each_other = from.step == 2 && to.step == 2;
  if (is_short(plan.length)) {
    transform_short_lines(static_cast<int>(plan.length), from, to, lines, backward, scale);
  } else if (follow_each_other && is_quartered(plan.length)) {
    transform_quartered_lines(static_cast<int>(plan.length), from, to, lines, backward, scale);
  } else if (follow_each_other && go_folded(plan.fold, lines)) {
    transform_folded_lines(plan.fold, from, to, lines, backward, scale);
  } else {
    return false;
  }
  return true;
}

}  // namespace nuq::fft
