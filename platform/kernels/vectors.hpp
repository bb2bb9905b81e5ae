#pragma once

#include <cstddef>
#include <utility>

#include "blas/scalar.hpp"
#include "platform/kernels/blas/processor_clones.hpp"

// Vectors are returned by inlined functions only, so that no calling convention is concerned.
#pragma GCC diagnostic ignored "-Wpsabi"

// Element i of several lines at once: one vector of real parts and one of imaginary parts.
namespace nuq::vectors {

inline constexpr int vector_bytes = 64;
// Lines that are transformed side by side.
template <class R>
inline constexpr int width = vector_bytes / sizeof(R);

template <class R>
struct lanes {
  typedef R type __attribute__((vector_size(vector_bytes)));
  typedef R in_memory __attribute__((vector_size(vector_bytes), aligned(sizeof(R)), may_alias));
};
template <class R>
using vec = typename lanes<R>::type;

template <class R>
NUQ_INLINE_IN_CLONES vec<R> load(const R* from) {
  return *reinterpret_cast<const typename lanes<R>::in_memory*>(from);
}
template <class R>
NUQ_INLINE_IN_CLONES void store(R* to, vec<R> v) {
  *reinterpret_cast<typename lanes<R>::in_memory*>(to) = v;
}

// Or, where V is R, of one line.
template <class R, class V = vec<R>>
struct cvec {
  using real = R;
  V re, im;
};
template <class R, class V>
NUQ_INLINE_IN_CLONES cvec<R, V> operator+(cvec<R, V> a, cvec<R, V> b) {
  return {a.re + b.re, a.im + b.im};
}
template <class R, class V>
NUQ_INLINE_IN_CLONES cvec<R, V> operator-(cvec<R, V> a, cvec<R, V> b) {
  return {a.re - b.re, a.im - b.im};
}
template <class R, class V>
NUQ_INLINE_IN_CLONES cvec<R, V> operator*(cvec<R, V> a, cvec<R, V> b) {
  return {a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re};
}
template <class R, class V>
NUQ_INLINE_IN_CLONES cvec<R, V> operator*(cvec<R, V> a, std::complex<R> b) {
  const R re = b.real(), im = b.imag();
  return {a.re * re - a.im * im, a.re * im + a.im * re};
}
template <class R, class V>
NUQ_INLINE_IN_CLONES cvec<R, V> operator*(cvec<R, V> a, R b) {
  return {a.re * b, a.im * b};
}
template <class R, class V>
NUQ_INLINE_IN_CLONES cvec<R, V> times_minus_i(cvec<R, V> a) {
  return {a.im, -a.re};
}
template <class R, class V>
NUQ_INLINE_IN_CLONES cvec<R, V> conj(cvec<R, V> a) {
  return {a.re, -a.im};
}
template <class R, class V>
NUQ_INLINE_IN_CLONES cvec<R, V> exchanged_parts(cvec<R, V> a) {
  return {a.im, a.re};
}

// Even and odd elements of two vectors that follow each other, and back.
template <class R, std::size_t... i>
NUQ_INLINE_IN_CLONES cvec<R> parted(vec<R> a, vec<R> b, std::index_sequence<i...>) {
  return {__builtin_shufflevector(a, b, (2 * i)...), __builtin_shufflevector(a, b, (2 * i + 1)...)};
}
template <class R, std::size_t... i>
NUQ_INLINE_IN_CLONES vec<R> joined(cvec<R> a, std::size_t half, std::index_sequence<i...>) {
  constexpr std::size_t w = sizeof...(i);
  return half == 0 ? __builtin_shufflevector(a.re, a.im, (i / 2 + i % 2 * w)...)
                   : __builtin_shufflevector(a.re, a.im, (w / 2 + i / 2 + i % 2 * w)...);
}
template <class R>
NUQ_INLINE_IN_CLONES cvec<R> load_pairs(const R* from) {
  return parted<R>(load(from), load(from + width<R>), std::make_index_sequence<width<R>>());
}
template <class R>
NUQ_INLINE_IN_CLONES void store_pairs(R* to, cvec<R> v) {
  store(to, joined<R>(v, 0, std::make_index_sequence<width<R>>()));
  store(to + width<R>, joined<R>(v, 1, std::make_index_sequence<width<R>>()));
}

template <class R, std::size_t... i>
NUQ_INLINE_IN_CLONES cvec<R> reversed(cvec<R> v, std::index_sequence<i...>) {
  constexpr std::size_t last = sizeof...(i) - 1;
  return {__builtin_shufflevector(v.re, v.re, (last - i)...), __builtin_shufflevector(v.im, v.im, (last - i)...)};
}

// Rows become columns in as many vectors as each has elements: blocks of `distance` elements change places between vectors
// that are as far apart, for every power of two.
template <std::size_t distance, class V, std::size_t... i>
NUQ_INLINE_IN_CLONES void exchange_blocks(V& a, V& b, std::index_sequence<i...>) {
  constexpr std::size_t w = sizeof...(i);
  const V first = __builtin_shufflevector(a, b, (i & distance ? w + i - distance : i)...);
  b = __builtin_shufflevector(a, b, (i & distance ? w + i : i + distance)...);
  a = first;
}
// `parts` neighbours stay together: with two, rows of complex elements become columns.
template <class R, std::size_t parts = 1, std::size_t distance = width<R> / 2>
NUQ_INLINE_IN_CLONES void transpose(vec<R>* rows) {
  constexpr int w = width<R>, apart = distance / parts;
#pragma clang loop unroll(full)
  for (int i = 0; i < w / static_cast<int>(parts); ++i) {
    if (!(i & apart)) exchange_blocks<distance>(rows[i], rows[i + apart], std::make_index_sequence<w>());
  }
  if constexpr (distance > parts) transpose<R, parts, distance / 2>(rows);
}

}  // namespace nuq::vectors
