#pragma once

#include <algorithm>

#include "platform/kernels/vectors.hpp"

// Elements of a vector in groups, as many as fit into registers. A group that isn't whole or whose elements have an increment
// goes through an array. The loops that copy neighbours run over the whole array, since the compiler makes a register's masked
// access of them: loading what was stored element by element would wait for the stores.
namespace nuq::vector_math {

using vectors::cvec;
using vectors::vec;

template <class T>
inline constexpr int parts_of = is_complex<T> ? 2 : 1;

// use(numbers) gets the parts of a group. Behind the last of `count` elements stand zeros or, where there is an increment, that
// element again: without a branch for each element the compiler puts them together in a register.
template <int group, class T, class Use>
NUQ_INLINE_IN_CLONES auto with_numbers(const T* from, std::ptrdiff_t step, int count, const Use& use) {
  using R = real_of<T>;
  const R* const at = reinterpret_cast<const R*>(from);
  if (step == 1 && count == group) return use(at);
  R near[parts_of<T> * group];
  if (step == 1) {
#pragma clang loop unroll(disable)
    for (int i = 0; i < parts_of<T> * group; ++i) near[i] = i < parts_of<T> * count ? at[i] : R{};
    return use(near);
  }
  R apart[parts_of<T> * group];
  for (int i = 0; i < group; ++i)
    for (int part = 0; part < parts_of<T>; ++part)
      apart[parts_of<T> * i + part] = at[parts_of<T> * std::min(i, count - 1) * step + part];
  return use(apart);
}

template <int group, class T, class Store>
NUQ_INLINE_IN_CLONES void store_numbers(T* to, std::ptrdiff_t step, int count, const Store& store) {
  using R = real_of<T>;
  R* const at = reinterpret_cast<R*>(to);
  if (step == 1 && count == group) return store(at);
  R near[parts_of<T> * group];
  store(near);
  if (step == 1) {
#pragma clang loop unroll(disable)
    for (int i = 0; i < parts_of<T> * group; ++i)
      if (i < parts_of<T> * count) at[i] = near[i];
    return;
  }
  for (int i = 0; i < count; ++i)
    for (int part = 0; part < parts_of<T>; ++part) at[parts_of<T> * i * step + part] = near[parts_of<T> * i + part];
}

// Numbers as a vector, complex ones as one of real and one of imaginary parts.
template <class T>
NUQ_INLINE_IN_CLONES auto load_group(const T* from, std::ptrdiff_t step, int count) {
  return with_numbers<vectors::width<real_of<T>>>(from, step, count,
                                                  [](const real_of<T>* numbers) __attribute__((always_inline)) {
                                                    if constexpr (is_complex<T>)
                                                      return vectors::load_pairs(numbers);
                                                    else
                                                      return vectors::load(numbers);
                                                  });
}
template <class T, class Group>
NUQ_INLINE_IN_CLONES void store_group(Group values, T* to, std::ptrdiff_t step, int count) {
  store_numbers<vectors::width<real_of<T>>>(to, step, count, [=](real_of<T>* at) __attribute__((always_inline)) {
    if constexpr (is_complex<T>)
      vectors::store_pairs(at, values);
    else
      vectors::store(at, values);
  });
}

}  // namespace nuq::vector_math
