#include "platform/kernels/fft/pairs.hpp"
#include "platform/kernels/fft/sums.hpp"

// A single line that takes no longer than to find out where its neighbours are.
namespace nuq::fft {

#define NUQ_ONE_SHORT_LINE(R)                                                                                    \
  NUQ_PROCESSOR_CLONES void transform_one_short_line(int length, const R* from, R* to, bool backward, R scale) { \
    using element = pairs<R, 1>;                                                                                 \
    const auto turn = turn_of<R, 1>(backward);                                                                   \
    with_constant(length, shortest_lengths(), [&](auto n) __attribute__((always_inline)) {                       \
      element x[n];                                                                                              \
      for (int i = 0; i < n; ++i) x[i] = {load_vector<element::vector>(from + 2 * i), turn};                     \
      transform<n>(x);                                                                                           \
      for (int i = 0; i < n; ++i) store_vector(to + 2 * i, x[i].parts * scale);                                  \
    });                                                                                                          \
  }
NUQ_ONE_SHORT_LINE(float)
NUQ_ONE_SHORT_LINE(double)

}  // namespace nuq::fft
