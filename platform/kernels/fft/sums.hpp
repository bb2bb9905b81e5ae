#pragma once

#include <algorithm>

#include "platform/kernels/fft/butterflies.hpp"

// Short lines by the sums that define their frequencies: with whole vectors of these, that takes less time than a way around
// the sums, and each line stays by itself.
namespace nuq::fft {

// Reals whose cosines and sines are constants, and those among them whose lines may be neighbours.
using direct_lengths = std::integer_sequence<int, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22,
                                             23, 24, 25, 26, 27, 28, 29, 30, 31>;
using direct_columns = std::integer_sequence<int, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16>;
// Single complex lines that take no longer than to find out where they have neighbours.
using shortest_lengths = std::integer_sequence<int, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15>;

// From so many on, lines with small factors go better side by side.
inline constexpr index_t many_lines = 4;
constexpr bool go_directly(index_t reals, index_t lines) {
  const bool is_short = reals % 2 != 0 || reals <= 12;
  return is_one_of(reals, direct_lengths()) && (is_short || lines < (reals <= 16 ? 64 : many_lines));
}
// Longer ones fill vectors, of which the last meets some lines again: they are at least four, and not in place.
constexpr bool go_as_columns(index_t reals, index_t lines, bool in_place) {
  return is_one_of(reals, direct_columns()) && (reals <= 8 || (lines >= 4 && !in_place));
}

// Others have a table in their plan.
constexpr bool has_large_prime(index_t length) {
  for (const int prime : {2, 3, 5, 7, 11, 13}) {
    while (length % prime == 0) length /= prime;
  }
  return length > 1;
}
inline constexpr index_t longest_summed = 95;  // its frequencies fill 12 vectors
constexpr bool have_sums(index_t reals) {
  return reals >= 32 && reals <= longest_summed && (reals % 2 != 0 || reals < 56 || has_large_prime(reals));
}
constexpr bool go_by_sums(index_t reals, index_t lines) {
  return have_sums(reals) && (lines < many_lines || (reals % 2 != 0 && (reals < 48 || has_large_prime(reals))));
}
template <class R>
constexpr bool has_sums(index_t length) {
  return length >= std::max(13, width<R>) && length <= 64 && (length <= 27 || length == 30 || has_large_prime(length));
}

// Elements follow each other, except in columns; lines begin so many numbers apart.
#define NUQ_DECLARE_SUMS(R)                                                                                               \
  void transform_direct_reals(int length, const R* from, index_t from_line, R* to, index_t to_line, index_t lines,        \
                              bool backward, R scale);                                                                    \
  void transform_direct_columns(int length, const R* from, index_t from_step, R* to, index_t to_step, index_t lines,      \
                                bool backward, R scale);                                                                  \
  void sum_reals(const R* table, index_t length, const R* from, index_t from_line, R* to, index_t to_line, index_t lines, \
                 bool backward, R scale);                                                                                 \
  void sum_lines(const R* table, index_t length, const R* from, index_t from_line, R* to, index_t to_line, index_t lines, \
                 bool backward, R scale);
NUQ_DECLARE_SUMS(float)
NUQ_DECLARE_SUMS(double)

}  // namespace nuq::fft
