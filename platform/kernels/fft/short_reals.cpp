#include "platform/kernels/fft/pairs.hpp"
#include "platform/kernels/fft/short_lines.hpp"

// Real lines: neighbouring reals are the parts of half as many complex elements.
namespace nuq::fft {
namespace {

template <class R>
using element = pairs<R, 1>;

// From transformed elements to twice the frequencies, and from frequencies to elements whose backward transform is the reals.
// The first element has both real frequencies, the first and the highest.
template <int half, class R>
NUQ_INLINE_IN_CLONES void combine(element<R>* x) {
  x[0].parts = typename element<R>::vector{x[0].parts[0] + x[0].parts[1], x[0].parts[0] - x[0].parts[1]};
#pragma clang loop unroll(full)
  for (int k = 1; k <= half / 2; ++k) {
    const element<R> mirrored = conj(x[half - k]), even = x[k] + mirrored;
    const element<R> odd = turned(times_minus_i(x[k] - mirrored), roots_of<2 * half>[k]);
    x[k] = even + odd;
    x[half - k] = conj(even - odd);
  }
}

template <int half, class R>
NUQ_INLINE_IN_CLONES void transform_reals(const R* from, R* to, bool backward, R scale) {
  using vector = typename element<R>::vector;
  const auto turn = turn_of<R, 1>(backward);
  element<R> x[half];
#pragma clang loop unroll(full)
  for (int j = 0; j < half; ++j) x[j] = {load_vector<vector>(from + 2 * j), turn};
  if (backward) {
    x[0].parts[1] = from[2 * half];
    combine<half>(x);
    transform<half>(x);
  } else {
    scale /= 2;
    transform<half>(x);
    combine<half>(x);
    const R first = x[0].parts[0], highest = x[0].parts[1];
    x[0].parts = vector{2 * first, 0};
    store_vector(to + 2 * half, vector{2 * scale * highest, 0});
  }
#pragma clang loop unroll(full)
  for (int j = 0; j < half; ++j) store_vector(to + 2 * j, x[j].parts * scale);
}

}  // namespace

#define NUQ_SHORT_REALS(R)                                                                                             \
  NUQ_PROCESSOR_CLONES void transform_short_reals(int half, const R* from, index_t from_line, R* to, index_t to_line,  \
                                                  index_t lines, bool backward, R scale) {                             \
    with_constant(half, short_lengths(), [&](auto n) __attribute__((always_inline)) {                                  \
      for (index_t l = 0; l < lines; ++l) transform_reals<n>(from + l * from_line, to + l * to_line, backward, scale); \
    });                                                                                                                \
  }
NUQ_SHORT_REALS(float)
NUQ_SHORT_REALS(double)

}  // namespace nuq::fft
