#pragma once

#include "platform/kernels/fft/butterflies.hpp"

// Transforms in registers of elements as they stand in memory.
namespace nuq::fft {

// Complex elements as they stand in memory, one of each of `lines` lines. `turn` has the signs that make -i times an element
// out of its exchanged parts; backward transforms, where i takes the place of -i, have others.
template <class R, int lines>
struct pairs {
  using real = R;
  using word = std::conditional_t<sizeof(R) == sizeof(double), std::int64_t, std::int32_t>;
  typedef R vector __attribute__((vector_size(2 * lines * sizeof(R))));
  typedef word words __attribute__((vector_size(2 * lines * sizeof(R))));
  vector parts;
  words turn;
};

template <class R, int lines>
NUQ_INLINE_IN_CLONES pairs<R, lines> operator+(pairs<R, lines> a, pairs<R, lines> b) {
  return {a.parts + b.parts, a.turn};
}
template <class R, int lines>
NUQ_INLINE_IN_CLONES pairs<R, lines> operator-(pairs<R, lines> a, pairs<R, lines> b) {
  return {a.parts - b.parts, a.turn};
}
template <class R, int lines>
NUQ_INLINE_IN_CLONES pairs<R, lines> operator*(pairs<R, lines> a, R b) {
  return {a.parts * b, a.turn};
}
template <class V, std::size_t... i>
NUQ_INLINE_IN_CLONES V exchanged_pairs(V v, std::index_sequence<i...>) {
  return __builtin_shufflevector(v, v, (i ^ 1)...);
}
template <class R, int lines>
NUQ_INLINE_IN_CLONES pairs<R, lines> times_minus_i(pairs<R, lines> a) {
  using p = pairs<R, lines>;
  const auto exchanged = exchanged_pairs(a.parts, std::make_index_sequence<2 * lines>());
  return {(typename p::vector)((typename p::words)exchanged ^ a.turn), a.turn};
}

// The signs of the real parts and of the imaginary parts.
template <class R, int lines>
NUQ_INLINE_IN_CLONES typename pairs<R, lines>::words turn_of(bool backward) {
  using p = pairs<R, lines>;
  typename p::vector signs;
#pragma clang loop unroll(full)
  for (int i = 0; i < 2 * lines; ++i) signs[i] = (i % 2 == 1) != backward ? R(-0.0) : R(0.0);
  return (typename p::words)signs;
}

template <class R, int lines>
NUQ_INLINE_IN_CLONES pairs<R, lines> conj(pairs<R, lines> a) {
  using p = pairs<R, lines>;
  const auto signs = turn_of<R, lines>(false);
  return {(typename p::vector)((typename p::words)a.parts ^ signs), a.turn};
}
template <class R, int lines>
NUQ_INLINE_IN_CLONES pairs<R, lines> operator*(pairs<R, lines> a, std::complex<R> b) {
  return {a.parts * b.real() - times_minus_i(a).parts * b.imag(), a.turn};
}
template <class R, int lines>
NUQ_INLINE_IN_CLONES pairs<R, lines> turned(pairs<R, lines> a, root w) {
  return {a.parts * R(w.cos) + times_minus_i(a).parts * R(w.sin), a.turn};
}

// Lengths that no butterfly has are a product of one that has, and a rest.
constexpr int first_factor(int length) {
  if (is_one_of(length, radices())) return length;
  for (const int factor : {4, 3, 2, 5}) {
    if (length % factor == 0) return factor;
  }
  return 1;
}

template <int length, class C>
NUQ_INLINE_IN_CLONES void transform(C* x) {
  constexpr int first = first_factor(length), rest = length / first;
  static_assert(length == 1 || first > 1, "this length needs a radix of its own");
  if constexpr (length > 1 && rest == 1) {
    butterfly<length>(x);
  } else if constexpr (length > 1) {
    C y[length];
#pragma clang loop unroll(full)
    for (int i = 0; i < rest; ++i) {
      C a[first];
#pragma clang loop unroll(full)
      for (int j = 0; j < first; ++j) a[j] = x[i + rest * j];
      butterfly<first>(a);
#pragma clang loop unroll(full)
      for (int k = 0; k < first; ++k) y[first * i + k] = i * k == 0 ? a[k] : turned(a[k], roots_of<length>[i * k]);
    }
#pragma clang loop unroll(full)
    for (int q = 0; q < first; ++q) {
      C a[rest];
#pragma clang loop unroll(full)
      for (int j = 0; j < rest; ++j) a[j] = y[q + first * j];
      transform<rest>(a);
#pragma clang loop unroll(full)
      for (int k = 0; k < rest; ++k) x[q + first * k] = a[k];
    }
  }
}

template <class V>
NUQ_INLINE_IN_CLONES V load_vector(const void* from) {
  typedef V in_memory __attribute__((aligned(4), may_alias));
  return *static_cast<const in_memory*>(from);
}
template <class V>
NUQ_INLINE_IN_CLONES void store_vector(void* to, V v) {
  typedef V in_memory __attribute__((aligned(4), may_alias));
  *static_cast<in_memory*>(to) = v;
}

// Lines become elements and back, in as many vectors as each has complex elements.
template <int count, int distance = count / 2, class V>
NUQ_INLINE_IN_CLONES void turn_square(V* v) {
#pragma clang loop unroll(full)
  for (int i = 0; i < count; ++i) {
    if (!(i & distance)) exchange_blocks<2 * distance>(v[i], v[i + distance], std::make_index_sequence<2 * count>());
  }
  if constexpr (distance > 1) turn_square<count, distance / 2>(v);
}

// Squares of elements that follow each other along `lines` lines are turned. load(l, i) has those of line l from element i on;
// the last square meets the one before if need be.
template <int length, int lines, class V, class Load>
NUQ_INLINE_IN_CLONES void load_turned(V* x, const Load& load) {
#pragma clang loop unroll(full)
  for (int i = 0; i < length; i += lines) {
    const int first = i + lines <= length ? i : length - lines;
#pragma clang loop unroll(full)
    for (int l = 0; l < lines; ++l) x[first + l] = load(l, first);
    turn_square<lines>(x + first);
  }
}
template <int length, int lines, class V, class Store>
NUQ_INLINE_IN_CLONES void store_turned(const V* x, const Store& store) {
#pragma clang loop unroll(full)
  for (int i = 0; i < length; i += lines) {
    const int first = i + lines <= length ? i : length - lines;
    V square[lines];
#pragma clang loop unroll(full)
    for (int l = 0; l < lines; ++l) square[l] = x[first + l];
    turn_square<lines>(square);
#pragma clang loop unroll(full)
    for (int l = 0; l < lines; ++l) store(l, first, square[l]);
  }
}

}  // namespace nuq::fft
