#pragma once

#include "platform/kernels/fft/lines.hpp"

// Lines so short that their elements fit into the processor's registers, any number of them. They are complex: `im` is 1 in
// both places.
namespace nuq::fft {

constexpr bool is_short(index_t length) { return length <= 16 && length != 13 && length != 14; }

// Somewhat longer ones have a vector for every four elements, which must follow each other.
constexpr bool is_quartered(index_t length) {
  switch (length) {
    case 20:
    case 24:
    case 28:
    case 32:
    case 36:
    case 40:
    case 48:
    case 60:
    case 64:
    case 80:
    case 96:
    case 100:
    case 128: return true;
    default: return false;
  }
}

#define NUQ_DECLARE_SHORT_LINES(R)                                                                                         \
  void transform_short_lines(int length, const place<R>& from, const place<R>& to, index_t lines, bool backward, R scale); \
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
