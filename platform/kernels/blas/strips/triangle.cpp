/*
 * Adds the product of a triangular strip of A and packed columns of B to C, for the tiles that the
 * diagonal crosses. Each column of C is summed in a local array as high as a strip and then added.
 * Elements beside the triangle are multiplied too, but their products are replaced by zero.
 */
#include "platform/kernels/blas/strips/triangle.hpp"

#include "platform/kernels/blas/processor_clones.hpp"
#include "threading/dispatch/precisions.h"

namespace nuq {
namespace {

// The choice is made after multiplying, so even a NaN beside the triangle leaves the sum alone.
template <class R>
NUQ_INLINE_IN_CLONES void add_product(R* sum, const R* a, const R* b, bool wanted) {
  const R product = *a * *b;
  *sum += wanted ? product : 0;
}
template <class R>
NUQ_INLINE_IN_CLONES void add_product(std::complex<R>* sum, const std::complex<R>* a, const std::complex<R>* b, bool wanted) {
  const R re = a->real() * b->real() - a->imag() * b->imag(), im = a->real() * b->imag() + a->imag() * b->real();
  *sum = {sum->real() + (wanted ? re : 0), sum->imag() + (wanted ? im : 0)};
}

// All rows of the strip are computed, since they fill registers.
template <bool grows, class T>
NUQ_INLINE_IN_CLONES void multiply_columns(const diagonal_product<T>& p) {
  constexpr index_t high = strip_rows<T>, wide = strip_columns<T>;
  for (index_t j = 0; j < p.columns; ++j) {
    // With strips of 8 columns, column 10 is lane 2 of strip 1.
    const T* b = p.b.first + j / wide * p.b.distance + j % wide;
    T sums[high] = {};
    for (index_t l = 0; l < p.rows; ++l)
      for (index_t i = 0; i < high; ++i)
        add_product(sums + i, p.a + l * high + i, b + l * p.b.depth_step, grows ? l <= i : l >= i);
    // Sums beyond p.rows belong to missing lanes and are dropped.
    for (index_t i = 0; i < p.rows; ++i) p.c[i + j * p.ldc] += sums[i];
  }
}

}  // namespace

#define K(name, T, family)                                                    \
  NUQ_PROCESSOR_CLONES void multiply_diagonal(const diagonal_product<T>& p) { \
    p.grows ? multiply_columns<true>(p) : multiply_columns<false>(p);         \
  }
NUQ_SDCZ(, , )
#undef K

}  // namespace nuq
