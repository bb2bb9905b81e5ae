#pragma once

#include <algorithm>

#include "platform/kernels/vectors.hpp"

// Elements of a vector in groups, as many as fit into registers. A group that isn't whole or whose elements have an increment
// goes through an array, filled up with zeros. The loops that copy neighbours run over the whole array, since the compiler
// makes a register's masked access of them: loading what was stored element by element would wait for the stores.
namespace nuq::vector_math {

using fft::cvec;
using fft::vec;

template <class T>
inline constexpr int parts_of = is_complex<T> ? 2 : 1;

template <int group, class T>
class source {
 public:
  using R = real_of<T>;
  NUQ_INLINE_IN_CLONES source(const T* from, std::ptrdiff_t step, int count) : at_(reinterpret_cast<const R*>(from)) {
    if (step == 1 && count == group) return;
    if (step == 1) {
#pragma clang loop unroll(disable)
      for (int i = 0; i < parts_of<T> * group; ++i) near_[i] = i < parts_of<T> * count ? at_[i] : R{};
    } else {
      std::fill_n(near_, parts_of<T> * group, R{});
      for (int i = 0; i < count; ++i)
        for (int part = 0; part < parts_of<T>; ++part) near_[parts_of<T> * i + part] = at_[parts_of<T> * i * step + part];
    }
    at_ = near_;
  }
  NUQ_INLINE_IN_CLONES const R* numbers() const { return at_; }

 private:
  const R* at_;
  R near_[parts_of<T> * group];
};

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
  const source<fft::width<real_of<T>>, T> elements(from, step, count);
  if constexpr (is_complex<T>)
    return fft::load_pairs(elements.numbers());
  else
    return fft::load(elements.numbers());
}
template <class T, class Group>
NUQ_INLINE_IN_CLONES void store_group(Group values, T* to, std::ptrdiff_t step, int count) {
  store_numbers<fft::width<real_of<T>>>(to, step, count, [=](real_of<T>* at) __attribute__((always_inline)) {
    if constexpr (is_complex<T>)
      fft::store_pairs(at, values);
    else
      fft::store(at, values);
  });
}

}  // namespace nuq::vector_math
