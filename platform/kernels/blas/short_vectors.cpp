// Vector kernels that do short contiguous vectors themselves: there the way into the unthreaded BLAS takes longer than the
// work. Norms of long ones, too, which it finds one number after the other.

#include "platform/kernels/blas/short_vectors.hpp"

#include <emmintrin.h>

#include <limits>

#include "blas/kernels/stubs.hpp"
#include "blas/split.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// Runs the basic vector operations (scaled addition, copy, exchange, dot product, norm, scaling)
// in inlined loops when the vectors are short and contiguous, and passes other calls on to the
// unthreaded BLAS. The entry points made by the K macros test are_short first; its cast turns a
// negative n into a huge unsigned number, so that such a call also goes to the library. Norms have
// a second way back: find_norm reports whether its sum of squares can be relied on, and if not,
// the library computes the norm again from the untouched vector. The table at the end ties the
// kernel names to these functions.
NUQ_INLINE_IN_CLONES bool are_short(index_t n, index_t incx, index_t incy = 1, std::uint64_t most = 128) {
  return static_cast<std::uint64_t>(n) <= most && incx == 1 && incy == 1;
}
// For routines that read a vector and write it again. The unthreaded BLAS is faster from here on where that is aligned.
template <class T>
constexpr std::uint64_t most_to_update = 256 / sizeof(real_of<T>);

// For numbers of type R. Longer groups would lie across two lines of the cache wherever a vector isn't aligned.
template <class R, class Step>
NUQ_INLINE_IN_CLONES void for_each_place(index_t n, const Step& step) {
  // Groups have 32 bytes: 8 floats or 4 doubles. For doubles `most` equals `fewer`, so the middle
  // step falls away.
  constexpr int most = 32 / sizeof(R), fewer = 4;
  index_t i = 0;
  for (; i + most <= n; i += most) step(place<most>{i});
  // Fewer than eight floats are left here, so one group of four is enough and at most three single
  // numbers follow. With 15 floats the steps cover 8, 4, 1, 1 and 1.
  if (most > fewer && i + fewer <= n) step(place<fewer>{i}), i += fewer;
#pragma clang loop vectorize(disable) unroll(disable)
  for (; i < n; ++i) step(place<1>{i});
}

template <class R>
NUQ_INLINE_IN_CLONES void add_multiple(index_t n, const R& factor, const R* x, R* y) {
  // A local copy can stay in a register. Through the reference, the compiler would have to expect
  // that a store to y changes the factor.
  const R alpha = factor;
  // Each group of x and y is loaded before the result is stored, so x and y may be the same
  // vector.
  for_each_place<R>(n, [&](auto at) __attribute__((always_inline)) { at.store(y, at.load(y) + alpha * at.load(x)); });
}
template <class R>
NUQ_INLINE_IN_CLONES void add_multiple(index_t n, const std::complex<R>& alpha, const std::complex<R>* from_x,
                                       std::complex<R>* to_y) {
  // From here on both vectors are plain real numbers, with real parts at even places and imaginary
  // parts at odd ones.
  const R *const x = parts(from_x), real = alpha.real(), imaginary = alpha.imag();
  R* const y = parts(to_y);
  // The signs belong to the exchanged pairs: (a, b) becomes (b, a), and times (-imaginary,
  // imaginary) that is (-imaginary * b, imaginary * a). For alpha = 2+3i and x = 4+5i this gives
  // (-15, 12), which together with 2 * (4, 5) = (8, 10) makes (-7, 22), the product.
  const typename group<R, wide>::type crossed = {-imaginary, imaginary, -imaginary, imaginary,
                                                 -imaginary, imaginary, -imaginary, imaginary};
  index_t i = 0;
  // i counts real numbers, so the end is 2 * n and one round takes four complex elements. As
  // `wide` is even, what remains consists of whole pairs.
  for (; i + wide <= 2 * n; i += wide) {
    const typename group<R, wide>::type a = place<wide>{i}.load(x);
    const auto added = real * a + crossed * exchanged<wide>(a);
    place<wide>{i}.store(y, place<wide>{i}.load(y) + added);
  }
#pragma clang loop vectorize(disable) unroll(disable)
  for (; i < 2 * n; i += 2) {
    // Both parts are read before y is written. If x and y are one vector, the first assignment
    // would otherwise change the x[i] that the second one needs.
    const R a = x[i], b = x[i + 1];
    y[i] += real * a - imaginary * b;
    y[i + 1] += real * b + imaginary * a;
  }
}

