/*
 * Transforms a single line of complex elements whose length is fixed at compile time, holding each
 * element in a register of its own. An entry point finds where to write, turns the descriptor's
 * length into a constant and hands over to one routine that loads, transforms, scales and stores.
 * Precision and direction are settled by which entry point is called.
 */
#include "platform/kernels/fft/at_once.hpp"
#include "platform/kernels/fft/pairs.hpp"
#include "platform/kernels/fft/sums.hpp"

// A single line that takes no longer than to find out where its neighbours are.
namespace nuq::fft {
namespace {

template <int length, class R>
NUQ_INLINE_IN_CLONES void transform_line(const R* from, R* to, bool backward, R scale) {
  using vector = typename pairs<R, 1>::vector;
  // Signs for multiplying by -i, or by i on the way back: 3+4i becomes 4-3i forward and -4+3i
  // backward.
  const auto turn = turn_of<R, 1>(backward);
  pairs<R, 1> x[length];
#pragma clang loop unroll(full)
  for (int i = 0; i < length; ++i) x[i] = {load_vector<vector>(from + 2 * i), turn};
  transform<length>(x);
#pragma clang loop unroll(full)
  // Nothing is stored before the whole line has been loaded, so `to` may be the same as `from`.
  for (int i = 0; i < length; ++i) store_vector(to + 2 * i, x[i].parts * scale);
}

}  // namespace

#define NUQ_ONE_SHORT_LINE(name, R, backward)                                                                   \
  NUQ_PROCESSOR_CLONES int name(void* input, void* output, dfti_descriptor* d) {                                \
    const R* const from = static_cast<const R*>(input);                                                         \
    R* const to = static_cast<R*>(target(input, output, d));                                                    \
    with_constant(static_cast<int>(d->length), shortest_lengths(), [&](auto n) __attribute__((always_inline)) { \
      transform_line<n>(from, to, backward, d->scale<R>(backward));                                             \
    });                                                                                                         \
    return 0;                                                                                                   \
  }
// The last argument must match the function's slot in the table below, where backward stands
// before forward.
NUQ_ONE_SHORT_LINE(one_short_line_forward_32, float, false)
NUQ_ONE_SHORT_LINE(one_short_line_backward_32, float, true)
NUQ_ONE_SHORT_LINE(one_short_line_forward, double, false)
NUQ_ONE_SHORT_LINE(one_short_line_backward, double, true)

const dft_functions<dft_whole_fn> one_short_line{
    {one_short_line_backward_32, one_short_line_forward_32, one_short_line_backward, one_short_line_forward}};

}  // namespace nuq::fft
