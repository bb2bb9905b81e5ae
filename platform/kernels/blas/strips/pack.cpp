// Matrices into strips.

#include <algorithm>

#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/blas/strips/strips.hpp"

namespace nuq {
namespace {

// What is only moved needs no type but its size.
template <int bytes>
struct word_of;
template <>
struct word_of<4> {
  typedef float type;
};
// Complex numbers of two floats have this size too, so they are moved whole, as one double. Those
// of two doubles have no word here, and pack_along copies them one by one.
template <>
struct word_of<8> {
  typedef double type;
};
template <class E, int count>
struct words {
  typedef E type __attribute__((vector_size(count * sizeof(E))));
  // For reading and writing through pointers into matrices: aligned only as an element is, and
  // allowed to alias any type. The plain `type` may be used for local variables alone.
  typedef E in_memory __attribute__((vector_size(count * sizeof(E)), aligned(sizeof(E)), may_alias));
};

#define NUQ_MIX(a, b, ...) __builtin_shufflevector(a, b, __VA_ARGS__)

// Rows become columns: first within pairs, then within fours and eights.
template <class V>
NUQ_INLINE_IN_CLONES void transpose(V (&r)[8]) {
  V s[8], t[8];
  for (int i = 0; i < 8; i += 2) {
    s[i] = NUQ_MIX(r[i], r[i + 1], 0, 8, 2, 10, 4, 12, 6, 14);
    s[i + 1] = NUQ_MIX(r[i], r[i + 1], 1, 9, 3, 11, 5, 13, 7, 15);
  }
  for (int i : {0, 1, 4, 5}) {
    t[i] = NUQ_MIX(s[i], s[i + 2], 0, 1, 8, 9, 4, 5, 12, 13);
    t[i + 2] = NUQ_MIX(s[i], s[i + 2], 2, 3, 10, 11, 6, 7, 14, 15);
  }
  for (int i = 0; i < 4; ++i) {
    r[i] = NUQ_MIX(t[i], t[i + 4], 0, 1, 2, 3, 8, 9, 10, 11);
    r[i + 4] = NUQ_MIX(t[i], t[i + 4], 4, 5, 6, 7, 12, 13, 14, 15);
  }
}
template <class V>
NUQ_INLINE_IN_CLONES void transpose(V (&r)[4]) {
  V s[4];
  for (int i = 0; i < 4; i += 2) {
    s[i] = NUQ_MIX(r[i], r[i + 1], 0, 4, 2, 6);
    s[i + 1] = NUQ_MIX(r[i], r[i + 1], 1, 5, 3, 7);
  }
  for (int i = 0; i < 2; ++i) {
    r[i] = NUQ_MIX(s[i], s[i + 2], 0, 1, 4, 5);
    r[i + 2] = NUQ_MIX(s[i], s[i + 2], 2, 3, 6, 7);
  }
}

// Lanes whose elements lie side by side: `square` of them together, as many steps at a time.
template <class T, int square>
NUQ_INLINE_IN_CLONES void pack_along(const T* source, index_t step, index_t depth, index_t width, T* target) {
  index_t l = 0;
  if constexpr (sizeof(T) <= 8) {
    using block = words<typename word_of<sizeof(T)>::type, square>;
    using V = typename block::in_memory;
    constexpr index_t ahead = 512 / sizeof(T);  // each lane is a stream of its own, too short to be foreseen
    // With a square of 8 and a depth of 21, this loop takes steps 0 to 15, and the loop after it
    // takes 16 to 20.
    for (; l + square <= depth; l += square) {
      typename block::type rows[square];
      for (int i = 0; i < square; ++i) rows[i] = *reinterpret_cast<const V*>(source + i * step + l);
      // Near the end of a lane the address lies beyond it. That is only a hint, which doesn't
      // fault.
      for (int i = 0; i < square; ++i) __builtin_prefetch(source + i * step + l + ahead);
      transpose(rows);
      for (int i = 0; i < square; ++i) *reinterpret_cast<V*>(target + (l + i) * width) = rows[i];
    }
  }
  // The steps that fill no square, or all of them when an element is larger than 8 bytes.
  for (; l < depth; ++l)
    for (int i = 0; i < square; ++i) target[l * width + i] = source[i * step + l];
}

// Lanes side by side: each step is copied for all whole strips together, in the order of memory.
template <class T, int square>
NUQ_INLINE_IN_CLONES void pack_across(const lanes<T>& from, index_t strips, index_t width, T* target, index_t distance) {
  using V = typename words<float, square * sizeof(T) / sizeof(float)>::in_memory;
  constexpr index_t steps_ahead = 8, line = 64 / sizeof(T);
  for (index_t l = 0; l < from.depth; ++l) {
    const T* source = from.first + l * from.depth_step;
    // Stops at the last step: with a depth of 384, step 380 looks 3 steps ahead instead of 8.
    const T* ahead = source + std::min(steps_ahead, from.depth - 1 - l) * from.depth_step;
    // One prefetch for each 64 bytes, which are 16 floats.
    for (index_t i = 0; i < strips * width; i += line) __builtin_prefetch(ahead + i);
    for (index_t s = 0; s < strips; ++s)
      for (index_t i = 0; i < width; i += square)
        *reinterpret_cast<V*>(target + s * distance + l * width + i) = *reinterpret_cast<const V*>(source + s * width + i);
  }
}

// Packs one strip of `count` lanes, at most `width`. With a width of 24, a count of 19 and squares
// of 8, adjacent elements let lanes 0 to 15 go through pack_along. Lanes 16 to 18 are then copied
// singly and 19 to 23 become zero, because products compute whole strips.
template <class T, int square>
NUQ_INLINE_IN_CLONES void pack_strip(const lanes<T>& from, const T* source, index_t count, index_t width, T* target) {
  index_t lane = 0;
  if (from.depth_step == 1) {
    for (; lane + square <= count; lane += square) {
      pack_along<T, square>(source + lane * from.step, from.step, from.depth, width, target + lane);
    }
  }
  if (lane == width) return;
  for (index_t l = 0; l < from.depth; ++l) {
    for (index_t i = lane; i < count; ++i) target[l * width + i] = source[i * from.step + l * from.depth_step];
    for (index_t i = std::max(lane, count); i < width; ++i) target[l * width + i] = T{};
  }
}

// Works on the packed copy, so the matrix itself stays as it is. Conjugation comes first and alpha
// isn't conjugated: 3+4i with an alpha of 2+i becomes (3-4i)(2+i) = 10-5i.
template <class T>
NUQ_INLINE_IN_CLONES void scale_strip(T* strip, index_t length, T alpha, bool conjugated) {
  using R = real_of<T>;
  R* x = reinterpret_cast<R*>(strip);
  if constexpr (is_complex<T>) {
    if (conjugated)
      for (index_t i = 0; i < length; ++i) x[2 * i + 1] = -x[2 * i + 1];
    if (alpha == T{1}) return;  // it would make NaN of the parts beside an infinite one
    const R re = alpha.real(), im = alpha.imag();
    for (index_t i = 0; i < length; ++i) {
      // Both parts are read before either is written, as each result needs both.
      const R a = x[2 * i], b = x[2 * i + 1];
      x[2 * i] = a * re - b * im;
      x[2 * i + 1] = a * im + b * re;
    }
  } else if (alpha != 1) {
    for (index_t i = 0; i < length; ++i) x[i] *= alpha;
  }
}

template <class T>
NUQ_INLINE_IN_CLONES void pack_all(const lanes<T>& from, T alpha, index_t width, T* target, index_t distance) {
  constexpr int square = is_complex<T> ? 4 : 8;
  // Whole strips that pack_across can take. With 100 adjacent lanes and a width of 48 these are
  // two, and pack_strip gets the last 4 lanes. Otherwise there are none, and pack_strip does
  // everything.
  const index_t together = from.step == 1 ? from.count / width : 0;
  pack_across<T, square>(from, together, width, target, distance);
  for (index_t i = 0; i < from.count; i += width, target += distance) {
    if (i >= together * width) {
      pack_strip<T, square>(from, from.first + i * from.step, std::min(width, from.count - i), width, target);
    }
    // After packing, whichever way the strip was filled. The length includes the lanes of zeros.
    scale_strip(target, width * from.depth, alpha, from.conjugated);
  }
}

}  // namespace

#define NUQ_PACK_STRIPS(T)                                                                                             \
  NUQ_PROCESSOR_CLONES void pack_strips(const lanes<T>& source, T alpha, index_t width, T* target, index_t distance) { \
    pack_all(source, alpha, width, target, distance);                                                                  \
  }
NUQ_PACK_STRIPS(float)
NUQ_PACK_STRIPS(double)
NUQ_PACK_STRIPS(cfloat)
NUQ_PACK_STRIPS(cdouble)

}  // namespace nuq
