// Vector kernels that the unthreaded BLAS lacks, has with other answers, or adds up number by number.

#include <algorithm>
#include <bit>
#include <limits>

#include "blas/kernels/stubs.hpp"
#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/blas/short_vectors.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// Position of the largest or smallest magnitude, |re| + |im| for complex elements. The first NaN wins either search, which
// the BLAS underneath leaves open. Magnitudes are compared as integers: for values that aren't negative that is the same
// order, with every NaN above infinity. The best is found first and then its place, both by groups of numbers, of which the
// last two may overlap.
template <class T, bool largest>
class magnitude_search {
 public:
  // Short contiguous vectors, for which setting up blocks takes as long as the search.
  NUQ_INLINE_IN_CLONES static bool are_few(index_t n, index_t incx) {
    return static_cast<std::uint64_t>(n * parts_of<T> - least) <= 64 && incx == 1;
  }
  NUQ_INLINE_IN_CLONES static index_t among_few(index_t n, const T* x) {
    key best = -1;
    return better<false>(n * parts_of<T>, parts(x), best) + 1;
  }

  // Others by blocks. What isn't contiguous, or too short for a group, is searched in a copy of its magnitudes.
  NUQ_INLINE_IN_CLONES static index_t in_blocks(index_t n, const T* x, index_t incx) {
    using magnitudes = magnitude_search<real, largest>;
    constexpr index_t most = 1024;
    if (n < 1 || incx < 1) return 0;
    const index_t length = std::min(n, most);
    const bool is_copied = incx != 1 || length * parts_of<T> < least;
    real near[most];
    index_t winner = 0;
    key best = -1;
    for (index_t start = 0; start < n && best <= infinity; start += length) {
      const index_t first = std::min(start, n - length);
      if (is_copied) {
#pragma clang loop vectorize(disable)
        for (index_t i = 0; i < length; ++i) near[i] = magnitude(x[(first + i) * incx]);
        for (index_t i = length; i < least; ++i) near[i] = near[0];
      }
      const index_t place = is_copied ? magnitudes::template better<true>(std::max(length, least), near, best)
                                      : better<true>(length * parts_of<T>, parts(x + first), best);
      if (place >= 0) winner = first + place;
    }
    return winner + 1;
  }

 private:
  template <class, bool>
  friend class magnitude_search;
  using real = real_of<T>;
  using key = std::conditional_t<sizeof(real) == 4, std::int32_t, std::int64_t>;
  static constexpr key infinity = sizeof(real) == 4 ? key{0x7f800000} : static_cast<key>(0x7ff0000000000000);
  static constexpr index_t least = 4;  // numbers

  NUQ_INLINE_IN_CLONES static real magnitude(const T& value) {
    const two<real> number = parts_of_number(value);
    return __builtin_elementwise_abs(number.real) + __builtin_elementwise_abs(number.imaginary);
  }

  template <int count>
  using keys = typename group<key, count>::type;

  // Larger is better. Both parts of a complex element have its key.
  template <int count, std::size_t... i>
  NUQ_INLINE_IN_CLONES static keys<count> keys_at(index_t at, const real* x, std::index_sequence<i...>) {
    constexpr key magnitude = std::numeric_limits<key>::max();
    auto bits = (keys<count>)place<count>{at}.load(x) & magnitude;
    if constexpr (is_complex<T>) {
      const auto sizes = (typename group<real, count>::type)bits;
      bits = (keys<count>)(sizes + __builtin_shufflevector(sizes, sizes, (i ^ 1)...));
    }
    return largest ? bits : (infinity - bits) & magnitude;
  }
  template <int count>
  NUQ_INLINE_IN_CLONES static keys<count> keys_at(index_t at, const real* x) {
    return keys_at<count>(at, x, std::make_index_sequence<count>());
  }

  // The place of the first of the best magnitudes, if they are better than `best`.
  template <int count>
  NUQ_INLINE_IN_CLONES static index_t better_in_groups(index_t n, const real* x, key& best) {
    keys<count> found = keys_at<count>(n - count, x);
    for (index_t i = 0; i < n - count; i += count) found = __builtin_elementwise_max(found, keys_at<count>(i, x));
    const key best_found = __builtin_reduce_max(found);
    if (best_found <= best) return -1;
    best = best_found;
    const key wanted = std::min(best, infinity + 1);  // any NaN
    for (index_t i = 0;; i += count) {
      i = std::min(i, n - count);
      typedef bool flags __attribute__((ext_vector_type(count)));
      using bits = std::conditional_t<count == 32, std::uint32_t, std::uint8_t>;
      constexpr bits all = std::numeric_limits<bits>::max() >> (8 * sizeof(bits) - count);
      const bits are_best = std::bit_cast<bits>(__builtin_convertvector(keys_at<count>(i, x) >= wanted, flags)) & all;
      if (are_best) return (i + std::countr_zero(are_best)) / parts_of<T>;
    }
  }
  template <bool are_many>
  NUQ_INLINE_IN_CLONES static index_t better(index_t n, const real* x, key& best) {
    if (are_many && n >= 32) return better_in_groups<32>(n, x, best);
    return n >= 8 ? better_in_groups<8>(n, x, best) : better_in_groups<4>(n, x, best);
  }
};

