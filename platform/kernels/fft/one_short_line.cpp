#include "platform/kernels/fft/pairs.hpp"
#include "platform/kernels/fft/sums.hpp"

// A single line that takes no longer than to find out where its neighbours are.
namespace nuq::fft {
namespace {

template <int length, class R>
NUQ_INLINE_IN_CLONES void transform_line(const R* from, R* to, bool backward, R scale) {
  using vector = typename pairs<R, 1>::vector;
  const auto turn = turn_of<R, 1>(backward);
  pairs<R, 1> x[length];
#pragma clang loop unroll(full)
  for (int i = 0; i < length; ++i) x[i] = {load_vector<vector>(from + 2 * i), turn};
  transform<length>(x);
#pragma clang loop unroll(full)
  for (int i = 0; i < length; ++i) store_vector(to + 2 * i, x[i].parts * scale);
}

}  // namespace

#define NUQ_ONE_SHORT_LINE(R)                                                                                    \
  NUQ_PROCESSOR_CLONES void transform_one_short_line(int length, const R* from, R* to, bool backward, R scale) { \
    with_constant(length, shortest_lengths(),                                                                    \
                  [&](auto n) __attribute__((always_inline)) { transform_line<n>(from, to, backward, scale); }); \
  }
NUQ_ONE_SHORT_LINE(float)
NUQ_ONE_SHORT_LINE(double)

}  // namespace nuq::fft
