#pragma once

#include <algorithm>
#include <initializer_list>

#include "platform/kernels/fft/lines.hpp"

// Lines so short that their elements fit into the processor's registers, any number of them. They are complex: `im` is 1 in
// both places.
namespace nuq::fft {

constexpr bool is_one_of(index_t length, std::initializer_list<int> lengths) {
  return std::find(lengths.begin(), lengths.end(), length) != lengths.end();
}

#define NUQ_SHORT_LENGTHS                                                                                               \
  NUQ_SHORT(1)                                                                                                          \
  NUQ_SHORT(2) NUQ_SHORT(3) NUQ_SHORT(4) NUQ_SHORT(5) NUQ_SHORT(6) NUQ_SHORT(7) NUQ_SHORT(8) NUQ_SHORT(9) NUQ_SHORT(10) \
      NUQ_SHORT(11) NUQ_SHORT(12) NUQ_SHORT(15) NUQ_SHORT(16)
// Somewhat longer ones have a vector for every four elements, which must follow each other.
#define NUQ_QUARTERED_LENGTHS                                                                                 \
  NUQ_QUARTERED(20)                                                                                           \
  NUQ_QUARTERED(24) NUQ_QUARTERED(28) NUQ_QUARTERED(32) NUQ_QUARTERED(36) NUQ_QUARTERED(40) NUQ_QUARTERED(48) \
      NUQ_QUARTERED(60) NUQ_QUARTERED(64) NUQ_QUARTERED(80) NUQ_QUARTERED(96) NUQ_QUARTERED(100) NUQ_QUARTERED(128)

#define NUQ_SHORT(length) length,
constexpr bool is_short(index_t length) { return is_one_of(length, {NUQ_SHORT_LENGTHS}); }
#undef NUQ_SHORT
#define NUQ_QUARTERED(length) length,
constexpr bool is_quartered(index_t length) { return is_one_of(length, {NUQ_QUARTERED_LENGTHS}); }
#undef NUQ_QUARTERED

#define NUQ_DECLARE_SHORT_LINES(R)                                                                                         \
  void transform_short_lines(int length, const place<R>& from, const place<R>& to, index_t lines, bool backward, R scale); \
  /* One real line of twice the length and its frequencies, each element behind the other. */                              \
  void transform_short_reals(int half, const R* from, R* to, bool backward, R scale);                                      \
  void transform_quartered_lines(int length, const place<R>& from, const place<R>& to, index_t lines, bool backward, R scale);

NUQ_DECLARE_SHORT_LINES(float)
NUQ_DECLARE_SHORT_LINES(double)

// Whether the line was one of both kinds, and is done.
template <class R>
bool transform_if_short(index_t length, const place<R>& from, const place<R>& to, index_t lines, bool backward, R scale) {
  if (from.im != 1 || to.im != 1) return false;
  if (is_short(length)) {
    transform_short_lines(static_cast<int>(length), from, to, lines, backward, scale);
  } else if (from.step == 2 && to.step == 2 && is_quartered(length)) {
    transform_quartered_lines(static_cast<int>(length), from, to, lines, backward, scale);
  } else {
    return false;
  }
  return true;
}

}  // namespace nuq::fft