// Adds up the magnitudes in every `step`-th group of numbers, place by place. There are four sums, since each addition waits
// for the one before it, and since the larger a sum has grown, the more it loses of each term.
template <int numbers, class R>
NUQ_INLINE_IN_CLONES typename group<R, numbers>::type sum_of_groups(index_t groups, const R* x, index_t step) {
  constexpr int together = 4;
  typename group<R, numbers>::type sums[together] = {};
  const auto add = [&](int sum, index_t i) __attribute__((always_inline)) {
    sums[sum] += __builtin_elementwise_abs(place<numbers>{numbers * i * step}.load(x));
  };
  index_t i = 0;
  for (; i + together <= groups; i += together)
    for (int sum = 0; sum < together; ++sum) add(sum, i + sum);
  for (; i < groups; ++i) add(0, i);
  return (sums[0] + sums[1]) + (sums[2] + sums[3]);
}

// Sums of magnitudes, of |re| + |im| for complex elements. The library adds them up one by one, and pairs of floats wrong from
// nine elements on where it uses 512-bit vectors.
template <class R>
NUQ_INLINE_IN_CLONES R sum_of_magnitudes(index_t n, const R* x) {
  constexpr index_t few = 128;
  const auto add = [&](auto at, auto& sum) __attribute__((always_inline)) { sum += __builtin_elementwise_abs(at.load(x)); };
  if (n <= few) return sum_of<R>(n, add);
  const two<R> both = add_up<R, wide>(sum_of_groups<wide>(n / wide, x, 1));
  R sum = both.real + both.imaginary;
  for (index_t i = n / wide * wide; i < n; ++i) add(place<1>{i}, sum);
  return sum;
}
template <class T>
NUQ_INLINE_IN_CLONES real_of<T> sum_of_distant_magnitudes(index_t n, const T* x, index_t incx) {
  const auto sum = sum_of_groups<parts_of<T>>(n, parts(x), incx);
  if constexpr (is_complex<T>)
    return sum[0] + sum[1];
  else
    return sum;
}

#define K(name, T, family)                                                                  \
  NUQ_PROCESSOR_CLONES real_of<T> name(const index_t* n, const T* x, const index_t* incx) { \
    if (*incx == 1) return sum_of_magnitudes(*n * parts_of<T>, parts(x));                   \
    return *incx > 0 ? sum_of_distant_magnitudes(*n, x, *incx) : 0;                         \
  }
NUQ_SD(, asum, )
NUQ_SC_DZ(, asum, )
#undef K

#define NUQ_SEARCH(name, T, largest)                                                                 \
  NUQ_PROCESSOR_CLONES index_t name##_in_blocks(const index_t* n, const T* x, const index_t* incx) { \
    return magnitude_search<T, largest>::in_blocks(*n, x, *incx);                                    \
  }                                                                                                  \
  NUQ_PROCESSOR_CLONES index_t name(const index_t* n, const T* x, const index_t* incx) {             \
    using search = magnitude_search<T, largest>;                                                     \
    return search::are_few(*n, *incx) ? search::among_few(*n, x) : name##_in_blocks(n, x, incx);     \
  }
#define K(name, T, family) NUQ_SEARCH(name##_largest, T, true) NUQ_SEARCH(name##_smallest, T, false)
NUQ_SDCZ(, , )
#undef K

#define K(name, T, family) \
  NUQ_KERNEL(nuq_blas_xi##name##amax, name##_largest), NUQ_KERNEL(nuq_blas_xi##name##amin, name##_smallest),
const kernel_rows searches = {NUQ_SDCZ(, , )};
#undef K
#define K(name, T, family) NUQ_KERNEL(nuq_blas_x##name, name),
const kernel_rows sums = {NUQ_SD(, asum, ) NUQ_SC_DZ(, asum, )};
#undef K

}  // namespace
}  // namespace nuq