// The library's own complex kernels read parts of x again after they have written y, which is wrong where both are one vector.
// One for processors without AVX steps on where x is a single number. Inlined, this would cost short vectors registers.
template <auto* library, class T>
[[gnu::noinline]] void add_complex_multiple(const index_t* n, const T* alpha, const T* x, const index_t* incx, T* y,
                                            const index_t* incy) {
  // The library keeps the common case. The loop below takes over when both pointers are equal, or
  // when incx is 0 and one number is added to all elements of y.
  if (x != y && *incx != 0) return library(n, alpha, x, incx, y, incy);
  const two<real_of<T>> factor = parts_of_number(*alpha);
  // A zero factor leaves y as it is, even where x holds NaN or infinity.
  if (factor.is(0)) return;
  const T* from = part_of(x, *n, {0, 1}, *incx);
  T* to = part_of(y, *n, {0, 1}, *incy);
  for (index_t i = 0; i < *n; ++i, from += *incx, to += *incy) {
    // Copies of both numbers are taken before the write, so that with x == y the imaginary part is
    // still computed from the old real part.
    const two<real_of<T>> a = parts_of_number(*from), b = parts_of_number(*to);
    write({b.real + (factor.real * a.real - factor.imaginary * a.imaginary),
           b.imaginary + (factor.real * a.imaginary + factor.imaginary * a.real)},
          to);
  }
}

// The C library's reports errors.
NUQ_INLINE_IN_CLONES double square_root(double value) {
  // The instruction works on the lower number only; the upper one is just carried along.
  const __m128d both = _mm_set_sd(value);
  return _mm_cvtsd_f64(_mm_sqrt_sd(both, both));
}

// The sum of squares, as doubles.
NUQ_INLINE_IN_CLONES double sum_of_squares(index_t n, const float* x) {
  // sum_of calls this with places of 8, 4 or 1 numbers and a sum of matching width, so the body
  // has to work for vectors and for single numbers.
  return sum_of<double>(n, [&](auto at, auto& sum) __attribute__((always_inline)) {
    const auto numbers = at.load(x);
    constexpr int count = sizeof(numbers) / sizeof(float);
    // __builtin_convertvector takes vectors only, and a place of one number loads a plain float.
    if constexpr (count == 1) {
      sum += double{numbers} * double{numbers};
    } else {
      // Widening comes before squaring. A float has 24 significant bits, so its square needs at
      // most 48 and fits the 53 of a double without rounding; only the additions round. Squared as
      // a float, 1e30 would already be infinite.
      const auto exact = __builtin_convertvector(numbers, typename group<double, count>::type);
      sum += exact * exact;
    }
  });
}
NUQ_INLINE_IN_CLONES double sum_of_squares(index_t n, const double* x) { return short_dot(n, x, x); }

