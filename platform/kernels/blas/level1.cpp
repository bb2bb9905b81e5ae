// Vector kernels that the unthreaded BLAS lacks or has with other answers.

#include <algorithm>
#include <bit>
#include <limits>

#include "blas/kernels/stubs.hpp"
#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// Position of the largest or smallest magnitude, |re| + |im| for complex elements. The first NaN wins either search, which
// the BLAS underneath leaves open. Magnitudes are compared as integers: for values that aren't negative that is the same
// order, with every NaN above infinity, and the compiler makes vector code of it.
template <class T, bool largest>
class magnitude_search {
 public:
  NUQ_INLINE_IN_CLONES static index_t run(const index_t* n, const T* x, const index_t* incx) {
    if (*n < 1 || *incx < 1) return 0;
    key best = key_of(x[0]);
    index_t block = 0;
    for (index_t start = 0; start < *n; start += block_length) {
      const key found = best_of(std::min(block_length, *n - start), x + start * *incx, *incx, best);
      if (found == best) continue;
      best = found;
      block = start;
    }
    while (key_of(x[block * *incx]) != best) ++block;
    return block + 1;
  }

 private:
  using real = real_of<T>;
  using key = std::conditional_t<sizeof(real) == 4, std::int32_t, std::int64_t>;
  static constexpr index_t block_length = 1024;

  // Larger is better.
  NUQ_INLINE_IN_CLONES static key key_of(const T& value) {
    constexpr key infinity = sizeof(real) == 4 ? key{0x7f800000} : static_cast<key>(0x7ff0000000000000);
    key bits;
    if constexpr (is_complex<T>)
      bits = std::bit_cast<key>(std::abs(value.real()) + std::abs(value.imag()));
    else
      bits = std::bit_cast<key>(value);
    bits &= std::numeric_limits<key>::max();
    return bits > infinity ? infinity + 1 : largest ? bits : -bits;
  }
  NUQ_INLINE_IN_CLONES static key best_of(index_t n, const T* x, index_t incx, key best) {
    if (incx == 1)
      for (index_t i = 0; i < n; ++i) best = std::max(best, key_of(x[i]));
    else
      for (index_t i = 0; i < n; ++i) best = std::max(best, key_of(x[i * incx]));
    return best;
  }
};

// The library's own sum is wrong from nine elements on where it uses 512-bit vectors.
float scasum(const index_t* n, const cfloat* x, const index_t* incx) {
  const float* parts = reinterpret_cast<const float*>(x);
  const index_t length = 2 * *n, stride = 2 * *incx, one = 1;
  if (*incx == 1) return nuq_ref_sasum(&length, parts, &one);
  return nuq_ref_sasum(n, parts, &stride) + nuq_ref_sasum(n, parts + 1, &stride);
}

#define K(name, T, family)                                                                          \
  NUQ_PROCESSOR_CLONES index_t name##_largest(const index_t* n, const T* x, const index_t* incx) {  \
    return magnitude_search<T, true>::run(n, x, incx);                                              \
  }                                                                                                 \
  NUQ_PROCESSOR_CLONES index_t name##_smallest(const index_t* n, const T* x, const index_t* incx) { \
    return magnitude_search<T, false>::run(n, x, incx);                                             \
  }
NUQ_SDCZ(, , )
#undef K

#define K(name, T, family) \
  NUQ_KERNEL(nuq_blas_xi##name##amax, name##_largest), NUQ_KERNEL(nuq_blas_xi##name##amin, name##_smallest),
const kernel_rows rows = {NUQ_SDCZ(, , ) NUQ_KERNEL(nuq_blas_xscasum, scasum)};
#undef K

}  // namespace
}  // namespace nuq
