#pragma once

#include <utility>

#include "blas/scalar.hpp"
#include "platform/kernels/blas/processor_clones.hpp"

// Vectors are returned by inlined functions only, so that no calling convention is concerned.
#pragma GCC diagnostic ignored "-Wpsabi"

// Sums over short contiguous vectors, for functions that are compiled for several kinds of processor.
namespace nuq {

// `count` real numbers that a vector unit treats together, in as many registers as they need.
template <class R, int count>
struct group {
  typedef R type __attribute__((vector_size(count * sizeof(R))));
  typedef R in_memory __attribute__((vector_size(count * sizeof(R)), aligned(sizeof(R)), may_alias));
};
template <class R>
struct group<R, 1> {
  using type = R;
  using in_memory = R;
};

// `count` numbers that stand at one place in all vectors of a routine.
template <int count>
struct place {
  index_t start;
  template <class R>
  NUQ_INLINE_IN_CLONES typename group<R, count>::type load(const R* x) const {
    return *reinterpret_cast<const typename group<R, count>::in_memory*>(x + start);
  }
  template <class R>
  NUQ_INLINE_IN_CLONES void store(R* x, const typename group<R, count>::type& numbers) const {
    *reinterpret_cast<typename group<R, count>::in_memory*>(x + start) = numbers;
  }
};

// Eight numbers are read at a time. Those that are left over are read one by one: a caller may have just written them, and one
// read of several writes would wait until these have reached the cache.
inline constexpr int wide = 8;

// Complex vectors are real ones of twice the length.
template <class T>
inline constexpr index_t parts_of = is_complex<T> ? 2 : 1;
template <class T>
NUQ_INLINE_IN_CLONES auto* parts(T* x) {
  using real = real_of<std::remove_const_t<T>>;
  return reinterpret_cast<std::conditional_t<std::is_const_v<T>, const real, real>*>(x);
}

// Two numbers side by side, the parts of a complex one for example: std::complex has constructors, which these functions
// mustn't call.
template <class R>
struct two {
  R real, imaginary;
  NUQ_INLINE_IN_CLONES bool is(R value) const { return real == value && imaginary == 0; }
};
template <class T>
NUQ_INLINE_IN_CLONES two<real_of<T>> parts_of_number(const T& value) {
  if constexpr (is_complex<T>)
    return {value.real(), value.imag()};
  else
    return {value, 0};
}

// Pairs of real and imaginary parts, exchanged.
template <int count, class V, std::size_t... i>
NUQ_INLINE_IN_CLONES V exchanged(const V& v, std::index_sequence<i...>) {
  return __builtin_shufflevector(v, v, (i ^ 1)...);
}
template <int count, class V>
NUQ_INLINE_IN_CLONES V exchanged(const V& v) {
  return exchanged<count>(v, std::make_index_sequence<count>());
}
// The same pairs times the imaginary unit.
template <int count, class V, std::size_t... i>
NUQ_INLINE_IN_CLONES V times_i(const V& v, std::index_sequence<i...>) {
  return V{(i % 2 ? 1 : -1)...} * exchanged<count>(v);
}
template <int count, class V>
NUQ_INLINE_IN_CLONES V times_i(const V& v) {
  return times_i<count>(v, std::make_index_sequence<count>());
}

template <class T>
NUQ_INLINE_IN_CLONES void write(const two<real_of<T>>& number, T* to) {
  parts(to)[0] = number.real;
  if constexpr (is_complex<T>) parts(to)[1] = number.imaginary;
}

template <class R, int count, std::size_t... i>
NUQ_INLINE_IN_CLONES typename group<R, count / 2>::type lower_half_plus_upper(const typename group<R, count>::type& all,
                                                                              std::index_sequence<i...>) {
  return __builtin_shufflevector(all, all, i...) + __builtin_shufflevector(all, all, (i + count / 2)...);
}
template <class R, int count>
NUQ_INLINE_IN_CLONES typename group<R, count / 2>::type lower_half_plus_upper(const typename group<R, count>::type& all) {
  return lower_half_plus_upper<R, count>(all, std::make_index_sequence<count / 2>());
}
// The sums of the numbers at even and at odd places.
template <class R, int count>
NUQ_INLINE_IN_CLONES two<R> add_up(const typename group<R, count>::type& all) {
  if constexpr (count == 2)
    return {all[0], all[1]};
  else
    return add_up<R, count / 2>(lower_half_plus_upper<R, count>(all));
}

// The sum of complex products, from sums of the products of their parts: of equal ones, and of real parts with imaginary ones
// and the other way round. `conjugated`: the first factors.
template <class R>
NUQ_INLINE_IN_CLONES two<R> complex_sum(const two<R>& same, const two<R>& crossed, bool conjugated) {
  if (conjugated) return {same.real + same.imaginary, crossed.real - crossed.imaginary};
  return {same.real - same.imaginary, crossed.real + crossed.imaginary};
}

// The sum of what term(place, sum) adds to its second argument for each place: in eight sums, and then one by one.
template <class S, class Term>
NUQ_INLINE_IN_CLONES S sum_of(index_t n, const Term& term) {
  const auto one_by_one = [&](index_t i, S sum) __attribute__((always_inline)) {
#pragma clang loop vectorize(disable) unroll(disable)
    for (; i < n; ++i) term(place<1>{i}, sum);
    return sum;
  };
  if (n < wide) {
    // In two sums, since each addition waits for the one before it.
    S even = 0, odd = 0;
    index_t i = 0;
    for (; i + 2 <= n; i += 2) term(place<1>{i}, even), term(place<1>{i + 1}, odd);
    return one_by_one(i, even + odd);
  }
  typename group<S, wide>::type sums{};
  index_t i = 0;
  for (; i + wide <= n; i += wide) term(place<wide>{i}, sums);
  typename group<S, wide / 2>::type half = lower_half_plus_upper<S, wide>(sums);
  if (i + wide / 2 <= n) term(place<wide / 2>{i}, half), i += wide / 2;
  const two<S> both = add_up<S, wide / 2>(half);
  return one_by_one(i, both.real + both.imaginary);
}

template <class R>
NUQ_INLINE_IN_CLONES R short_dot(index_t n, const R* x, const R* y) {
  return sum_of<R>(n, [&](auto at, auto& sum) __attribute__((always_inline)) { sum += at.load(x) * at.load(y); });
}

// Of conj(x) and y, or of x and y.
template <bool conjugated, class R>
NUQ_INLINE_IN_CLONES two<R> short_dot(index_t n, const std::complex<R>* from_x, const std::complex<R>* from_y) {
  const R *const x = parts(from_x), *const y = parts(from_y);
  two<R> same{}, crossed{};
  index_t i = 0;
  if (2 * n >= wide) {
    typename group<R, wide>::type same_parts{}, other_parts{};
    for (; i + wide <= 2 * n; i += wide) {
      const typename group<R, wide>::type a = place<wide>{i}.load(x), b = place<wide>{i}.load(y);
      same_parts += a * b;
      other_parts += a * exchanged<wide>(b);
    }
    same = add_up<R, wide>(same_parts);
    crossed = add_up<R, wide>(other_parts);
  }
#pragma clang loop vectorize(disable) unroll(disable)
  for (; i < 2 * n; i += 2) {
    same.real += x[i] * y[i];
    same.imaginary += x[i + 1] * y[i + 1];
    crossed.real += x[i] * y[i + 1];
    crossed.imaginary += x[i + 1] * y[i];
  }
  return complex_sum(same, crossed, conjugated);
}

}  // namespace nuq
