#include "platform/kernels/fft/short_lines.hpp"

#include "platform/kernels/fft/pairs.hpp"

namespace nuq::fft {
namespace {

template <int length, int lines, class R>
NUQ_INLINE_IN_CLONES void load_all(const place<R>& from, typename pairs<R, lines>::vector* x) {
  using vector = typename pairs<R, lines>::vector;
  if (lines == 1 || from.line == 2) {
#pragma clang loop unroll(full)
    for (int i = 0; i < length; ++i) x[i] = load_vector<vector>(from.at + i * from.step);
  } else if (length % lines == 0 && from.step == 2) {
#pragma clang loop unroll(full)
    for (int i = 0; i + lines <= length; i += lines) {
#pragma clang loop unroll(full)
      for (int l = 0; l < lines; ++l) x[i + l] = load_vector<vector>(from.at + l * from.line + 2 * i);
      if constexpr (lines > 1) turn_square<lines>(x + i);
    }
  } else {
#pragma clang loop unroll(full)
    for (int i = 0; i < length; ++i) {
#pragma clang loop unroll(full)
      for (int l = 0; l < lines; ++l) {
        const R* const element = from.at + i * from.step + l * from.line;
        x[i][2 * l] = element[0];
        x[i][2 * l + 1] = element[1];
      }
    }
  }
}
template <int length, int lines, class R>
NUQ_INLINE_IN_CLONES void store_all(typename pairs<R, lines>::vector* x, const place<R>& to) {
  if (lines == 1 || to.line == 2) {
#pragma clang loop unroll(full)
    for (int i = 0; i < length; ++i) store_vector(to.at + i * to.step, x[i]);
  } else if (length % lines == 0 && to.step == 2) {
#pragma clang loop unroll(full)
    for (int i = 0; i + lines <= length; i += lines) {
      if constexpr (lines > 1) turn_square<lines>(x + i);
#pragma clang loop unroll(full)
      for (int l = 0; l < lines; ++l) store_vector(to.at + l * to.line + 2 * i, x[i + l]);
    }
  } else {
#pragma clang loop unroll(full)
    for (int i = 0; i < length; ++i) {
#pragma clang loop unroll(full)
      for (int l = 0; l < lines; ++l) {
        R* const element = to.at + i * to.step + l * to.line;
        element[0] = x[i][2 * l];
        element[1] = x[i][2 * l + 1];
      }
    }
  }
}

template <int length, int lines, class R>
NUQ_INLINE_IN_CLONES void transform_group(const place<R>& from, const place<R>& to, bool backward, R scale) {
  using element = pairs<R, lines>;
  typename element::vector parts[length];
  load_all<length, lines>(from, parts);
  element x[length];
  const auto turn = turn_of<R, lines>(backward);
#pragma clang loop unroll(full)
  for (int i = 0; i < length; ++i) x[i] = {parts[i], turn};
  transform<length>(x);
#pragma clang loop unroll(full)
  for (int i = 0; i < length; ++i) parts[i] = x[i].parts * scale;
  store_all<length, lines>(parts, to);
}

template <int length, class R>
NUQ_INLINE_IN_CLONES void transform_lines_of(place<R> from, place<R> to, index_t lines, bool backward, R scale) {
  constexpr int together = vector_bytes / (2 * sizeof(R));
  for (; lines >= together; lines -= together) {
    transform_group<length, together>(from, to, backward, scale);
    from.at += together * from.line;
    to.at += together * to.line;
  }
  for (; lines > 0; --lines) {
    transform_group<length, 1>(from, to, backward, scale);
    from.at += from.line;
    to.at += to.line;
  }
}

}  // namespace

#define NUQ_SHORT_LINES(R)                                                                                                  \
  NUQ_PROCESSOR_CLONES void transform_short_lines(int length, const place<R>& from, const place<R>& to, index_t lines,      \
                                                  bool backward, R scale) {                                                 \
    with_constant(length, short_lengths(),                                                                                  \
                  [&](auto n) __attribute__((always_inline)) { transform_lines_of<n>(from, to, lines, backward, scale); }); \
  }
NUQ_SHORT_LINES(float)
NUQ_SHORT_LINES(double)

}  // namespace nuq::fft