// Whether the squares neither overflow nor lose digits to underflow. Those of floats don't. Long vectors have a sum for each
// part, so that it stays exact.
template <class R>
NUQ_INLINE_IN_CLONES bool find_norm(index_t n, const R* x, R& norm) {
  using limits = std::numeric_limits<double>;
  // Counts real numbers, so a slice holds 512 complex elements.
  constexpr index_t most = 1024;
  double sum = 0;
  // The comparison is strict, so a vector of exactly 1024 numbers is left whole for the line after
  // the loop. With 2500 numbers, the loop takes two slices and leaves 452.
  for (; n > most; n -= most, x += most) sum += sum_of_squares(most, x);
  sum += sum_of_squares(n, x);
  norm = static_cast<R>(square_root(sum));
  // For doubles the sum must lie between about 1e-292 and the largest finite number. Above the
  // lower bound, whatever underflow took from single squares is too small to matter. A single
  // element of 1e-150 has the square 1e-300 and is refused, as are a sum of 0, infinity and NaN,
  // which fails both comparisons. `norm` is written in any case, so callers may use it only after
  // true.
  return sizeof(R) == sizeof(float) || (sum >= limits::min() / limits::epsilon() && sum <= limits::max());
}

// A zero alpha takes the longer way even for short vectors. Copy and swap see a complex vector as
// 2 * n real numbers, which is enough since they only move them. Swap must keep the group of x
// before overwriting it, as the group of y is written last.
#define K(name, T, family)                                                                                             \
  NUQ_PROCESSOR_CLONES void name##axpy(const index_t* n, const T* alpha, const T* x, const index_t* incx, T* y,        \
                                       const index_t* incy) {                                                          \
    constexpr auto* longer = is_complex<T> ? add_complex_multiple<nuq_ref_##name##axpy, T> : nuq_ref_##name##axpy;     \
    if (!are_short(*n, *incx, *incy, most_to_update<T>) || parts_of_number(*alpha).is(0))                              \
      return longer(n, alpha, x, incx, y, incy);                                                                       \
    add_multiple(*n, *alpha, x, y);                                                                                    \
  }                                                                                                                    \
  NUQ_PROCESSOR_CLONES void name##copy(const index_t* n, const T* x, const index_t* incx, T* y, const index_t* incy) { \
    if (!are_short(*n, *incx, *incy)) return nuq_ref_##name##copy(n, x, incx, y, incy);                                \
    const auto* const from = parts(x);                                                                                 \
    auto* const to = parts(y);                                                                                         \
    for_each_place<real_of<T>>(*n * parts_of<T>,                                                                       \
                               [&](auto at) __attribute__((always_inline)) { at.store(to, at.load(from)); });          \
  }                                                                                                                    \
  NUQ_PROCESSOR_CLONES void name##swap(const index_t* n, T* x, const index_t* incx, T* y, const index_t* incy) {       \
    if (!are_short(*n, *incx, *incy)) return nuq_ref_##name##swap(n, x, incx, y, incy);                                \
    auto *const one = parts(x), *const other = parts(y);                                                               \
    for_each_place<real_of<T>>(*n * parts_of<T>, [&](auto at) __attribute__((always_inline)) {                         \
      const auto kept = at.load(one);                                                                                  \
      at.store(one, at.load(other));                                                                                   \
      at.store(other, kept);                                                                                           \
    });                                                                                                                \
  }
NUQ_SDCZ(, , )
#undef K

// The unthreaded BLAS has more sums side by side, which pays from here on.
constexpr std::uint64_t most_to_add = 64;

// An empty vector counts as short and gives 0, because the sums in sum_of start from 0.
#define K(name, T, family)                                                                                               \
  NUQ_PROCESSOR_CLONES T name##dot(const index_t* n, const T* x, const index_t* incx, const T* y, const index_t* incy) { \
    return are_short(*n, *incx, *incy, most_to_add) ? short_dot(*n, x, y) : nuq_ref_##name##dot(n, x, incx, y, incy);    \
  }
NUQ_SD(, , )
#undef K

