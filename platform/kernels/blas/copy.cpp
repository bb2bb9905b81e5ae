/*
 * Copies a matrix with a factor, transposed or conjugated as a letter asks. The exported
 * copy_matrix overloads hand over to copy_scaled, which chooses between two ways. Untransposed
 * copies with a factor other than one go column by column through scale_column, written so that it
 * becomes vectors; the others go through copy_converted, with a conversion that with_factor picks
 * once outside the loops. No state is kept between calls.
 */
#include "platform/kernels/blas/copy.hpp"

namespace nuq {

// Left to itself, the compiler makes no vectors where the target may be the source, nor of single-precision pairs.
template <class R>
NUQ_INLINE_IN_CLONES void scale_column(bool, index_t rows, R alpha, const R* from, R* to) {
#pragma clang loop vectorize(assume_safety) interleave_count(1)  // or else columns shorter than four vectors get none
  for (index_t i = 0; i < rows; ++i) to[i] = alpha * from[i];
}
template <class R>
NUQ_INLINE_IN_CLONES void scale_column(bool conjugated, index_t rows, const std::complex<R>& alpha, const std::complex<R>* from,
                                       std::complex<R>* to) {
  // The sign turns the imaginary part before the product, so alpha itself is never conjugated:
  // alpha = 2i and x = 1 + 3i give 2i * (1 - 3i) = 6 + 2i.
  const R re = alpha.real(), im = alpha.imag(), sign = conjugated ? -1 : 1;
  const R* const source = reinterpret_cast<const R*>(from);
  R* const target = reinterpret_cast<R*>(to);
#pragma omp simd
  for (index_t i = 0; i < 2 * rows; i += 2) {
    // Both parts are read before either is stored, which keeps scaling in place correct.
    const R x = source[i], y = sign * source[i + 1];
    target[i] = re * x - im * y;
    target[i + 1] = re * y + im * x;
  }
}

template <class T>
NUQ_INLINE_IN_CLONES void copy_scaled(char trans, index_t rows, index_t columns, T alpha, const T* source, index_t ld,
                                      T* target, index_t target_ld) {
  const bool transposed = trans == 'T' || trans == 'C', conjugated = is_complex<T> && (trans == 'C' || trans == 'R');
  // A zero alpha has no branch of its own: scale_column still multiplies, so NaN in the source
  // stays NaN.
  if (!transposed && alpha != T{1}) {
    for (index_t j = 0; j < columns; ++j) scale_column(conjugated, rows, alpha, source + j * ld, target + j * target_ld);
    return;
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
