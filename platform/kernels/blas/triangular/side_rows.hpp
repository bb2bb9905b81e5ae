#pragma once

#include "blas/scalar.hpp"
#include "platform/kernels/blas/processor_clones.hpp"

// Rows of a matrix B with few columns, or a part of its columns: one vector register holds a row, two in the complex types.
// What multiplies a row is one element of a triangular matrix, given as its real numbers.
namespace nuq {

template <class R>
struct sides {
  static constexpr index_t count = 64 / sizeof(R);
  typedef R vector __attribute__((vector_size(64)));
};

template <class T>
struct row {
  typename sides<T>::vector re;
};
template <class R>
struct row<std::complex<R>> {
  typename sides<R>::vector re, im;
};

template <class R>
NUQ_INLINE_IN_CLONES void subtract(row<R>& x, const R* factor, const row<R>& y) {
  x.re -= *factor * y.re;
}
template <class R>
NUQ_INLINE_IN_CLONES void subtract(row<std::complex<R>>& x, const R* factor, const row<std::complex<R>>& y) {
  x.re -= factor[0] * y.re;
  x.re += factor[1] * y.im;
  x.im -= factor[0] * y.im;
  x.im -= factor[1] * y.re;
}
template <class R>
NUQ_INLINE_IN_CLONES void add(row<R>& x, const R* factor, const row<R>& y) {
  x.re += *factor * y.re;
}
template <class R>
NUQ_INLINE_IN_CLONES void add(row<std::complex<R>>& x, const R* factor, const row<std::complex<R>>& y) {
  x.re += factor[0] * y.re;
  x.re -= factor[1] * y.im;
  x.im += factor[0] * y.im;
  x.im += factor[1] * y.re;
}
template <class R>
NUQ_INLINE_IN_CLONES void multiply(row<R>& x, const R* factor) {
  x.re *= *factor;
}
template <class R>
NUQ_INLINE_IN_CLONES void multiply(row<std::complex<R>>& x, const R* factor) {
  const auto re = x.re * factor[0] - x.im * factor[1];
  x.im = x.re * factor[1] + x.im * factor[0];
  x.re = re;
}

}  // namespace nuq
