/*
 * Computes elementwise functions of strided arrays (exponential, sine and cosine, absolute value,
 * products, shifts, linear fractions) behind C entry points. The harder ones go through in_groups:
 * a group is loaded into vectors, tested against the range in which the series of elementary.hpp
 * hold or for NaN in the result, and stored if it passes. A group that fails is redone element by
 * element with the standard library. The test has to come before the first store, since the output
 * may be the input and the fallback reads the arguments again. Macros at the end instantiate the
 * templates for real and complex types, with and without increments.
 */
#include <cmath>
#include <complex>
#include <cstddef>

#include "platform/vector_math/elementary.hpp"
#include "platform/vector_math/groups.hpp"

// Functions of vectors, one for each form of arguments; those with an I take an increment with every vector. Plain loops are
// those that the compiler makes vectors of.
namespace nuq::vector_math {
namespace {

// vectors(i, count) makes `count` results from the i-th on, or returns false; then single(i) makes each of them.
template <int group, class Vectors, class Single>
NUQ_INLINE_IN_CLONES void in_groups(int n, const Vectors& vectors, const Single& single) {
  // Redoes a refused group in full, including those elements that the vectors could have handled.
  const auto one_by_one = [&](int first, int count) {
#pragma clang loop vectorize(disable)  // nothing but calls
    for (int i = first; i < first + count; ++i) single(i);
  };
  // With n = 21 and groups of 8, whole is 16: full groups start at 0 and 8, and the last 5
  // elements are a call with count 5. For n of 0 or less no callback runs.
  const int whole = n / group * group;
  // The outer loop only advances past groups that were refused; the inner one takes as many good
  // groups in a row as it can.
  for (int i = 0; i < whole; i += group) {
    while (i < whole && vectors(i, group)) i += group;  // without calls, so that constants stay in registers
    // The inner loop also ends when it has reached `whole`, and then no group is left to redo.
    if (i < whole) one_by_one(i, group);
  }
  // The remainder is one shorter group, tried as vectors first and made one by one if refused,
  // just like the full ones.
  if (whole < n && !vectors(whole, n - whole)) one_by_one(whole, n - whole);
}

// Comparisons of vectors set all bits of a lane or none, so the bitwise and of the lanes is
// nonzero only if the comparison held in every one.
template <class Mask>
NUQ_INLINE_IN_CLONES bool all(Mask mask) {
  return __builtin_reduce_and(mask) != 0;
}
// No vector of NaN is.
template <class V>
NUQ_INLINE_IN_CLONES auto is_within(V x, double largest) {
  // The limit is inclusive, and is converted to the element type first so that it compares with
  // float lanes as well as double ones.
  return __builtin_elementwise_abs(x) <= static_cast<std::remove_cvref_t<decltype(x[0])>>(largest);
}

// Results are of(x) for vectors that it covers, and single(x) for the elements of others.
template <class A, class B, class Covers, class Of, class Single>
NUQ_INLINE_IN_CLONES void one_to_one(int n, const A* a, std::ptrdiff_t inca, B* r, std::ptrdiff_t incr, const Covers& covers,
                                     const Of& of, const Single& single) {
  // The group is counted in elements of A, complex or real: a cvec has a full vector for each
  // part, so 64 bytes make 8 elements for double and for complex double, 16 for the single types.
  in_groups<vectors::width<real_of<A>>>(
      n,
      [=](std::ptrdiff_t i, int count) __attribute__((always_inline)) {
        const auto x = load_group(a + i * inca, inca, count);
        // Nothing has been written yet when this returns false, so single(x) still finds its
        // arguments where r is a.
        if (!all(covers(x))) return false;
        store_group(of(x), r + i * incr, incr, count);
        return true;
      },
      [=](std::ptrdiff_t i) { r[i * incr] = single(a[i * inca]); });
}
#define NUQ_OF(V, ...) [](const V& x) __attribute__((always_inline)) { return __VA_ARGS__; }

// Beyond largest_power the scale of the exponential may not be a normal number. Such arguments,
// infinities and NaN are left to std::exp: a single 800 among eight doubles sends all eight there.
template <class R>
NUQ_INLINE_IN_CLONES void exp(int n, const R* a, std::ptrdiff_t inca, R* r, std::ptrdiff_t incr) {
  one_to_one(n, a, inca, r, incr, NUQ_OF(vec<R>, is_within(x, format<R>::largest_power)),
             NUQ_OF(vec<R>, exponential<R>::of(x).value()), [](R x) { return std::exp(x); });
}

template <class R>
NUQ_INLINE_IN_CLONES void exp(int n, const std::complex<R>* a, std::ptrdiff_t inca, std::complex<R>* r, std::ptrdiff_t incr) {
  // e^(x + iy) = e^x (cos y + i sin y). e^x stays split into scale and rest until it meets the
  // sine or cosine, because value() would round 1 + rest before that product.
  const auto of = [](const cvec<R>& x) __attribute__((always_inline)) {
    const auto size = exponential<R>::of(x.re);
    const auto turn = turn_by<R>(x.im);
    return cvec<R>{size.times(turn.cosine), size.times(turn.sine)};
  };
  // The real part is limited as a power and the imaginary part as an angle; both have to hold in
  // all lanes.
  one_to_one(n, a, inca, r, incr,
             NUQ_OF(cvec<R>, is_within(x.re, format<R>::largest_power) & is_within(x.im, format<R>::largest_angle)), of,
             [](std::complex<R> x) { return std::exp(x); });
}

template <class R>
NUQ_INLINE_IN_CLONES void cis(int n, const R* a, std::ptrdiff_t inca, std::complex<R>* r, std::ptrdiff_t incr) {
  // e^(ix) has the cosine as its real part, while turn_by names the sine first.
  const auto of = [](const vec<R>& x) __attribute__((always_inline)) {
    const auto turn = turn_by<R>(x);
    return cvec<R>{turn.cosine, turn.sine};
  };
  one_to_one(n, a, inca, r, incr, NUQ_OF(vec<R>, is_within(x, format<R>::largest_angle)), of,
             [](R x) { return std::complex<R>(std::cos(x), std::sin(x)); });
}

template <class R>
NUQ_INLINE_IN_CLONES void abs(int n, const std::complex<R>* a, std::ptrdiff_t inca, R* r, std::ptrdiff_t incr) {
  // Other squares are no normal numbers, or what they have lost is none. These take processors many times as long.
  constexpr R largest = is_single<R> ? R(0x1p60) : R(0x1p500), smallest = is_single<R> ? R(0x1p-39) : R(0x1p-449);
  // The sum of the parts is at most twice the larger one, and bounds both: up to 2^500 the squares
  // stay near 2^1000, below the overflow of double. Zero is let in by itself, as length_of gives 0
  // + 0 * 2^1022 = 0 for it. NaN fails each comparison and goes to std::abs.
  const auto covers = [=](const cvec<R>& x) __attribute__((always_inline)) {
    const vec<R> sum = __builtin_elementwise_abs(x.re) + __builtin_elementwise_abs(x.im);
    return (sum <= largest) & ((sum >= smallest) | (sum == 0));
  };
  one_to_one(n, a, inca, r, incr, covers, NUQ_OF(cvec<R>, length_of(squares<R>::of(x))),
             [](std::complex<R> x) { return std::abs(x); });
}
#undef NUQ_OF

template <class R>
NUQ_INLINE_IN_CLONES void sincos(int n, const R* a, std::ptrdiff_t inca, R* r1, std::ptrdiff_t incr1, R* r2,
                                 std::ptrdiff_t incr2) {
  in_groups<vectors::width<R>>(
      n,
      [=](std::ptrdiff_t i, int count) __attribute__((always_inline)) {
        const vec<R> x = load_group(a + i * inca, inca, count);
        if (!all(is_within(x, format<R>::largest_angle))) return false;
        // Floats go without the correction by what the angle has lost, as no product follows here;
        // doubles keep it.
        const auto turn = turn_by<R, !is_single<R>>(x);
        store_group(turn.sine, r1 + i * incr1, incr1, count);
        store_group(turn.cosine, r2 + i * incr2, incr2, count);
        return true;
      },
      [=](std::ptrdiff_t i) {
        // Read once before either store, since r1 may be a and the cosine still needs the
        // argument.
        const R x = a[i * inca];
        r1[i * incr1] = std::sin(x);
        r2[i * incr2] = std::cos(x);
      });
}

// sin(x + iy) = sin x cosh y + i cos x sinh y, cos(x + iy) = cos x cosh y - i sin x sinh y.
template <class R>
NUQ_INLINE_IN_CLONES void sincos(int n, const std::complex<R>* a, std::ptrdiff_t inca, std::complex<R>* r1,
                                 std::ptrdiff_t incr1, std::complex<R>* r2, std::ptrdiff_t incr2) {
  in_groups<vectors::width<R>>(
      n,
      [=](std::ptrdiff_t i, int count) __attribute__((always_inline)) {
        const cvec<R> x = load_group(a + i * inca, inca, count);
        // The limits are the other way round than in the complex exponential: here the real part
        // is the angle, and cosh y and sinh y come from e^|y|.
        if (!all(is_within(x.re, format<R>::largest_angle) & is_within(x.im, format<R>::largest_power))) return false;
        const auto turn = turn_by<R>(x.re), hyperbolic = hyperbolic_of<R>(x.im);
        store_group(cvec<R>{turn.sine * hyperbolic.cosine, turn.cosine * hyperbolic.sine}, r1 + i * incr1, incr1, count);
        store_group(cvec<R>{turn.cosine * hyperbolic.cosine, -turn.sine * hyperbolic.sine}, r2 + i * incr2, incr2, count);
        return true;
      },
      [=](std::ptrdiff_t i) {
        // Both the sine and the argument are held in locals, so that writing r1 can't spoil the
        // cosine.
        const std::complex<R> x = a[i * inca], sine = std::sin(x);
        // Far from the real axis |sinh y| = cosh y, and the cosine is the sine turned by a right angle.
        const bool is_far = std::abs(x.imag()) > 20 && std::isfinite(x.imag());
        // With side as the sign of y, sinh y is taken as side * cosh y. Then cos x cosh y = side *
        // imag(sine) and -sin x sinh y = -side * real(sine), which saves a second library call. At
        // |y| = 20 the relative error of this is 2e^-40, about 8.5e-18, below half a unit of the
        // last digit of a double. Infinite y and NaN still go to std::cos.
        const R side = std::copysign(R(1), x.imag());
        r1[i * incr1] = sine;
        r2[i * incr2] = is_far ? std::complex<R>(side * sine.imag(), -side * sine.real()) : std::cos(x);
      });
}

template <class R>
NUQ_INLINE_IN_CLONES void mul(int n, const R* __restrict a, std::ptrdiff_t inca, const R* __restrict b, std::ptrdiff_t incb,
                              R* __restrict r, std::ptrdiff_t incr) {
#pragma clang loop interleave_count(1)  // or else up to 31 products are made one by one
  // __restrict spares the compiler run-time checks for overlap. The index is a ptrdiff_t, so its
  // product with an increment isn't cut to an int.
  for (std::ptrdiff_t i = 0; i < n; ++i) r[i * incr] = a[i * inca] * b[i * incb];
}
// Real and imaginary parts take turns.
template <class R, std::size_t... i>
NUQ_INLINE_IN_CLONES vec<R> product_of_pairs(vec<R> x, vec<R> y, std::index_sequence<i...>) {
#pragma clang fp contract(off)  // a number times its conjugate is real
  // Each part of y is doubled to face both parts of x: places 0, 0, 2, 2 for re and 1, 1, 3, 3 for
  // im.
  const vec<R> re = __builtin_shufflevector(y, y, (i & ~std::size_t{1})...), im = __builtin_shufflevector(y, y, (i | 1)...);
  const vec<R> exchanged = __builtin_shufflevector(x, x, (i ^ 1)...);
  // -0.0 has only its sign bit set, so the exclusive or below negates the even places, which hold
  // real parts, and leaves the odd ones alone.
  const vec<R> signs = {(i % 2 == 0 ? R(-0.0) : R(0))...};
  // For (1 + 2i)(3 + 4i): x * re is 3, 6 and exchanged * im is 8, 4, which becomes -8, 4; the sum
  // is -5, 10. If one of the two products were fused with the addition, it alone would go
  // unrounded, and equal products of opposite sign would no longer cancel.
  return x * re + reinterpret_cast<vec<R>>(reinterpret_cast<bits<R>>(exchanged * im) ^ reinterpret_cast<bits<R>>(signs));
}
// Infinite factors may make NaN of parts of a product that isn't.
template <class R>
NUQ_INLINE_IN_CLONES void mul(int n, const std::complex<R>* a, std::ptrdiff_t inca, const std::complex<R>* b,
                              std::ptrdiff_t incb, std::complex<R>* r, std::ptrdiff_t incr) {
  // Pairs stay interleaved in one vector here, so a group is half as many elements as vectors have
  // lanes: 4 for double, 8 for float.
  constexpr int group = vectors::width<R> / 2;
  in_groups<group>(
      n,
      [=](std::ptrdiff_t i, int count) __attribute__((always_inline)) {
        const auto load = [](const R* numbers) __attribute__((always_inline)) { return vectors::load(numbers); };
        const vec<R> x = with_numbers<group>(a + i * inca, inca, count, load),
                     y = with_numbers<group>(b + i * incb, incb, count, load);
        const vec<R> product = product_of_pairs<R>(x, y, std::make_index_sequence<vectors::width<R>>());
        // Testing the product instead of the factors costs one comparison. A NaN in either part of
        // one element sends the whole group to the operator of std::complex, before r is touched.
        if (!all(product == product)) return false;
        store_numbers<group>(r + i * incr, incr, count,
                             [=](R* at) __attribute__((always_inline)) { vectors::store(at, product); });
        return true;
      },
      [=](std::ptrdiff_t i) { r[i * incr] = a[i * inca] * b[i * incb]; });
}

template <class T>
NUQ_INLINE_IN_CLONES void shift(int n, const T* __restrict a, std::ptrdiff_t inca, T b, T* __restrict r, std::ptrdiff_t incr) {
  // For complex T this adds both parts. b is passed by value, so no store to r can change it.
  for (std::ptrdiff_t i = 0; i < n; ++i) r[i * incr] = a[i * inca] + b;
}

template <class R>
NUQ_INLINE_IN_CLONES void fraction(int n, const R* __restrict a, std::ptrdiff_t inca, const R* __restrict b,
                                   std::ptrdiff_t incb, R s1, R s2, R s3, R s4, R* __restrict r, std::ptrdiff_t incr) {
  // With s = 2, 1, 1, 3, a = 4 and b = 0 this is 9 / 3 = 3. The divisor isn't tested: where it is
  // zero, the result is what floating-point division makes of it, an infinity or NaN.
  for (std::ptrdiff_t i = 0; i < n; ++i) r[i * incr] = (s1 * a[i * inca] + s2) / (s3 * b[i * incb] + s4);
}

}  // namespace
}  // namespace nuq::vector_math