// The unthreaded BLAS returns complex sums by value.
#define K(name, T, family)                                                                                       \
  NUQ_PROCESSOR_CLONES void name##dotc(T* result, const index_t* n, const T* x, const index_t* incx, const T* y, \
                                       const index_t* incy) {                                                    \
    if (are_short(*n, *incx, *incy)) return write(short_dot<true>(*n, x, y), result);                            \
    *result = nuq_ref_##name##dotc(n, x, incx, y, incy);                                                         \
  }                                                                                                              \
  NUQ_PROCESSOR_CLONES void name##dotu(T* result, const index_t* n, const T* x, const index_t* incx, const T* y, \
                                       const index_t* incy) {                                                    \
    if (are_short(*n, *incx, *incy)) return write(short_dot<false>(*n, x, y), result);                           \
    *result = nuq_ref_##name##dotu(n, x, incx, y, incy);                                                         \
  }
NUQ_CZ(, , )
#undef K

#define K(name, T, family)                                                                         \
  NUQ_PROCESSOR_CLONES real_of<T> long_##name(const index_t* n, const T* x, const index_t* incx) { \
    real_of<T> norm;                                                                               \
    if (*n > 0 && *incx == 1 && find_norm(*n * parts_of<T>, parts(x), norm)) return norm;          \
    return nuq_ref_##name(n, x, incx);                                                             \
  }                                                                                                \
  NUQ_PROCESSOR_CLONES real_of<T> name(const index_t* n, const T* x, const index_t* incx) {        \
    real_of<T> norm;                                                                               \
    if (are_short(*n, *incx) && find_norm(*n * parts_of<T>, parts(x), norm)) return norm;          \
    return long_##name(n, x, incx);                                                                \
  }
NUQ_SD(, nrm2, )
NUQ_SC_DZ(, nrm2, )
#undef K

// The library's own makes zeros of everything when the factor is 0, which would hide a NaN. x - x is 0 for finite numbers
// only.
template <auto* library, class T, class Factor>
void scale(const index_t* n, const Factor* alpha, T* x, const index_t* incx) {
  static constexpr T minus_one = -1;
  // Only a factor of exactly 0 with a positive increment is handled below, and a complex one must
  // have both parts 0.
  if (!parts_of_number(*alpha).is(0) || *incx < 1) return library(n, alpha, x, incx);
  // Adds -1 times x to x itself: 5 becomes 0, while infinity and NaN become NaN.
  reference::axpy(n, &minus_one, x, incx, x, incx);
}
// `family` sets the type of the factor: T itself, or the real type for a complex vector with a
// real factor. If the imaginary part is 0, each part is multiplied alone, so 3 complex elements
// are 6 real numbers. Other complex factors mix the parts and go to the library by way of scale,
// as does a factor of 0, which scale treats separately.
#define K(name, T, family)                                                                                               \
  NUQ_PROCESSOR_CLONES void name(const index_t* n, const family<T>* alpha, T* x, const index_t* incx) {                  \
    const two<real_of<T>> factor = parts_of_number(*alpha);                                                              \
    if (!are_short(*n, *incx, 1, most_to_update<T>) || factor.imaginary != 0 || factor.is(0))                            \
      return scale<nuq_ref_##name>(n, alpha, x, incx);                                                                   \
    auto* const to = parts(x);                                                                                           \
    for_each_place<real_of<T>>(*n * parts_of<T>,                                                                         \
                               [&](auto at) __attribute__((always_inline)) { at.store(to, factor.real* at.load(to)); }); \
  }
NUQ_SDCZ(, scal, std::type_identity_t)
NUQ_CS_ZD(, scal, real_of)
#undef K

#define K(name, T, family) NUQ_KERNEL(nuq_blas_x##name, name),
const kernel_rows rows = {NUQ_SD(, dot, ) NUQ_CZ(, dotc, ) NUQ_CZ(, dotu, ) NUQ_SD(, nrm2, ) NUQ_SC_DZ(, nrm2, )
                              NUQ_SDCZ(, axpy, ) NUQ_SDCZ(, copy, ) NUQ_SDCZ(, swap, ) NUQ_SDCZ(, scal, ) NUQ_CS_ZD(, scal, )};
#undef K

}  // namespace
}  // namespace nuq
