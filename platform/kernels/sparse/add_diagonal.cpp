/*
 * Multiplies two arrays element by element and adds the products to a third, after scaling the
 * real and the imaginary parts of the first array by separate factors. One inlined template holds
 * the loops, and the macro wraps it for each of the four scalar types, so that the loops are
 * compiled inside each clone.
 */
#include "platform/kernels/sparse/add_diagonal.hpp"

#include "platform/kernels/blas/processor_clones.hpp"

namespace nuq::sparse {
namespace {

template <class T>
NUQ_INLINE_IN_CLONES void add_products(index_t length, real_of<T> real, real_of<T> imaginary, const T* __restrict values,
                                       const T* __restrict b, T* __restrict sums) {
  using R = real_of<T>;
  if constexpr (is_complex<T>) {
    const R *const from = reinterpret_cast<const R*>(values), *const operand = reinterpret_cast<const R*>(b);
    R* const to = reinterpret_cast<R*>(sums);
    // The index runs over real numbers, two for each complex element. With factors 1 and -1 the
    // values are conjugated: 1+2i times 3+4i adds 11-2i.
    for (index_t i = 0; i < 2 * length; i += 2) {
      const R own_real = real * from[i], own_imaginary = imaginary * from[i + 1];
      to[i] += own_real * operand[i] - own_imaginary * operand[i + 1];
      to[i + 1] += own_real * operand[i + 1] + own_imaginary * operand[i];
    }
  } else {
    // Real values have no use for the second factor.
    for (index_t i = 0; i < length; ++i) sums[i] += real * values[i] * b[i];
  }
}

}  // namespace

// The attributes of clones follow a declaration without them.
#define NUQ_ADD_DIAGONAL(T)                                                                                                  \
  NUQ_PROCESSOR_CLONES void add_diagonal(index_t length, real_of<T> real, real_of<T> imaginary, const T* values, const T* b, \
                                         T* sums) {                                                                          \
    add_products(length, real, imaginary, values, b, sums);                                                                  \
  }
NUQ_ADD_DIAGONAL(float)
NUQ_ADD_DIAGONAL(double)
NUQ_ADD_DIAGONAL(cfloat)
NUQ_ADD_DIAGONAL(cdouble)

}  // namespace nuq::sparse