// C linkage makes the pasted name the symbol itself, such as nuq_vml_kernel_sexp, so a change of
// the prefix or of a name here changes what callers link to. Increments arrive as int and are
// widened on the way into the templates.
#define NUQ_FUNCTION(name, ...) extern "C" NUQ_PROCESSOR_CLONES void nuq_vml_kernel_##name(int n, __VA_ARGS__)
// The form with increments hands over to the plain one when both are 1; there they are constants,
// which drop out once the template is inlined.
#define NUQ_ONE_TO_ONE(name, A, R, function)                                          \
  NUQ_FUNCTION(name, const A* a, R* r) { nuq::vector_math::function(n, a, 1, r, 1); } \
  NUQ_FUNCTION(name##I, const A* a, int inca, R* r, int incr) {                       \
    if (inca == 1 && incr == 1) return nuq_vml_kernel_##name(n, a, r);                \
    nuq::vector_math::function(n, a, inca, r, incr);                                  \
  }

// Functions whose results have the type of their arguments. The shift with increments calls its
// template directly, without a branch for increments of 1.
#define NUQ_FUNCTIONS(t, T)                                                                              \
  NUQ_ONE_TO_ONE(t##exp, T, T, exp)                                                                      \
  NUQ_FUNCTION(t##sincos, const T* a, T* r1, T* r2) { nuq::vector_math::sincos(n, a, 1, r1, 1, r2, 1); } \
  NUQ_FUNCTION(t##sincosI, const T* a, int inca, T* r1, int incr1, T* r2, int incr2) {                   \
    if (inca == 1 && incr1 == 1 && incr2 == 1) return nuq_vml_kernel_##t##sincos(n, a, r1, r2);          \
    nuq::vector_math::sincos(n, a, inca, r1, incr1, r2, incr2);                                          \
  }                                                                                                      \
  NUQ_FUNCTION(t##mul, const T* a, const T* b, T* r) { nuq::vector_math::mul(n, a, 1, b, 1, r, 1); }     \
  NUQ_FUNCTION(t##mulI, const T* a, int inca, const T* b, int incb, T* r, int incr) {                    \
    if (inca == 1 && incb == 1 && incr == 1) return nuq_vml_kernel_##t##mul(n, a, b, r);                 \
    nuq::vector_math::mul(n, a, inca, b, incb, r, incr);                                                 \
  }                                                                                                      \
  NUQ_FUNCTION(t##shift, const T* a, T b, T* r) { nuq::vector_math::shift(n, a, 1, b, r, 1); }           \
  NUQ_FUNCTION(t##shiftI, const T* a, int inca, T b, T* r, int incr) { nuq::vector_math::shift(n, a, inca, b, r, incr); }
// For the complex types overload resolution picks the std::complex versions of exp, sincos and
// mul, as these are more specialized than those for R; shift has one template for all four.
NUQ_FUNCTIONS(s, float)
NUQ_FUNCTIONS(d, double)
NUQ_FUNCTIONS(c, nuq::cfloat)
NUQ_FUNCTIONS(z, nuq::cdouble)

#define NUQ_REAL_FUNCTIONS(t, T, c, C)                                                                             \
  NUQ_ONE_TO_ONE(c##abs, C, T, abs)                                                                                \
  NUQ_ONE_TO_ONE(t##cis, T, C, cis)                                                                                \
  NUQ_FUNCTION(t##fraction, const T* a, const T* b, T s1, T s2, T s3, T s4, T* r) {                                \
    nuq::vector_math::fraction(n, a, 1, b, 1, s1, s2, s3, s4, r, 1);                                               \
  }                                                                                                                \
  NUQ_FUNCTION(t##fractionI, const T* a, int inca, const T* b, int incb, T s1, T s2, T s3, T s4, T* r, int incr) { \
    nuq::vector_math::fraction(n, a, inca, b, incb, s1, s2, s3, s4, r, incr);                                      \
  }
NUQ_REAL_FUNCTIONS(s, float, c, nuq::cfloat)
NUQ_REAL_FUNCTIONS(d, double, z, nuq::cdouble)
