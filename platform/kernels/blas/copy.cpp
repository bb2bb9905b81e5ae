#include "platform/kernels/blas/copy.hpp"

namespace nuq {

// Left to itself, the compiler makes no vectors of single-precision pairs. The target may be the source.
template <class R>
NUQ_INLINE_IN_CLONES void scale_pairs(bool conjugated, index_t pairs, const std::complex<R>& alpha, const R* from, R* to) {
  const R re = alpha.real(), im = alpha.imag(), sign = conjugated ? -1 : 1;
#pragma omp simd
  for (index_t i = 0; i < 2 * pairs; i += 2) {
    const R x = from[i], y = sign * from[i + 1];
    to[i] = re * x - im * y;
    to[i + 1] = re * y + im * x;
  }
}

template <class T>
NUQ_INLINE_IN_CLONES void copy_scaled(char trans, index_t rows, index_t columns, T alpha, const T* source, index_t ld,
                                      T* target, index_t target_ld) {
  const bool transposed = trans == 'T' || trans == 'C', conjugated = is_complex<T> && (trans == 'C' || trans == 'R');
  if constexpr (is_complex<T>) {
    if (!transposed && alpha != T{1}) {
      for (index_t j = 0; j < columns; ++j) {
        scale_pairs(conjugated, rows, alpha, reinterpret_cast<const real_of<T>*>(source + j * ld),
                    reinterpret_cast<real_of<T>*>(target + j * target_ld));
      }
      return;
    }
  }
  with_factor(alpha, conjugated, [=](auto convert) __attribute__((always_inline)) {
    copy_converted(transposed, rows, columns, source, ld, target, target_ld, convert);
  });
}

#define K(name, T, family)                                                                                               \
  NUQ_PROCESSOR_CLONES void copy_matrix(char trans, index_t rows, index_t columns, T alpha, const T* source, index_t ld, \
                                        T* target, index_t target_ld) {                                                  \
    copy_scaled(trans, rows, columns, alpha, source, ld, target, target_ld);                                             \
  }
NUQ_SDCZ(, , )
#undef K

}  // namespace nuq
